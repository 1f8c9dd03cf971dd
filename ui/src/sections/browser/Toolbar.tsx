/*
 * Renders the controls above the page: history, reload, address, zoom and bookmarks, plus a finish
 * button during a recording. Page actions go to the desktop side through `command`, most of them
 * with the tab's id, while bookmarks and the recording are left to the parent's callbacks. What
 * the buttons show follows from the props. The address field alone uses state, for the text being
 * typed and for the address that has been sent but not yet taken over by the page.
 */
import { type ReactNode, useEffect, useRef, useState } from 'react';
import type { BrowserTab } from '../../../../common/bridge';
import { zoomStepsAround } from '../../../../common/browser/zoomSteps';
import {
  BackIcon,
  BookmarkedIcon,
  BookmarkIcon,
  BookmarksIcon,
  Box,
  Button,
  CloseIcon,
  ForwardIcon,
  IconButton,
  InputAdornment,
  RefreshIcon,
  StopIcon,
  TextField,
  uiColors,
  ZoomInIcon,
  ZoomOutIcon,
} from '../../kit';
import { type BrowserControls, command } from './controls';

interface ToolbarProps {
  /**
   * Undefined while no tab is open. The history, reload and bookmark buttons are then disabled,
   * and a submitted address opens a new tab where it would otherwise navigate.
   */
  tab?: BrowserTab;
  /** The user has just opened this tab, so the address field gets the focus. */
  isNewTab: boolean;
  /**
   * A factor, not a percentage: 1.25 is shown as 125%. The label is rounded because a product such
   * as 1.1 * 100 is not exact in floating point.
   */
  zoomFactor: number;
  browser: BrowserControls;
  bookmarked: boolean;
  onBookmark(): void;
  bookmarksShown: boolean;
  onShowBookmarks(): void;
  /**
   * Its presence decides whether the finish button appears, so a recording with a count of 0 shows
   * it as well.
   */
  recording?: { count: number };
  onFinishRecording(): void;
}

export function Toolbar(props: ToolbarProps) {
  const { tab, zoomFactor, browser, bookmarked, bookmarksShown, recording } = props;
  // Each tab has its own address field. Text typed before the first tab exists is kept for that tab.
  const firstTabId = useRef<number>(undefined);
  // Filled when the first tab appears and then left alone. Before that both sides of the key
  // comparison are undefined and the key is 'first'. If tab 3 opens, the ref becomes 3 and the key
  // is still 'first', so the field and its text survive. Tab 4 gets the key 4 and thus a new
  // field.
  firstTabId.current ??= tab?.id;
  // At the end of the zoom range there is no next step, and the undefined value is ignored here.
  const zoomTo = (value: number | undefined) => value && void command(browser.setZoomFactor(value));
  const { smaller, larger } = zoomStepsAround(zoomFactor);
  return (
    <Box
      role="toolbar"
      aria-label="浏览器"
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 0.5,
        height: 44,
        px: 1,
        borderBottom: `1px solid ${uiColors.border}`,
        backgroundColor: uiColors.surface,
      }}
    >
      <Tool label="后退" icon={<BackIcon />} disabled={!tab?.canGoBack} onClick={() => tab && command(browser.goBack(tab.id))} />
      <Tool label="前进" icon={<ForwardIcon />} disabled={!tab?.canGoForward} onClick={() => tab && command(browser.goForward(tab.id))} />
      {tab?.loading ? (
        <Tool label="停止加载" icon={<CloseIcon />} onClick={() => command(browser.stop(tab.id))} />
      ) : (
        <Tool label="重新加载" icon={<RefreshIcon />} disabled={!tab?.url} onClick={() => tab && command(browser.reload(tab.id))} />
      )}
      <AddressField
        key={tab?.id === firstTabId.current ? 'first' : tab?.id}
        tab={tab}
        autoFocus={props.isNewTab}
        onOpen={address => command(tab ? browser.navigate(tab.id, address) : browser.newTab(address))}
        star={
          <Tool
            label={bookmarked ? '取消收藏' : '收藏这个网页'}
            pressed={bookmarked}
            icon={bookmarked ? <BookmarkedIcon /> : <BookmarkIcon />}
            disabled={!tab?.url}
            onClick={props.onBookmark}
          />
        }
      />
      <Tool label="缩小" icon={<ZoomOutIcon />} disabled={!smaller} onClick={() => zoomTo(smaller)} />
      <Button
        color="inherit"
        aria-label="恢复 100%"
        title="恢复 100%"
        onClick={() => zoomTo(1)}
        sx={{ minWidth: 52, px: 0.5, fontWeight: 400 }}
      >
        {Math.round(zoomFactor * 100)}%
      </Button>
      <Tool label="放大" icon={<ZoomInIcon />} disabled={!larger} onClick={() => zoomTo(larger)} />
      <Tool label="书签" pressed={bookmarksShown} icon={<BookmarksIcon />} onClick={props.onShowBookmarks} />
      {recording && (
        <Button variant="outlined" color="error" startIcon={<StopIcon />} onClick={props.onFinishRecording} sx={{ ml: 0.5 }}>
          {`结束录制（${recording.count} 步）`}
        </Button>
      )}
    </Box>
  );
}

