/*
 * Lets the user choose a video length from those the model supports, by dragging a slider or with
 * the arrow keys. A drag moves only the local `shown` value, snapped to an allowed length, and its
 * release confirms. An arrow key confirms at once.
 */
import { type KeyboardEvent, useState } from 'react';
import { Box, brandColor, Slider } from '../../../kit';
import { GenerationSettingDialog, heading, note, row } from '../../../shared/media/creation';
import { secondsText } from '../videoRecords';
import { allowedDurations, closestDuration, steppedDuration } from './durations';

interface VideoDurationDialogProps {
  durations: number[];
  selectedDuration: number;
  onClose(): void;
  onConfirm(seconds: number): void;
}

const arrowDirections: Record<string, number> = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 };

export function VideoDurationDialog({ durations, selectedDuration, onClose, onConfirm }: VideoDurationDialogProps) {
  const allowed = allowedDurations(durations);
  // The first and last entries become the slider's ends, so the list has to be ascending and not
  // empty.
  const [min, max] = [allowed[0], allowed[allowed.length - 1]];
  // With 5 and 10 allowed, a selected 7 starts the slider at 5, but nothing is confirmed until the
  // user acts.
  const [shown, setShown] = useState(allowed.includes(selectedDuration) ? selectedDuration : min);

  // The slider's own step of one second would snap back to where it began.
  function stepByArrow(event: KeyboardEvent) {
    const direction = arrowDirections[event.key];
    // Other keys go on to the slider. Arrows are caught in the capture phase, before it can handle
    // them.
    if (!direction) return;
    event.preventDefault();
    event.stopPropagation();
    onConfirm(steppedDuration(allowed, shown, direction));
  }

  return (
    <GenerationSettingDialog title="选择时长" onClose={onClose}>
      <Box sx={{ ...row, justifyContent: 'space-between' }}>
        当前模型支持的时长
        <Box sx={{ ...heading, color: brandColor.main }}>{secondsText(shown)}</Box>
      </Box>
      <Box onKeyDownCapture={stepByArrow} sx={{ px: 2.5, pt: 2 }}>
        <Slider
          aria-label="视频时长"
          value={shown}
          min={min}
          max={max}
          disabled={allowed.length < 2}
          marks={[...new Set([min, max])].map(value => ({ value, label: secondsText(value) }))}
          valueLabelDisplay="auto"
          valueLabelFormat={secondsText}
          onChange={(_event, seconds) => setShown(closestDuration(allowed, seconds))}
          onChangeCommitted={(_event, seconds) => onConfirm(closestDuration(allowed, seconds))}
        />
      </Box>
      <Box sx={note}>
        可选范围：{min}–{max} 秒
      </Box>
    </GenerationSettingDialog>
  );
}
