/*
 * Edits a trademark's classes, which are held in one string, through a scrolling list of
 * checkboxes. classesOf splits the string into names on every render, and each click joins the
 * changed list with joinClasses and reports it through onChange. The parent owns the value, so a
 * tick shows only once the new string comes back.
 */
import { useEffect, useRef } from 'react';
import { trademarkClasses } from '../../../../common/api/legal';
import { Box, Checkbox, FormControlLabel, fontSizes, uiColors } from '../../kit';
import { classesOf, joinClasses } from './propertyForm';

/** Checkboxes for a trademark's classes, including any non-standard classes of the record. */
export function TrademarkClassPicker({ categories, onChange }: { categories: string; onChange(categories: string): void }) {
  const ticked = classesOf(categories);
  const box = useRef<HTMLDivElement>(null);
  // The chosen classes would otherwise be scrolled out of view in the long list.
  useEffect(() => {
    // offsetTop counts from the scroll box because that box is positioned. Taking off one row
    // height leaves the preceding row visible: a label at 200 with a height of 30 scrolls to 170.
    // It happens on mounting only, so later clicks do not move the list.
    const first = box.current?.querySelector<HTMLElement>('label:has(:checked)');
    if (first) box.current!.scrollTop = first.offsetTop - first.offsetHeight;
  }, []);
  // The standard classes come first, and the Set drops repeats, so a ticked standard class appears
  // once and other names follow at the end.
  const all = [...new Set([...trademarkClasses, ...ticked])];
  return (
    <Box role="group" aria-label="类别">
      <Box sx={{ mb: 0.75, fontWeight: 600 }}>类别</Box>
      <Box
        ref={box}
        sx={{
          position: 'relative',
          display: 'grid',
          gridTemplateColumns: { xs: '1fr 1fr', sm: 'repeat(3, minmax(0, 1fr))' },
          maxHeight: 232,
          overflowY: 'auto',
          px: 1.5,
          py: 0.5,
          border: `1px solid ${uiColors.border}`,
          borderRadius: '6px',
        }}
      >
        {all.map(name => (
          <FormControlLabel
            key={name}
            label={name}
            control={
              <Checkbox
                size="small"
                checked={ticked.includes(name)}
                onChange={(_, on) => onChange(joinClasses(on ? [...ticked, name] : ticked.filter(entry => entry !== name)))}
              />
            }
            sx={{
              mr: 0,
              '& .MuiFormControlLabel-label': {
                fontSize: fontSizes.caption,
                color: ticked.includes(name) ? 'primary.main' : uiColors.text,
              },
            }}
          />
        ))}
      </Box>
    </Box>
  );
}
