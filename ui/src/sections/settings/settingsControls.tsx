/*
 * Supplies the common looks and small controls from which the settings pages are put together.
 * Callers spread the style objects into `sx`, and larger controls are built from smaller ones, as
 * when a switch row joins a `Titled` text with a `NamedSwitch`. Nothing here keeps state of its
 * own: values come in as props and changes go out through callbacks.
 */
import type { HTMLAttributes, MouseEvent, ReactNode } from 'react';
import {
  Box,
  Button,
  brandColor,
  cardTokens,
  fontSizes,
  IconButton,
  ListPanel,
  NoticeAlert,
  oneLine,
  panelRadius,
  Switch,
  Tab,
  Tabs,
  Tooltip,
  uiColors,
} from '../../kit';
import { DragIcon } from './icons';

/**
 * `as const` keeps values such as 'flex' as literal types in these objects, so that they still fit
 * the typed style props after being spread.
 */
export const captionLook = { fontSize: fontSizes.caption, color: 'text.secondary' } as const;
export const rowLook = { display: 'flex', alignItems: 'center', gap: 1.5, px: 2, py: 1.25 } as const;
export const borderedLook = { border: cardTokens.border, borderRadius: panelRadius, backgroundColor: uiColors.surface } as const;

/** The line that marks where a dragged row will be dropped. */
export const dropMarkLook = (place?: string) => place && { boxShadow: `inset 0 ${place === 'after' ? -2 : 2}px 0 ${brandColor.main}` };

/** Rows in one frame, with a line between them. */
export function Rows({ children }: { children: ReactNode }) {
  // The selector matches each child that follows another one, so the first row gets no line above
  // it and a single row gets none at all.
  return <ListPanel sx={{ '& > * + *': { borderTop: cardTokens.border } }}>{children}</ListPanel>;
}

/** A title with chips above a caption. It fills the remaining width of its row. */
export function Titled({ title, chips, children }: { title: string; chips?: ReactNode; children?: ReactNode }) {
  // A flex item does not shrink below its content by default. `minWidth: 0` lifts that limit, so a
  // long title can't push the controls out of the row. `overflowWrap` breaks long text without
  // spaces, such as a web address.
  return (
    <Box sx={{ flex: 1, minWidth: 0 }}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <Box sx={{ ...oneLine, fontWeight: 600 }}>{title}</Box>
        {chips}
      </Box>
      <Box sx={{ ...captionLook, overflowWrap: 'anywhere' }}>{children}</Box>
    </Box>
  );
}

/**
 * The label is not visible; it is the accessible name, so a visible text has to stand beside the
 * switch. The role makes the input, which is a checkbox underneath, be announced as a switch.
 */
export function NamedSwitch({ label, checked, disabled, onChange }: Omit<SettingSwitchRowProps, 'desc'>) {
  return (
    <Switch
      checked={checked}
      disabled={disabled}
      onChange={(_, on) => onChange(on)}
      slotProps={{ input: { role: 'switch', 'aria-label': label } }}
    />
  );
}

interface SettingSwitchRowProps {
  label: string;
  desc: string;
  checked: boolean;
  disabled?: boolean;
  /**
   * Receives the new state, not the event.
   */
  onChange(checked: boolean): void;
}

/**
 * `label` stays in `control`, so the visible title and the accessible name of the switch come from
 * one value and can't drift apart.
 */
export function SettingSwitchRow({ desc, ...control }: SettingSwitchRowProps) {
  return (
    <Box sx={{ ...rowLook, ...borderedLook }}>
      <Titled title={control.label}>{desc}</Titled>
      <NamedSwitch {...control} />
    </Box>
  );
}

/**
 * The content is an icon without text, so `label` serves as both the accessible name and the hint
 * on hovering.
 */
export function IconAction({
  label,
  disabled,
  onClick,
  children,
}: {
  label: string;
  disabled?: boolean;
  onClick(event: MouseEvent): void;
  children: ReactNode;
}) {
  return (
    <IconButton size="small" aria-label={label} title={label} disabled={disabled} onClick={onClick} sx={{ '& svg': { fontSize: 18 } }}>
      {children}
    </IconButton>
  );
}

/** Disabled when `handle` is absent. */
export function DragHandle({ name, handle }: { name: string; handle?: HTMLAttributes<HTMLElement> }) {
  // `handle` is spread after `role` and `aria-disabled`, which it may therefore override, but
  // before `aria-label`, which stays as given here. Without a handle there are no drag listeners
  // and no grab cursor.
  return (
    <Tooltip title="拖动排序" describeChild disableInteractive>
      <Box
        role="button"
        aria-disabled={!handle}
        {...handle}
        aria-label={`拖动${name}排序`}
        sx={{ display: 'flex', color: uiColors.subtle, cursor: handle && 'grab' }}
      >
        <DragIcon fontSize="small" />
      </Box>
    </Tooltip>
  );
}

interface TabbedProps<Value extends string> {
  /** Prefix of the element ids of tabs and panels. */
  name: string;
  label: string;
  /**
   * Pairs of a tab's value and its visible text.
   */
  tabs: readonly (readonly [Value, string])[];
  value: Value;
  /**
   * `NoInfer` leaves `Value` to be inferred from the other props, so a handler for the wrong
   * values is a type error and does not widen the type.
   */
  onChange(value: NoInfer<Value>): void;
  /**
   * The content of the selected tab; the caller has to choose it to match `value`.
   */
  children: ReactNode;
}

/**
 * One panel is rendered, and its id follows `value`. With the name 'x' and the value 'a', the tab
 * `x-tab-a` and the panel `x-panel-a` point to each other, so `name` must be unique on the page.
 */
export function Tabbed<Value extends string>({ name, label, tabs, value, onChange, children }: TabbedProps<Value>) {
  return (
    <>
      <Tabs
        variant="scrollable"
        aria-label={label}
        value={value}
        onChange={(_, next) => onChange(next)}
        sx={{ borderBottom: cardTokens.border }}
      >
        {tabs.map(([id, text]) => (
          <Tab key={id} value={id} label={text} id={`${name}-tab-${id}`} aria-controls={`${name}-panel-${id}`} />
        ))}
      </Tabs>
      <Box
        role="tabpanel"
        id={`${name}-panel-${value}`}
        aria-labelledby={`${name}-tab-${value}`}
        sx={{ display: 'grid', gridTemplateColumns: '100%', gap: 1.5, pt: 1.5 }}
      >
        {children}
      </Box>
    </>
  );
}

interface RetryNoticeProps {
  severity?: 'error' | 'warning';
  action?: string;
  disabled?: boolean;
  onRetry(): void;
  children: ReactNode;
}

export function RetryNotice({ severity = 'error', action = '重新加载', disabled, onRetry, children }: RetryNoticeProps) {
  // `onRetry` is called without the click event, so a function with an optional parameter can be
  // passed without receiving the event as its argument.
  const button = (
    <Button size="small" color="inherit" disabled={disabled} onClick={() => onRetry()} sx={{ whiteSpace: 'nowrap' }}>
      {action}
    </Button>
  );
  return (
    <NoticeAlert severity={severity} action={button}>
      {children}
    </NoticeAlert>
  );
}