interface ToolProps {
  label: string;
  icon: ReactNode;
  disabled?: boolean;
  /**
   * Left out for plain buttons, which then carry no `aria-pressed`. Passing true or false makes
   * the button a toggle for screen readers.
   */
  pressed?: boolean;
  onClick(): void;
}

/** Uses a native tooltip, because an HTML tooltip would freeze the page below. */
function Tool({ label, icon, disabled, pressed, onClick }: ToolProps) {
  return (
    <IconButton
      size="small"
      aria-label={label}
      title={label}
      aria-pressed={pressed}
      disabled={disabled}
      onClick={onClick}
      sx={{ color: pressed ? 'primary.main' : undefined, '& .MuiSvgIcon-root': { fontSize: 20 } }}
    >
      {icon}
    </IconButton>
  );
}

interface AddressFieldProps {
  tab?: BrowserTab;
  autoFocus: boolean;
  star: ReactNode;
  /** Resolves to undefined when the address was refused. */
  onOpen(address: string): Promise<{ ok?: boolean; hasStayed?: boolean } | undefined>;
}

/** Follows the page, except while the user is typing. */
function AddressField({ tab, autoFocus, star, onOpen }: AddressFieldProps) {
  // Undefined means that nothing is being typed. An empty string is a field the user has cleared,
  // and because of `??` it still wins over the page's address.
  const [typed, setTyped] = useState<string>();
  /** The submitted address, shown until the page has one of its own or stops loading. */
  const [sent, setSent] = useState<string>();
  const input = useRef<HTMLInputElement>(null);
  const { url: pageUrl = '', loading = false } = tab ?? {};
  // Typed text comes first, then the submitted address, then the page's own.
  const url = sent ?? pageUrl;
  useEffect(() => setSent(undefined), [pageUrl]);
  // A page that loads the same address again does not change `pageUrl`, so the end of loading has
  // to clear the submitted address too.
  useEffect(() => {
    if (!loading) setSent(undefined);
  }, [loading]);
  useEffect(() => {
    if (autoFocus) input.current?.focus();
  }, [autoFocus]);
  return (
    <Box
      component="form"
      onSubmit={async event => {
        // Keeps the browser from submitting the form itself, which would reload the app's own
        // page.
        event.preventDefault();
        // With nothing typed, Enter submits the address on display. A blank field does nothing.
        const address = (typed ?? url).trim();
        if (!address) return;
        // Set before the blur, whose handler drops the typed text. Otherwise the field would fall
        // back to the old page's address while the new one is being opened.
        setSent(address);
        input.current?.blur();
        const answer = await onOpen(address);
        // After a refusal, or when the page has stayed where it was, neither the address nor the
        // loading state need change. The effects above might then not run, so the submitted
        // address is cleared here.
        if (!answer || answer.hasStayed) setSent(undefined);
      }}
      sx={{ flex: 1, minWidth: 80 }}
    >
      <TextField
        fullWidth
        inputRef={input}
        placeholder="搜索或输入网址"
        value={typed ?? url}
        onFocus={event => event.target.select()}
        onChange={event => setTyped(event.target.value)}
        onBlur={() => setTyped(undefined)}
        onKeyDown={event => {
          // Drops the typed text but keeps the focus, so the field shows the submitted or current
          // address again.
          if (event.key === 'Escape') setTyped(undefined);
        }}
        slotProps={{
          htmlInput: { 'aria-label': '网址', autoCapitalize: 'off', spellCheck: false },
          input: { endAdornment: <InputAdornment position="end">{star}</InputAdornment>, sx: { height: 32, pr: 0.5 } },
        }}
      />
    </Box>
  );
}
