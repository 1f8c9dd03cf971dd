/*
 * Wraps kit components into the layout parts that attendance screens are built from: metric strip,
 * filter bar, table, drawer and reason dialog. The parts hold no state of their own; data comes in
 * through props, user actions leave through callbacks, and a typed reason lives in `FormDialog`.
 * Remaining props are mostly spread onto the kit component, and the position of that spread
 * decides which defaults a caller can override.
 */
import type { FormEvent, ReactNode } from 'react';
import {
  ApprovalOverlaySection,
  Box,
  DataTable,
  type DataTableProps,
  FilterBar,
  FormDialog,
  fontSizes,
  NoticeAlert,
  type Outcome,
  OverlayFrame,
  type OverlayProps,
  PersonnelPanel,
  PersonnelSectionHeader,
  Spinner,
  statusTones,
  TextField,
  Typography,
  uiColors,
} from '../../../kit';

/**
 * Maps the tone names used by metrics to the kit's tones; `accent` is the kit's `attention`. The
 * type of `tone` is taken from these keys, so a new tone needs only an entry here.
 */
const metricTones = {
  default: statusTones.neutral,
  accent: statusTones.attention,
  success: statusTones.success,
  warning: statusTones.warning,
  danger: statusTones.danger,
};

interface AttendanceMetric {
  label: string;
  /**
   * Replaced by a spinner while the strip is loading; label and icon stay in place.
   */
  value: ReactNode;
  icon?: ReactNode;
  /**
   * Colours only the box around the icon, so it has no effect on a metric without one.
   */
  tone?: keyof typeof metricTones;
}

/**
 * Metrics are keyed by their position, so two may share a label. The strip grows from two columns
 * to three and then six with the width of the screen.
 */
export function AttendanceMetricStrip({ metrics, loading = false }: { metrics: AttendanceMetric[]; loading?: boolean }) {
  // The minimum of 0 lets a column become narrower than its content; with a plain `1fr` one long
  // value could widen its column and push the others out of line.
  const columns = (count: number) => `repeat(${count}, minmax(0, 1fr))`;
  return (
    <Box
      data-attendance-metric-strip=""
      sx={{ display: 'grid', gap: 1.5, gridTemplateColumns: { xs: columns(2), md: columns(3), xl: columns(6) } }}
    >
      {metrics.map(({ label, value, icon, tone = 'default' }, index) => (
        <PersonnelPanel
          key={index}
          data-attendance-metric-item=""
          style={{ display: 'flex', alignItems: 'center', gap: 1.5, minHeight: 82 }}
        >
          {icon && (
            <Box
              sx={{
                display: 'grid',
                placeItems: 'center',
                width: 34,
                height: 34,
                flexShrink: 0,
                borderRadius: '8px',
                color: metricTones[tone].color,
                backgroundColor: metricTones[tone].background,
              }}
            >
              {icon}
            </Box>
          )}
          <div>
            <Typography variant="caption" color="textSecondary">
              {label}
            </Typography>
            <Typography variant="h4" component="div">
              {loading ? <Spinner size={17} aria-label="加载中" /> : value}
            </Typography>
          </div>
        </PersonnelPanel>
      ))}
    </Box>
  );
}

/** Filters at the left, actions at the right; with `onSubmit` it is a form. */
export function AttendanceFilterBar({ children, actions, onSubmit }: { children: ReactNode; actions?: ReactNode; onSubmit?(): void }) {
  // Without `preventDefault` the browser would submit the form itself and load the page anew. The
  // optional call covers the bar without `onSubmit`, which is a plain section.
  const submit = (event: FormEvent) => {
    event.preventDefault();
    onSubmit?.();
  };
  return (
    <FilterBar data-attendance-filter-bar="" component={onSubmit ? 'form' : 'section'} onSubmit={submit}>
      {children}
      {actions && <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, ml: 'auto' }}>{actions}</Box>}
    </FilterBar>
  );
}

/**
 * The caller's props are spread last and win over the defaults given here. A `scroll` passed by
 * the caller replaces the one built from `minWidth`, which then has no effect.
 */
