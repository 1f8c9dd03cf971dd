/*
 * Holds the layout styles and small components that the recruitment screens are built from. The
 * style objects are spread into one another, so a change to the basic grid or row reaches cards,
 * drawer sections and side panels alike. The side panel layout takes its choices in two forms and
 * renders one of them, depending on the window's width. Nothing here keeps state of its own:
 * selection and commands come in through props.
 */
import type { ReactNode } from 'react';
import {
  Box,
  ButtonBase,
  brandColor,
  type Command,
  CommandButton,
  cleanTokens,
  fontSizes,
  type Ledger,
  PersonnelPanel,
  radii,
  Spinner,
  ToneChip,
  Typography,
  uiColors,
  useMediaQuery,
} from '../../../kit';
import { parseStatuses } from './recruitmentCodes';

export interface RecruitmentPageProps {
  /** When false, the page is read-only. */
  canManage: boolean;
}

/**
 * Lets callers pass data attributes through the rest props; the components spread them on an
 * element they render. Any key that doesn't start with "data-" is outside this type.
 */
type Markers = { [marker: `data-${string}`]: string };

/** A page's description with the size of its list, once that is known. */
export function countedDescription(text: string, { loading, read }: Ledger<unknown>, count: string): string {
  // Loading is tested first, so no count is shown beside a list that is being read. If the list is
  // neither loading nor read, the text stands alone and claims no count.
  if (loading) return `${text} · 加载中`;
  return read ? `${text} · ${count}` : text;
}

/**
 * The zero minimum lets the column shrink below its content's width. With a plain 1fr, one long
 * unbroken word could push the grid wider than its container.
 */
