/*
 * Catches errors thrown while its children render, reports them and shows a view in their place.
 * The view depends on the error: a prompt to update for a client that is too old, a reload for
 * code that could not be fetched, and otherwise the trace with a retry. A retry or a changed
 * `resetKey` clears the state, after which the children are rendered again and may fail again.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import { Component, type ErrorInfo, type ReactNode, useState } from 'react';
import { reportUiError } from '../../api';
import { desktopBridge } from '../desktopBridge';
import { ErrorIcon, UpdateIcon } from '../icons';
import { EmptyState, panelRadius, uiColors } from '../layout';

interface PageErrorBoundaryProps {
  /** A new key clears the shown error. */
  resetKey?: string;
  /**
   * Without it the update button is shown disabled.
   */
  onRequestUpdate?(): void;
  children?: ReactNode;
}

/** Keeps an error in one screen from crashing the whole window. */
export class PageErrorBoundary extends Component<PageErrorBoundaryProps, { error?: unknown; failed: boolean }> {
  /**
   * `failed` is separate from `error` because any value can be thrown, `undefined` included.
   */
  override state: { error?: unknown; failed: boolean } = { failed: false };

  /**
   * Runs during rendering, so it only computes state; the reports wait for `componentDidCatch`.
   */
  static getDerivedStateFromError(error: unknown) {
    return { error, failed: true };
  }

  /**
   * Reports in two independent ways. An exception from the first is swallowed, so that the log is
   * still written.
   */
  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    try {
      reportUiError(error, { kind: 'react', componentStack });
    } catch {
      // the error view is still shown
    }
    // Calling the bridge inside `then` turns an exception thrown at once into a rejection, so the
    // `catch` below covers both kinds. Without a bridge or its `log`, nothing happens.
    const log = Promise.resolve().then(() => desktopBridge?.log?.(`[ErrorBoundary] ${traceOf(error)}\ncomponentStack:${componentStack}`));
    log.catch(() => {});
  }

  override componentDidUpdate(previous: PageErrorBoundaryProps) {
    // Comparing with the previous key limits this to one retry per change. Retrying on `failed`
    // alone would loop forever with a page that keeps failing.
    if (this.state.failed && previous.resetKey !== this.props.resetKey) this.retry();
  }

  /**
   * An arrow function, because it is passed as a click handler and would otherwise lose `this`.
   */
  retry = () => this.setState({ error: undefined, failed: false });

  override render() {
    const { children, onRequestUpdate } = this.props;
    const { error, failed } = this.state;
    if (!failed) return children;
    if (needsNewerClient(error)) {
      // Clears the error too, so the page is tried again instead of the prompt staying in place.
      const update = () => {
        this.retry();
        onRequestUpdate?.();
      };
      return <ClientUpdatePrompt onRequestUpdate={onRequestUpdate && update} />;
    }
    if (isMissingCode(error)) return <MissingCode />;
    return (
      <EmptyState
        role="alert"
        data-page-failure=""
        icon={<ErrorIcon />}
        title="这个页面出错了"
        description="错误已记录到日志。你可以点击“重试”重新加载该页面，或把下面的错误信息发给技术支持。"
        action={
          <Box sx={{ display: 'flex', flexWrap: 'wrap', justifyContent: 'center', gap: 1 }}>
            <Button variant="contained" onClick={this.retry}>
              重试
            </Button>

            <Button variant="outlined" color="inherit" onClick={reloadWithClassicTheme}>
              恢复经典主题并重新加载
            </Button>
          </Box>
        }
      >
        <Box
          component="pre"
          // The keyboard must be able to scroll a long trace.
          tabIndex={0}
          sx={{
            width: 'min(720px, 100%)',
            maxHeight: 260,
            m: 0,
            mt: 2,
            p: 1.5,
            overflow: 'auto',
            textAlign: 'left',
            fontFamily: 'monospace',
            fontSize: 12,
            lineHeight: 1.6,
            whiteSpace: 'pre-wrap',
            overflowWrap: 'anywhere',
            userSelect: 'text',
            border: `1px solid ${uiColors.border}`,
            borderRadius: panelRadius,
            backgroundColor: uiColors.surface,
          }}
        >
          {traceOf(error)}
        </Box>
      </EmptyState>
    );
  }
}

function ClientUpdatePrompt({ onRequestUpdate }: { onRequestUpdate?(): void }) {
  return (
    <EmptyState
      role="alert"
      data-page-failure=""
      icon={<UpdateIcon />}
      title="当前版本不支持最新功能，请更新栖梧AI"
      description="更新到最新版本后，即可继续使用该功能。"
      action={
        <Button size="large" variant="contained" disabled={!onRequestUpdate} onClick={onRequestUpdate}>
          去更新
        </Button>
      }
    />
  );
}

/** The browser never retries a module that it failed to fetch, so the page must be reloaded. */
function MissingCode() {
  // Becomes true when the request gets no response; the button stays usable for another attempt.
  // An error status still counts as reachable, since `fetch` rejects only if no response arrives.
  const [unreachable, setUnreachable] = useState(false);
  // Check the server first: reloading without it would leave the window empty.
  const reload = () =>
    fetch(location.href, { cache: 'no-store' }).then(
      () => location.reload(),
      () => setUnreachable(true),
    );
  return (
    <EmptyState
      role="alert"
      data-page-failure=""
      icon={<ErrorIcon />}
      title="这个页面没有加载出来"
      description={unreachable ? '还是连接不上服务器，请检查网络后再试。' : '与服务器的连接中断过。连接恢复后，重新加载就能继续。'}
      action={
        <Button variant="contained" onClick={reload}>
          重新加载
        </Button>
      }
    />
  );
}

/**
 * The browser and the bundler give no error code for this, so the beginning of the message
 * decides.
 */
const isMissingCode = (error: unknown): boolean =>
  error instanceof Error && /^(Failed to fetch dynamically imported module|Unable to preload CSS)/.test(error.message);

/**
 * An empty stack falls back to the message; a thrown string such as `x` is shown as `x`.
 */
const traceOf = (error: unknown): string => (error instanceof Error ? error.stack || error.message : String(error));

/** The server responds with "upgrade required", or a bridge method is missing because the main process is older than the page. */
function needsNewerClient(error: unknown): boolean {
  // The fallback object is needed because `null` and `undefined` can be thrown but not
  // destructured.
  const { status, message } = (error ?? {}) as { status?: unknown; message?: unknown };
  // `qiwu.files.open is not a function` matches; `qiwu is not a function` doesn't, as at least one
  // member name must follow. The status must be the number 426, not a string.
  return status === 426 || (typeof message === 'string' && /\bqiwu(\.\w+)+ is not a function/.test(message));
}

function reloadWithClassicTheme(): void {
  try {
    localStorage.setItem('qiwu-desktop-theme-mode-v1', 'classic');
  } catch {
    // the reload may still help
  }
  location.reload();
}