export function AttendanceDataSurface<Row>({ minWidth = 760, ...table }: DataTableProps<Row> & { minWidth?: number }) {
  return (
    <DataTable<Row>
      data-attendance-data-surface=""
      commandsMarker="data-attendance-operation-cell"
      whileLoading="replace"
      pagerLook={{ fixedSize: true }}
      scroll={{ x: minWidth }}
      dense
      {...table}
    />
  );
}

export function AttendanceSectionHeader(props: { title: string; description?: string; actions?: ReactNode }) {
  return <PersonnelSectionHeader data-attendance-section-header="" style={{ minHeight: 40 }} {...props} />;
}

/**
 * `description` and `actions` become the frame's subtitle and footer. Everything not named here,
 * including `busy` and `unsaved`, goes on to `OverlayFrame` untouched.
 */
export function AttendanceDrawer({
  description,
  actions,
  width = 760,
  children,
  ...frame
}: Pick<OverlayProps, 'title' | 'onClose'> & {
  description?: string;
  /**
   * The function form receives a `close` callback, for footer buttons that have to close the
   * drawer.
   */
  actions?: ReactNode | ((close: () => void) => ReactNode);
  width?: number;
  busy?: boolean;
  unsaved?: boolean;
  children: ReactNode;
}) {
  return (
    <OverlayFrame as="drawer" width={width} subtitle={description} footer={actions} {...frame}>
      <Box data-attendance-drawer-body="" sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1.5 }}>
        {children}
      </Box>
    </OverlayFrame>
  );
}

/** Its content is a column of rows; without content only the head is left. */
export function AttendanceDrawerSection(props: { title: string; description?: string; actions?: ReactNode; children: ReactNode }) {
  // Applied through the selector for the first `div` inside the section, so it depends on
  // `ApprovalOverlaySection` rendering its head there. The bottom margin is zero because the
  // grid's gap already separates the head from the rows.
  const head = { mb: 0, alignItems: { sm: 'center' }, '& > *': { alignItems: 'center' } };
  return (
    <ApprovalOverlaySection
      {...props}
      sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2, '& > div:first-of-type': head }}
    />
  );
}

/**
 * The list's own markers are switched off and drawn as round badges instead. The badges are hidden
 * from screen readers, which have the ordered list to go by. Index keys allow two steps with the
 * same text.
 */
export function NumberedSteps({ steps }: { steps: string[] }) {
  const badge = {
    display: 'grid',
    placeItems: 'center',
    width: 22,
    height: 22,
    flexShrink: 0,
    borderRadius: '50%',
    fontSize: fontSizes.caption,
  };
  return (
    <Box component="ol" sx={{ display: 'grid', gap: 1, m: 0, p: 0, listStyle: 'none' }}>
      {steps.map((step, index) => (
        <Box component="li" key={index} sx={{ display: 'flex', gap: 1 }}>
          <Box component="span" aria-hidden sx={{ ...badge, backgroundColor: uiColors.canvas }}>
            {index + 1}
          </Box>
          {step}
        </Box>
      ))}
    </Box>
  );
}

/** Confirms an action that requires a reason. The typed reason is kept after a failure. */
export function ReasonDialog({
  label,
  warning,
  onSubmit,
  ...dialog
}: Pick<OverlayProps, 'title' | 'onClose' | `data-${string}`> & {
  label: string;
  warning?: string;
  submitText: string;
  submitColor: 'error' | 'warning';
  /**
   * Gets the reason without surrounding blanks.
   */
  onSubmit(reason: string): Promise<Outcome>;
}) {
  // A reason of blanks alone doesn't make the form ready, and the text is trimmed again on submit:
  // "  请假 " arrives as "请假". The submit text also serves as the busy text, while title, colour and
  // data attributes pass through in `dialog`.
  return (
    <FormDialog
      {...dialog}
      width="small"
      busyText={dialog.submitText}
      start={{ reason: '' }}
      ready={({ reason }) => reason.trim() !== ''}
      onSubmit={({ reason }) => onSubmit(reason.trim())}
    >
      {form => (
        <>
          {warning && (
            <NoticeAlert severity="warning" colorMode="semantic" sx={{ mb: 2.5 }}>
              {warning}
            </NoticeAlert>
          )}
          <TextField
            label={label}
            fullWidth
            multiline
            minRows={3}
            value={form.values.reason}
            onChange={event => form.set({ reason: event.target.value })}
          />
        </>
      )}
    </FormDialog>
  );
}