export const stack = { display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', alignContent: 'start', gap: 1.5 } as const;
export const inRow = { display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1 } as const;
/**
 * The template comes after the spread because it has to replace the single column of `stack`.
 * Below the md breakpoint there is still one column.
 */
export const twoColumns = {
  ...stack,
  gap: 2,
  alignItems: 'start',
  gridTemplateColumns: { xs: 'minmax(0, 1fr)', md: 'repeat(2, minmax(0, 1fr))' },
};
/**
 * Line clamping works only together with this display value and orientation, and the hidden
 * overflow cuts the rest. Removing one of them shows the full text again.
 */
export const clampLines = (lines: number) =>
  ({ display: '-webkit-box', WebkitBoxOrient: 'vertical', WebkitLineClamp: lines, overflow: 'hidden', overflowWrap: 'anywhere' }) as const;

/** One record of a list. */
export function RecordCard({ name, children, ...markers }: Markers & { name: string; children: ReactNode }) {
  return (
    <PersonnelPanel compact component="article" aria-label={name} {...markers} style={{ ...stack, gap: 1 }}>
      {children}
    </PersonnelPanel>
  );
}

export const CardTitle = ({ children }: { children: string }) => (
  <Typography component="h3" sx={{ minWidth: 0, fontWeight: 600, overflowWrap: 'anywhere' }}>
    {children}
  </Typography>
);

/** A caption line, cut with an ellipsis; the tooltip has the whole text. */
export const Fact = ({ icon, children }: { icon?: ReactNode; children: string }) => (
  <Typography
    noWrap
    variant="caption"
    component="div"
    color="textSecondary"
    title={children}
    sx={{ '& svg': { mr: 0.5, fontSize: 15, verticalAlign: -3 } }}
  >
    {icon}
    {children}
  </Typography>
);

/** The size of a table row's commands. */
export const commandText = { fontSize: fontSizes.caption, fontWeight: 500 };

export function CardCommands({ commands, busy = false }: { commands: Command[]; busy?: boolean }) {
  // The automatic left margin pushes the commands to the far end when they share a flex row with
  // other content.
  return (
    <Box sx={{ ...inRow, gap: 0, justifyContent: 'flex-end', ml: 'auto', '& .MuiButton-root': commandText }}>
      {busy && <Spinner placement="inline" sx={{ mr: 1 }} />}
      {commands.map((command, index) => (
        <CommandButton key={index} command={command} />
      ))}
    </Box>
  );
}

/**
 * A finished parse passes no tone of its own; any other status, including an unknown one, is shown
 * as a warning.
 */
export const ParseStatusChip = ({ status }: { status: string }) => (
  <ToneChip table={parseStatuses} code={status} tone={['succeeded', 'failed'].includes(status) ? undefined : 'warning'} />
);

/** A section of a drawer, under a title with an accent bar. */
export function EditorSection({ title, action, children }: { title: string; action?: ReactNode; children: ReactNode }) {
  // The top margin applies only to a section that directly follows another, so the first one in a
  // drawer gets no gap above it.
  return (
    <Box component="section" aria-label={title} sx={{ ...stack, gap: 2, '& + &': { mt: 3 } }}>
      <Box sx={{ ...inRow, justifyContent: 'space-between' }}>
        <Typography component="h3" sx={{ pl: 1, fontWeight: 600, lineHeight: '16px', borderLeft: `3px solid ${brandColor.main}` }}>
          {title}
        </Typography>
        {action}
      </Box>
      {children}
    </Box>
  );
}

/** A panel of choices beside the content. In narrow windows `select` replaces the panel, above the content. */
export function SidePanelLayout({
  heading,
  loading,
  entries,
  select,
  slim = false,
  children,
  ...markers
}: Markers & {
  heading: string;
  /**
   * Shown as a spinner only in the wide panel; in narrow windows `select` is rendered as it is.
   */
  loading: boolean;
  /** Narrower in laptop windows, for content that needs the room. */
  slim?: boolean;
  /**
   * Rendered only from the lg breakpoint up.
   */
  entries: ReactNode;
  /**
   * Should offer the same choices as `entries`, since only one of the two is on screen at a time.
   */
  select: ReactNode;
  children: ReactNode;
}) {
  // The same breakpoint decides both the panel and the extra column. Narrow windows keep the
  // single column of `stack`, so the select lies above the content. With `slim` the panel is 184px
  // wide at lg, and from xl it is 268px either way.
  const wide = useMediaQuery(theme => theme.breakpoints.up('lg'));
  return (
    <Box
      sx={{
        ...stack,
        alignItems: 'start',
        ...(wide && { gridTemplateColumns: { lg: `${slim ? 184 : 268}px minmax(0, 1fr)`, xl: '268px minmax(0, 1fr)' } }),
      }}
    >
      {wide ? (
        <PersonnelPanel compact role="group" aria-label={heading} {...markers} style={{ ...stack, gap: 1 }}>
          <Box sx={inRow}>
            <CardTitle>{heading}</CardTitle>
            {loading && <Spinner placement="inline" />}
          </Box>
          {entries}
        </PersonnelPanel>
      ) : (
        select
      )}
      <Box sx={stack}>{children}</Box>
    </Box>
  );
}

/**
 * ButtonBase centres its content by default, hence the explicit start alignment. The border is 1px
 * in both states, so selecting a card changes colours without shifting the layout.
 */
export const choiceCard = (selected: boolean) =>
  ({
    justifyContent: 'flex-start',
    gap: 1,
    p: 1,
    textAlign: 'left',
    borderRadius: `${radii.control}px`,
    border: `1px solid ${selected ? brandColor.main : uiColors.border}`,
    backgroundColor: selected ? cleanTokens.color.brandSoft : uiColors.surface,
    '&:hover, &.Mui-focusVisible': { borderColor: brandColor.main },
  }) as const;

export function SidePanelEntry({
  title,
  line,
  icon,
  mark,
  selected,
  onClick,
  ...markers
}: Markers & { title: string; line: string; icon?: ReactNode; mark?: ReactNode; selected: boolean; onClick(): void }) {
  // A click on the selected entry is reported too, so the caller decides whether that clears the
  // choice.
  return (
    <ButtonBase {...markers} aria-pressed={selected} onClick={onClick} sx={choiceCard(selected)}>
      {icon}
      <Box component="span" sx={{ display: 'grid', flex: 1, minWidth: 0 }}>
        <Typography noWrap component="span" title={title} sx={{ fontWeight: 600 }}>
          {title}
        </Typography>
        <Typography noWrap variant="caption" color="textSecondary" title={line}>
          {line}
        </Typography>
      </Box>
      {mark}
    </ButtonBase>
  );
}
