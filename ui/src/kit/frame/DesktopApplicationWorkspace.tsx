/*
 * Lays out module cards beside a canvas that holds the host's content, with an optional row of
 * actions above. The selection belongs to the host: a card click first passes through
 * `confirmLeaving`, then `onSelect` reports the id, and the host answers with a new `selectedId`
 * and new children. From the `md` width up the cards form a column at the left; below it they
 * become a row that scrolls sideways above the canvas.
 */
import Box from '@mui/material/Box';
import { type ComponentType, type ReactNode, useId } from 'react';
import { brandColor, fontSizes, oneLine, panelRadius, uiColors, workspaceTokens } from '../layout';
import { confirmLeaving, EditsPlace } from '../overlay/unsavedEdits';

interface WorkspaceItem {
  /**
   * Must be unique among the items: it is the React key, the value given to `onSelect` and what
   * `selectedId` is compared with.
   */
  id: string;
  label: string;
  /**
   * Cut to the card's width if it is long; the tooltip holds the full text.
   */
  description?: string;
  Icon: ComponentType<{ sx?: object }>;
}

interface DesktopApplicationWorkspaceProps {
  title: string;
  /**
   * Names the navigation for screen readers even when the visible heading is switched off.
   */
  navigationLabel: string;
  items: readonly WorkspaceItem[];
  /**
   * If no item has this id, no card is marked and the canvas has no accessible name, but the
   * children are still shown.
   */
  selectedId: string;
  onSelect(id: string): void;
  /**
   * Shown unless set to false; the heading also gives the number of items.
   */
  showNavigationHeader?: boolean;
  /**
   * Decides two things at once: whether the header row exists and whether the navigation is
   * shifted up beside it. An empty value such as null removes both.
   */
  headerActions?: ReactNode;
  children?: ReactNode;
}

/**
 * Shared by the outer frame and the canvas, so that the two borders and corners match.
 */
const panel = { border: `1px solid ${uiColors.border}`, borderRadius: panelRadius, backgroundColor: uiColors.surface };

/** An application's modules as cards beside its canvas. The host's tab names the application, so `title` is not drawn. */
export function DesktopApplicationWorkspace(props: DesktopApplicationWorkspaceProps) {
  const { navigationLabel, items, selectedId, onSelect, showNavigationHeader = true, headerActions, children } = props;
  // Links the cards to the canvas: the same name goes to `EditsPlace` around the children and to
  // `confirmLeaving` in the card clicks. With different names, a click would ask about another
  // place than the one that holds the edits. `useId` keeps the names of two open workspaces apart.
  const place = useId();
  // The navigation's shift of -48px is the header's height of 36 plus the gap of 1.5 steps, 12px
  // at MUI's default spacing of 8. A change to either number has to be made in the shift as well,
  // or the cards will jump when a module brings header actions.
  return (
    <Box
      data-desktop-application-workspace=""
      sx={{
        ...panel,
        display: 'flex',
        flexDirection: 'column',
        gap: 1.5,
        p: 1.5,
        height: { md: '100%' },
        minHeight: { xs: 'calc(100vh - 176px)', md: 0 },
      }}
    >
      {headerActions && (
        <Box
          component="header"
          data-clean-app-context-actions=""
          sx={{ display: 'flex', justifyContent: 'flex-end', alignItems: 'center', gap: 1, height: 36, flexShrink: 0 }}
        >
          {headerActions}
        </Box>
      )}
      <Box
        data-workspace-body=""
        sx={{
          display: 'grid',
          flex: 1,
          minHeight: 0,
          gap: 1.5,
          gridTemplateColumns: { xs: 'minmax(0, 1fr)', md: '208px minmax(0, 1fr)' },
          gridTemplateRows: { xs: 'auto minmax(520px, 1fr)', md: 'minmax(0, 1fr)' },
        }}
      >
        <Box
          component="nav"
          data-application-module-navigation=""
          aria-label={navigationLabel}
          // Reaches up beside the header row, so that it stays in place when a module has header actions.
          sx={{ minWidth: 0, overflow: 'auto', mt: { md: headerActions ? '-48px' : 0 } }}
        >
          {showNavigationHeader && (
            <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', minHeight: 44, px: 0.5 }}>
              <Box component="h2" sx={{ m: 0, fontSize: fontSizes.body, fontWeight: 600 }}>
                {navigationLabel}
              </Box>
              <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>{items.length} 个</Box>
            </Box>
          )}
          <Box sx={{ display: 'flex', flexDirection: { xs: 'row', md: 'column' }, gap: 1, p: '2px' }}>
            {items.map(item => (
              <ModuleCard
                key={item.id}
                item={item}
                selected={item.id === selectedId}
                onSelect={() => confirmLeaving(() => onSelect(item.id), place)}
              />
            ))}
          </Box>
        </Box>
        <Box
          component="section"
          aria-label={items.find(item => item.id === selectedId)?.label}
          data-application-business-canvas=""
          sx={{ ...panel, display: 'flex', flexDirection: 'column', minWidth: 0, minHeight: 0, overflow: 'hidden', '& > *': { flex: 1 } }}
        >
          <EditsPlace name={place}>{children}</EditsPlace>
        </Box>
      </Box>
    </Box>
  );
}

/**
 * The texts are spans, as a button may not contain block elements; `display: block` puts the label
 * and the description on separate lines.
 */
const textLine = { display: 'block', ...oneLine } as const;

/**
 * Holds no state: `selected` sets the colours and `aria-pressed` together, so sighted users and
 * screen readers get the same answer.
 */
function ModuleCard({
  item: { Icon, label, description },
  selected,
  onSelect,
}: {
  item: WorkspaceItem;
  selected: boolean;
  /**
   * Called on each click, also on the card that is already selected; the question about edits is
   * part of the callback, not of the card.
   */
  onSelect(): void;
}) {
  // The explicit `type` keeps a click from submitting a surrounding form. In the narrow row a card
  // stays 232px wide and doesn't shrink, which is what makes the row scroll; in the column it
  // takes the full width.
  return (
    <Box
      component="button"
      type="button"
      data-application-module-card=""
      aria-pressed={selected}
      onClick={onSelect}
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        width: { xs: 232, md: '100%' },
        minHeight: 54,
        flexShrink: 0,
        px: 1.25,
        py: 0.75,
        font: 'inherit',
        textAlign: 'left',
        cursor: 'pointer',
        border: `1px solid ${selected ? brandColor.main : uiColors.border}`,
        borderRadius: panelRadius,
        backgroundColor: selected ? workspaceTokens.navActiveBg : uiColors.surface,
        '&:hover': { backgroundColor: selected ? workspaceTokens.navActiveHoverBg : uiColors.canvas },
        '&:focus-visible': { outline: `2px solid ${brandColor.main}`, outlineOffset: 0 },
      }}
    >
      <Box
        component="span"
        aria-hidden
        sx={{
          display: 'grid',
          placeItems: 'center',
          width: 32,
          height: 32,
          flexShrink: 0,
          borderRadius: panelRadius,
          backgroundColor: uiColors.canvas,
        }}
      >
        <Icon sx={{ fontSize: 18, color: selected ? brandColor.main : uiColors.subtle }} />
      </Box>
      <Box component="span" sx={{ minWidth: 0 }}>
        <Box component="span" sx={{ ...textLine, fontSize: fontSizes.body, fontWeight: 600, color: uiColors.text }}>
          {label}
        </Box>
        {description && (
          <Box component="span" title={description} sx={{ ...textLine, fontSize: fontSizes.caption, color: uiColors.muted }}>
            {description}
          </Box>
        )}
      </Box>
    </Box>
  );
}
