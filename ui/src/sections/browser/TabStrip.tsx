/*
 * Draws the open tabs in a row, each with its own close button, followed by a button for a new
 * tab. Clicks, drags and key presses change nothing locally: they send commands through `browser`,
 * and the strip is drawn again from `tabs` and `activeId` once the parent passes new values. A
 * move by keyboard also leaves the tab's id in a ref, which an effect uses to give that tab the
 * focus again.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import type { BrowserTab } from '../../../../common/bridge';
import { AddIcon, Box, ButtonBase, CloseIcon, GlobeIcon, IconButton, oneLine, Spinner, uiColors, useDragReorder } from '../../kit';
import { type BrowserControls, command } from './controls';

interface TabStripProps {
  tabs: BrowserTab[];
  /**
   * With null no tab is drawn as selected, since no id equals it.
   */
  activeId: number | null;
  browser: Pick<BrowserControls, 'activateTab' | 'closeTab' | 'reorderTab'>;
  onNewTab(): void;
}

/** The open pages, side by side. They are reordered by dragging, or with Alt and an arrow key. */
export function TabStrip({ tabs, activeId, browser, onNewTab }: TabStripProps) {
  const strip = useRef<HTMLDivElement>(null);
  // A ref and not state, because noting the moved tab must not cause a render of its own.
  const moved = useRef<number>(undefined);
  const move = (fromId: number, toId: number) => void command(browser.reorderTab(fromId, toId));
  const reorder = useDragReorder({
    type: 'text/qiwu-tab',
    onDrop(dragged, target) {
      const fromId = Number(dragged);
      // The drag keys are strings and are turned back into ids. Foreign text gives NaN and an
      // empty string gives 0, and both are dropped, as is a tab dropped on itself.
      if (fromId && dragged !== target) move(fromId, Number(target));
    },
  });

  // Moving a DOM element makes it lose focus.
  useEffect(() => {
    // The effect has no dependency list, so it runs after each render and returns here unless a
    // keyboard move is pending. Clearing the ref afterwards keeps later renders from pulling the
    // focus back to the tab.
    if (moved.current === undefined) return;
    strip.current?.querySelector<HTMLElement>(`[data-tab-button="${moved.current}"]`)?.focus();
    moved.current = undefined;
  });
  const moveByKey = (event: KeyboardEvent, index: number) => {
    // Without Alt, or with another key, `step` is undefined. At either end of the strip
    // `tabs[index + step]` is undefined too, so a tab stops at the edge and does not wrap round.
    const step = event.altKey ? { ArrowLeft: -1, ArrowRight: 1 }[event.key] : undefined;
    const neighbour = step && tabs[index + step];
    if (!neighbour) return;
    // Reached only when there is a neighbour to swap with, so in other cases the key keeps its
    // default effect.
    event.preventDefault();
    const { id } = tabs[index];
    // Take tabs 5, 7 and 9 with the focus on 7. Alt and the left arrow call `move(7, 5)`, giving
    // 7, 5, 9. Alt and the right arrow call `move(9, 7)`, giving 5, 9, 7. In both cases the focus
    // belongs to 7, whichever tab was named as the one to move.
    moved.current = id;
    // `reorderTab` inserts before the target, so moving right is done by moving the neighbour left.
    if (step < 0) move(id, neighbour.id);
    else move(neighbour.id, id);
  };

  return (
    <Box
      ref={strip}
      role="group"
      aria-label="标签页"
      sx={{ display: 'flex', alignItems: 'center', gap: '4px', minWidth: 0, height: 40, px: 1 }}
    >
      {tabs.map((tab, index) => {
        // The same string serves as drag key, as the value compared with `reorder.mark`, and as
        // the `data-tab-button` that the focus effect looks up, so these must stay in step.
        const key = String(tab.id);
        // The handle is spread onto a `ButtonBase`, which is already a focusable button, so the
        // `tabIndex` and `role` from the drag hook are left out.
        const { tabIndex: _ownFocus, role: _ownRole, ...handle } = reorder.handle(key);
        const selected = tab.id === activeId;
        return (
          <Box
            key={tab.id}
            data-browser-tab=""
            data-selected={selected ? 'true' : undefined}
            {...reorder.item(key)}
            sx={{
              position: 'relative',
              display: 'flex',
              alignItems: 'center',
              flex: '1 1 0',
              minWidth: 46,
              maxWidth: 200,
              height: 30,
              borderRadius: '6px',
              backgroundColor: selected ? uiColors.surface : 'transparent',
              boxShadow: selected ? `inset 0 0 0 1px ${uiColors.border}` : undefined,
              outline: reorder.mark?.key === key ? `2px solid ${uiColors.subtle}` : undefined,
              '&:hover': { backgroundColor: selected ? uiColors.surface : uiColors.border },
              '& [data-tab-close]': { visibility: selected ? 'visible' : 'hidden' },
              '&:hover [data-tab-close], &:focus-within [data-tab-close]': { visibility: 'visible' },
            }}
          >
            <ButtonBase
              {...handle}
              data-tab-button={key}
              aria-keyshortcuts="Alt+ArrowLeft Alt+ArrowRight"
              aria-current={selected ? 'page' : undefined}
              title={tab.title || '新标签页'}
              onClick={() => command(browser.activateTab(tab.id))}
              onKeyDown={event => moveByKey(event, index)}
              sx={{
                display: 'flex',
                justifyContent: 'flex-start',
                gap: 1,
                flex: 1,
                minWidth: 0,
                height: '100%',
                pl: 1,
                borderRadius: '6px',
              }}
            >
              <TabIcon tab={tab} />
              <Box
                component="span"
                sx={{
                  ...oneLine,
                  fontSize: 13,
                  fontWeight: selected ? 700 : 400,
                }}
              >
                {tab.title || '新标签页'}
              </Box>
            </ButtonBase>
            <IconButton
              data-tab-close=""
              size="small"
              aria-label={`关闭${tab.title || '新标签页'}`}
              onClick={() => command(browser.closeTab(tab.id))}
              sx={{ flexShrink: 0, p: '3px', mr: '3px' }}
            >
              <CloseIcon sx={{ fontSize: 14 }} />
            </IconButton>
          </Box>
        );
      })}
      <IconButton size="small" aria-label="新建标签页" title="新建标签页" onClick={onNewTab}>
        <AddIcon fontSize="small" />
      </IconButton>
    </Box>
  );
}

/**
 * Remembers the address that failed and not just the fact of failure. When the page names a
 * different icon, the comparison no longer matches and the new one is tried without any reset.
 */
function TabIcon({ tab }: { tab: BrowserTab }) {
  // A site without an icon is asked for its usual address, where there may be nothing.
  const [missing, setMissing] = useState('');
  // Checked first, so the spinner replaces even an icon that is already known.
  if (tab.loading) return <Spinner placement="inline" aria-label="正在加载" />;
  if (!tab.favicon || tab.favicon === missing) return <GlobeIcon aria-hidden sx={{ fontSize: 15, color: uiColors.subtle }} />;
  // The `key` gives each address its own `img` element, so an error from an earlier icon cannot be
  // recorded against the current one.
  return (
    <Box
      component="img"
      key={tab.favicon}
      src={tab.favicon}
      alt=""
      onError={() => setMissing(tab.favicon)}
      sx={{ width: 15, height: 15, flexShrink: 0 }}
    />
  );
}
