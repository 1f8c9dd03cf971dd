import { CheckboxCheckedIcon, CheckboxIcon, RadioCheckedIcon, RadioIcon } from '../icons';
import { brandColor, uiColors } from '../layout';

/** The selection mark of a card or row that is itself the control. */
export function PickMark({ picked, disabled = false, single = false }: { picked: boolean; disabled?: boolean; single?: boolean }) {
  const Icon = single ? (picked ? RadioCheckedIcon : RadioIcon) : picked ? CheckboxCheckedIcon : CheckboxIcon;
  return (
    <Icon
      aria-hidden
      sx={{ fontSize: 20, flexShrink: 0, m: 0.5, color: picked ? brandColor.main : uiColors.subtle, opacity: disabled ? 0.4 : 1 }}
    />
  );
}
