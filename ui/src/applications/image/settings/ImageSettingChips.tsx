/*
 * Shows the current size, count and model quality as chips, and opens a dialog to change one of
 * them. The parent owns the choices; offeredSettings works out from the catalogue and the chosen
 * model what the dialogs offer. A confirmed dialog merges its change into a copy of all choices,
 * sends that through onChange and closes. Model and resolution are confirmed together, because the
 * resolutions on offer depend on the model.
 */
import { useState } from 'react';
import { Box, Button, PickCard } from '../../../kit';
import {
  columnGrid,
  DigitsField,
  GenerationSettingDialog,
  QualitySettingDialog,
  row,
  SettingChip,
  SizeSettingDialog,
  sizeOptionRatio,
} from '../../../shared/media/creation';
import { type ImageCatalogue, type ImageChoices, offeredSettings } from './imageSettings';

interface ImageSettingChipsProps {
  catalogue: ImageCatalogue;
  choices: ImageChoices;
  /** Leaves out size and count where there is nothing to choose. */
  onlyWithChoice?: boolean;
  /**
   * Receives the complete choices, with the unchanged ones copied over.
   */
  onChange(choices: ImageChoices): void;
}

/** Size, count and quality, each with its dialog. */
export function ImageSettingChips({ catalogue, choices, onlyWithChoice, onChange }: ImageSettingChipsProps) {
  // A single value for all three dialogs, so two can never be open at once; undefined means that
  // all are closed.
  const [open, setOpen] = useState<'size' | 'count' | 'quality'>();
  const { sizeId, count, modelId, resolutionId } = choices;
  // If modelId is not offered, model is the first one offered, so the quality chip can name a
  // model other than the chosen id.
  const { models, model, sizes, counts, resolutions, allowCustomSize, allowCustomCount } = offeredSettings(catalogue, modelId);
  // With onlyWithChoice, a single size gets a chip only if custom sizes are allowed. Without it,
  // one size is enough, but an empty list shows no chip.
  const showsSize = onlyWithChoice ? sizes.length > 1 || allowCustomSize : sizes.length > 0;
  const showsCount = !onlyWithChoice || counts.length > 1 || allowCustomCount;
  // A custom size is not among the options, so its ratio is worked out from the id itself; an
  // empty id is shown as 1x1.
  const sizeText = sizeOptionRatio(sizes.find(({ id }) => id === sizeId) ?? { id: sizeId || '1x1' });
  // Falls back to the bare id when the resolution has no label or is not offered. If that is empty
  // too, trim leaves just the model name in the chip.
  const resolutionText = resolutions.find(({ id }) => id === resolutionId)?.label || resolutionId;
  const close = () => setOpen(undefined);

  // Spreads the change last so that it overrides the old choice, and leaves the other fields as
  // they were.
  function confirm(change: Partial<ImageChoices>) {
    onChange({ ...choices, ...change });
    close();
  }

  return (
    <>
      {showsSize && <SettingChip label="尺寸" value={sizeText} onClick={() => setOpen('size')} />}
      {showsCount && <SettingChip label="张数" value={`${count} 张`} onClick={() => setOpen('count')} />}
      {model && <SettingChip label="质量" value={`${model.name || '默认'} ${resolutionText}`.trim()} onClick={() => setOpen('quality')} />}
      <SizeSettingDialog
        open={open === 'size'}
        options={sizes}
        selectedId={sizeId}
        allowCustom={allowCustomSize}
        maxAspectRatio={Number(model?.maxAspectRatio) || 0}
        onClose={close}
        onConfirm={chosen => confirm({ sizeId: chosen })}
      />
      {open === 'count' && (
        <CountSettingDialog
          options={counts}
          selectedCount={count}
          allowCustom={allowCustomCount}
          onClose={close}
          onConfirm={chosen => confirm({ count: chosen })}
        />
      )}
      {open === 'quality' && (
        <QualitySettingDialog
          models={models}
          selectedModelId={modelId}
          selectedResolutionId={resolutionId}
          allowedResolutions={catalogue.template?.allowedResolutions}
          onClose={close}
          onConfirm={(chosenModel, chosenResolution) => confirm({ modelId: chosenModel, resolutionId: chosenResolution })}
        />
      )}
    </>
  );
}

interface CountSettingDialogProps {
  options: number[];
  selectedCount: number;
  allowCustom: boolean;
  onClose(): void;
  onConfirm(count: number): void;
}

/**
 * A card confirms its count at once, while a typed count waits for the button. Both end in
 * onConfirm, after which the parent closes the dialog.
 */
function CountSettingDialog({ options, selectedCount, allowCustom, onClose, onConfirm }: CountSettingDialogProps) {
  // The dialog is mounted only while open, so each opening starts from the current count and
  // forgets text that was typed but not confirmed. An empty text and "0" both convert to 0, which
  // disables the button.
  const [typed, setTyped] = useState(String(selectedCount));
  return (
    <GenerationSettingDialog title="选择数量" onClose={onClose}>
      <Box sx={columnGrid(3)}>
        {options.map(count => (
          <PickCard
            key={count}
            chosen={count === selectedCount}
            onPick={() => onConfirm(count)}
            sx={{ textAlign: 'center', fontWeight: 600 }}
          >
            {count} 张
          </PickCard>
        ))}
      </Box>
      {allowCustom && (
        <Box sx={{ ...row, fontWeight: 600 }}>
          自定义张数
          <DigitsField label="自定义张数" digits={1} value={typed} onChange={setTyped} />
          <Button variant="contained" disabled={!Number(typed)} onClick={() => onConfirm(Number(typed))}>
            确定
          </Button>
        </Box>
      )}
    </GenerationSettingDialog>
  );
}
