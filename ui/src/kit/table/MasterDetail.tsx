/*
 * Keeps one item of a list selected and shows the caller's `children` beside it, or below it on
 * narrow screens. The parent owns the selection: `chosen` is derived from `selectedId` on each
 * render, and `onSelect` reports changes. Clicks, arrow keys and the narrow drop-down go through
 * `select`, which hands the change to `confirmLeaving` under the same `place` id that `EditsPlace`
 * gives the details. Only the effect that corrects a missing selection calls `onSelect` directly.
 */
import Box from '@mui/material/Box';
import MenuItem from '@mui/material/MenuItem';
import Select from '@mui/material/Select';
import type { Theme } from '@mui/material/styles';
import useMediaQuery from '@mui/material/useMediaQuery';
import { type KeyboardEvent, type ReactNode, useEffect, useId, useRef } from 'react';
import { useLatest } from '../data';
import { panelRadius, radii, uiColors, workspaceTokens } from '../layout';
import { confirmLeaving, EditsPlace } from '../overlay/unsavedEdits';

interface MasterDetailProps<Item> {
  items: Item[];
  /**
   * Must be unique within `items`: it is the React key, and `indexOf` finds only the first match,
   * so duplicates would send the arrow keys to the wrong neighbour.
   */
  idOf(item: Item): string;
  entry(item: Item): ReactNode;
  selectedId?: string;
  /**
   * Also called without any user action, when `selectedId` is absent or no longer in `items`.
   */
  onSelect(id: string): void;
  /** Accessible name of the list. */
  label?: string;
  children: ReactNode;
}

/** A list next to the details of its selected item. If the selection no longer exists, the first item is selected. */
export function MasterDetail<Item>({ items, idOf, entry, selectedId, onSelect, label = '列表', children }: MasterDetailProps<Item>) {
  const narrow = useMediaQuery((theme: Theme) => theme.breakpoints.down('md'));
  const latest = useLatest(onSelect);
  const list = useRef<HTMLDivElement>(null);
  const place = useId();
  // Choosing the current item again does nothing. `chosen` is declared further down, which works
  // because `select` is only called from event handlers, after the render has finished.
  const select = (id: string) => id !== chosen && confirmLeaving(() => onSelect(id), place);
  const ids = items.map(idOf);
  // With ids a, b, c and `selectedId` x, this gives a; with no items it is undefined.
  const chosen = selectedId !== undefined && ids.includes(selectedId) ? selectedId : ids[0];
  // Brings the parent's state in line with what is shown. It can't use `select`, which ignores an
  // id equal to `chosen`.
  useEffect(() => {
    if (chosen !== undefined && chosen !== selectedId) latest.current(chosen);
  }, [chosen, selectedId, latest]);

  // One stop for the Tab key; the arrows move inside the list.
  const move = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    // There is no wrapping: on the last of three items ArrowDown gives index 3, which has no id,
    // so the handler returns. Other keys give undefined and keep their browser behaviour.
    const next = step ? ids.indexOf(chosen) + step : { Home: 0, End: ids.length - 1 }[event.key];
    if (next === undefined || ids[next] === undefined) return;
    event.preventDefault();
    select(ids[next]);
    // The index fits because options are rendered in the order of `ids`; an `entry` that contained
    // its own `role=option` element would shift it.
    list.current?.querySelectorAll<HTMLElement>('[role=option]')[next]?.focus();
  };

  return (
    <Box
      data-master-detail=""
      sx={{
        display: 'flex',
        flexDirection: narrow ? 'column' : 'row',
        gap: narrow ? 1.5 : 2,
        width: '100%',
        height: narrow ? undefined : '100%',
        minHeight: 0,
      }}
    >
      {narrow
        ? ids.length > 0 && (
            <Select
              size="small"
              fullWidth
              value={chosen}
              inputProps={{ 'aria-label': label }}
              onChange={event => select(event.target.value)}
              sx={{ flexShrink: 0 }}
            >
              {items.map(item => (
                <MenuItem key={idOf(item)} value={idOf(item)} sx={{ height: 'auto', justifyContent: 'flex-start', whiteSpace: 'normal' }}>
                  {entry(item)}
                </MenuItem>
              ))}
            </Select>
          )
        : ids.length > 0 && (
            <Box
              ref={list}
              role="listbox"
              aria-label={label}
              onKeyDown={move}
              sx={{
                flex: `0 0 ${workspaceTokens.navWidth}px`,
                overflow: 'auto',
                p: 0.75,
                border: `1px solid ${uiColors.border}`,
                borderRadius: panelRadius,
                backgroundColor: uiColors.surface,
              }}
            >
              {items.map(item => {
                const id = idOf(item);
                // Compared with `chosen`, not `selectedId`, so that one option can be reached by
                // Tab even before the parent has taken over a correction.
                const selected = id === chosen;
                return (
                  <Box
                    key={id}
                    role="option"
                    aria-selected={selected}
                    tabIndex={selected ? 0 : -1}
                    onClick={() => select(id)}
                    sx={{
                      px: 1.25,
                      py: 1,
                      borderRadius: `${radii.control}px`,
                      cursor: 'pointer',
                      overflowWrap: 'anywhere',
                      backgroundColor: selected ? workspaceTokens.navActiveBg : undefined,
                      '&:hover': { backgroundColor: selected ? workspaceTokens.navActiveHoverBg : workspaceTokens.rowHoverBg },
                      '&:focus-visible': { outlineOffset: -2 },
                    }}
                  >
                    {entry(item)}
                  </Box>
                );
              })}
            </Box>
          )}
      <Box sx={{ flex: 1, minWidth: 0, minHeight: 0 }}>
        <EditsPlace name={place}>{children}</EditsPlace>
      </Box>
    </Box>
  );
}
