/*
 * Lets the user choose among generated items, all of which are chosen at first. The state records
 * the items left out, and the chosen list is derived from it on each render, which feeds the
 * count, the marks and the confirmed result. `toggled` does the list change and is exported for
 * other pickers, with an optional upper limit.
 */
import { type ReactNode, useState } from 'react';
import { alpha, Box, brandColor, CheckboxCheckedIcon, CheckboxIcon, CheckIcon, OverlayFrame, PickCard, uiColors } from '../../../kit';
import { captionBand, mediaBox, row, tileGrid } from './look';
import { ChoiceFooter } from './settings';

interface MediaPickDialogProps<Item> {
  items: Item[];
  title: string;
  hint: string;
  confirmText: string;
  /** What the footer counts: 张, 个视频. */
  unit: string;
  aspectRatio: string;
  busy?: boolean;
  drawItem(item: Item, position: number): ReactNode;
  onClose(): void;
  /** The chosen items in list order. The caller closes the dialog. */
  onConfirm(chosen: Item[]): void;
}

const chosenRing = { boxShadow: `0 0 0 3px ${alpha(brandColor.main, 0.18)}` };
/**
 * `inset` comes after the spread of `captionBand` so that it wins, placing the badge in the lower
 * left corner at the size of its content.
 */
const badge = { ...captionBand, ...row, gap: 0.25, inset: 'auto auto 6px 6px', borderRadius: '4px', backgroundColor: brandColor.main };

/** Chooses among generated pictures or videos, beginning with all of them. */
export function MediaPickDialog<Item extends { id: string }>(props: MediaPickDialogProps<Item>) {
  const { items, title, hint, confirmText, unit, aspectRatio, busy, drawItem, onClose, onConfirm } = props;
  // Holding the exclusions means an item added to `items` while the dialog is open counts as
  // chosen without further work.
  const [leftOut, setLeftOut] = useState<string[]>([]);
  // Filtering `items` keeps list order, whatever the order of the clicks. Of a, b and c with b
  // left out, a and c remain.
  const chosen = items.filter(({ id }) => !leftOut.includes(id));
  return (
    <OverlayFrame
      title={title}
      subtitle={hint}
      width={640}
      busy={busy}
      onClose={onClose}
      footer={
        <ChoiceFooter
          summary={`已选择 ${chosen.length} ${unit}`}
          confirmText={confirmText}
          canConfirm={chosen.length > 0}
          busy={busy}
          onCancel={onClose}
          onConfirm={() => onConfirm(chosen)}
        />
      }
    >
      <Box sx={tileGrid(132)}>
        {items.map((item, index) => {
          // Comparing by identity works because `chosen` is filtered from this same `items` array.
          const isChosen = chosen.includes(item);
          const Mark = isChosen ? CheckboxCheckedIcon : CheckboxIcon;
          return (
            <PickCard
              key={item.id}
              role="checkbox"
              chosen={isChosen}
              disabled={busy}
              onPick={() => setLeftOut(toggled(leftOut, item.id))}
              sx={{ ...mediaBox, aspectRatio, ...(isChosen && chosenRing) }}
            >
              {drawItem(item, index + 1)}
              <Mark
                color={isChosen ? 'primary' : 'inherit'}
                sx={{ position: 'absolute', top: 4, right: 4, borderRadius: '4px', backgroundColor: uiColors.surface }}
              />
              {isChosen && (
                <Box aria-hidden sx={badge}>
                  <CheckIcon sx={{ fontSize: 14 }} />
                  已选
                </Box>
              )}
            </PickCard>
          );
        })}
      </Box>
    </OverlayFrame>
  );
}

/** Removes the key from the list, or appends it if there is room. */
export function toggled(keys: string[], key: string, max = Number.POSITIVE_INFINITY): string[] {
  if (keys.includes(key)) return keys.filter(other => other !== key);
  // A full list is returned unchanged: with `max` 2, adding c to a and b still gives a and b.
  // Removal above works at any length.
  return keys.length < max ? [...keys, key] : keys;
}
