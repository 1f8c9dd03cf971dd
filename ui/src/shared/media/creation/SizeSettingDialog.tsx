/*
 * Offers preset sizes as cards and, if allowed, a field pair for a custom ratio. Both ways end in
 * `onConfirm` with one string: the id of the preset, or the typed numbers joined as in `16x9`. A
 * preset is confirmed by the click itself, whereas custom values need the button, which is enabled
 * only while they are valid. Closing is left to the caller through `open`.
 */
import { useState } from 'react';
import type { ImageSizeOption } from '../../../api/creation';
import { Box, Button, brandColor, PickCard, uiColors } from '../../../kit';
import { CreationSection } from './CreationWorkspace';
import { centred, mediaBox, note, panel, row, tileGrid } from './look';
import { sizeOptionRatio } from './mediaSizes';
import { DigitsField, GenerationSettingDialog } from './settings';

interface SizeSettingDialogProps {
  open: boolean;
  options: ImageSizeOption[];
  selectedId: string;
  allowCustom?: boolean;
  /** Long side divided by short side; 0: no limit. */
  maxAspectRatio?: number;
  onClose(): void;
  onConfirm(sizeId: string): void;
}

/** Stays mounted, so it reopens with the custom values typed last. */
export function SizeSettingDialog({
  open,
  options,
  selectedId,
  allowCustom,
  maxAspectRatio = 0,
  onClose,
  onConfirm,
}: SizeSettingDialogProps) {
  const [width, setWidth] = useState('');
  const [height, setHeight] = useState('');
  // This return must stay below the hooks, which have to run in the same order on each render.
  if (!open) return null;
  // Sorting makes the check independent of orientation: 1000 by 3000 and 3000 by 1000 both give
  // short 1000 and long 3000.
  const [short, long] = [Number(width), Number(height)].sort((one, other) => one - other);
  // An empty field counts as 0 and fails `short > 0`, which also prevents a division by zero. With
  // a limit of 3, 3000 by 1000 passes at exactly 3, and 3001 by 1000 doesn't.
  const isValid = short > 0 && (maxAspectRatio <= 0 || long / short <= maxAspectRatio);
  const selected = options.find(({ id }) => id === selectedId);
  return (
    <GenerationSettingDialog title="选择尺寸" onClose={onClose}>
      <Box sx={tileGrid(148)}>
        {options.map(option => (
          <SizeOptionCard key={option.id} option={option} active={option === selected} onClick={() => onConfirm(option.id)} />
        ))}
      </Box>
      {allowCustom && (
        <Box sx={{ ...panel, p: 1.5 }}>
          <CreationSection title="自定义比例">
            <Box sx={row}>
              <DigitsField label="自定义宽度" placeholder="宽" digits={5} value={width} onChange={setWidth} />:
              <DigitsField label="自定义高度" placeholder="高" digits={5} value={height} onChange={setHeight} />
              <Button variant="contained" disabled={!isValid} onClick={() => onConfirm(`${width}x${height}`)}>
                确定
              </Button>
            </Box>
            {maxAspectRatio > 0 && !isValid && (width || height) && (
              <Box sx={{ ...note, color: 'error.main' }}>宽高比最大为 {maxAspectRatio}:1</Box>
            )}
          </CreationSection>
        </Box>
      )}
      {selected && <Box sx={note}>当前选择：{sizeOptionRatio(selected)}</Box>}
    </GenerationSettingDialog>
  );
}

/**
 * Picks one of three fixed frames by orientation, not to scale: `16:9` and `4:3` both give 46 by
 * 28, and `9:16` gives 25 by 39. Text that isn't two numbers makes both comparisons false and ends
 * in the square.
 */
function frameOf(ratio: string) {
  const [across, down] = ratio.split(':').map(Number);
  if (across < down) return { width: 25, height: 39 };
  return across > down ? { width: 46, height: 28 } : { width: 34, height: 34 };
}

/**
 * Draws the ratio's frame inside a box of constant size, so the labels of all cards line up.
 */
function SizeOptionCard({ option, active, onClick }: { option: ImageSizeOption; active: boolean; onClick(): void }) {
  const ratio = sizeOptionRatio(option);
  return (
    <PickCard chosen={active} onPick={onClick} sx={{ ...centred, fontWeight: 600 }}>
      <Box sx={{ ...mediaBox, width: 72, height: 56 }}>
        <Box sx={{ ...frameOf(ratio), borderRadius: '4px', border: `2px solid ${active ? brandColor.main : uiColors.subtle}` }} />
      </Box>
      {ratio}
    </PickCard>
  );
}
