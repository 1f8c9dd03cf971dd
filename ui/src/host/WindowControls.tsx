/*
 * Draws the buttons that minimise, maximise and close the desktop window, as wide caption buttons
 * in a title bar or as small round ones elsewhere. A click only sends a request over the bridge
 * and changes no state here. The middle button follows the maximized state, which comes from one
 * query after mounting and from the changes pushed by the window.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { Box, ButtonBase, hasTitleBar, isDesktop, uiColors } from '../kit';
import { onWindowMaxState, qiwu } from './desktop';

type Action = 'minimize' | 'maximize' | 'restore' | 'close';

/**
 * The paths are stroked, not filled, in the 11 by 11 box of WindowControlGlyph, so a new one has
 * to fit inside it.
 */
const glyphs: Record<Action, string> = {
  minimize: 'M2 5.75H9',
  maximize: 'M2.25 2.25h6.5v6.5h-6.5z',
  restore: 'M3.5 3.5h5v5M7.5 7.5h-5v-5',
  close: 'M2.35 2.35l6.3 6.3M8.65 2.35l-6.3 6.3',
};

function WindowControlGlyph({ action }: { action: Action }) {
  return (
    <svg aria-hidden width="11" height="11" viewBox="0 0 11 11" fill="none" stroke="currentColor" strokeWidth="1.15" strokeLinecap="square">
      <path d={glyphs[action]} />
    </svg>
  );
}

const ignore = () => {}; // the window's reported state is authoritative
/**
 * Without a bridge the optional chain skips the whole expression, including the catch.
 */
const run = {
  minimize: () => void qiwu?.windowMinimize().catch(ignore),
  maximize: () => void qiwu?.windowMaximizeToggle().catch(ignore),
  close: () => void qiwu?.windowClose().catch(ignore),
};

/** The window's buttons. On Windows they go in the title bar, elsewhere in the rail or another row at the top. */
export function WindowControls({ placement = 'sidebar' }: { placement?: 'sidebar' | 'titlebar' }) {
  // Comparing the two booleans lets exactly one placement draw: 'titlebar' if there is a title
  // bar, 'sidebar' if not. Both can therefore be mounted at once.
  const shown = isDesktop && (placement === 'titlebar') === hasTitleBar;
  const [maximized, setMaximized] = useState(false);
  useEffect(() => {
    if (!shown) return;
    let gone = false;
    let pushed = false;
    // Subscribed before the query is sent, so that no change is lost between the two.
    const stop = onWindowMaxState(state => {
      pushed = true;
      setMaximized(state);
    });
    // A pushed state is newer than this answer. If true is pushed while the query is under way and
    // the answer is false, the state stays true.
    qiwu?.windowIsMaximized().then(state => !gone && !pushed && setMaximized(state === true), ignore);
    return () => {
      gone = true;
      stop();
    };
  }, [shown]);
  // Comes after the hooks, which have to run on every render.
  if (!shown) return null;
  const middle = maximized ? '还原' : '最大化';
  return placement === 'titlebar' ? (
    <Box sx={{ display: 'flex', height: 32, WebkitAppRegion: 'no-drag' }}>
      <CaptionButton label="最小化" onClick={run.minimize} glyph={<WindowControlGlyph action="minimize" />} />
      <CaptionButton label={middle} onClick={run.maximize} glyph={<WindowControlGlyph action={maximized ? 'restore' : 'maximize'} />} />
      <CaptionButton label="关闭" onClick={run.close} glyph={<WindowControlGlyph action="close" />} closes />
    </Box>
  ) : (
    // Above the backdrop of an open dialog.
    <Box sx={{ position: 'relative', zIndex: theme => theme.zIndex.modal + 1, display: 'flex', gap: '6px', WebkitAppRegion: 'no-drag' }}>
      <RoundButton label="关闭" color="#FF5F57" glyph="✕" onClick={run.close} />
      <RoundButton label="最小化" color="#FEBC2E" glyph="－" onClick={run.minimize} />
      <RoundButton label={middle} color="#28C840" glyph={maximized ? '❐' : '＋'} onClick={run.maximize} />
    </Box>
  );
}

/**
 * The glyph needs no hover style of its own: it is stroked in currentColor and so turns white with
 * the close button.
 */
function CaptionButton({ label, glyph, closes, onClick }: { label: string; glyph: ReactNode; closes?: boolean; onClick(): void }) {
  const hover = closes ? { backgroundColor: '#E81123', color: '#fff' } : { backgroundColor: 'rgba(0, 0, 0, 0.06)', color: uiColors.text };
  return (
    <ButtonBase
      aria-label={label}
      title={label}
      onClick={onClick}
      sx={{
        width: 46,
        height: 32,
        color: uiColors.muted,
        transition: 'background-color 120ms, color 120ms',
        '&:hover': hover,
        '&:focus-visible': { outline: 'none', boxShadow: 'inset 0 0 0 2px #1E62E7' },
      }}
    >
      {glyph}
    </ButtonBase>
  );
}

/**
 * The glyph is always rendered but transparent, so hovering changes only its colour and not the
 * layout.
 */
function RoundButton({ label, color, glyph, onClick }: { label: string; color: string; glyph: string; onClick(): void }) {
  return (
    <ButtonBase
      aria-label={label}
      onClick={onClick}
      sx={{
        width: 12,
        height: 12,
        borderRadius: '50%',
        backgroundColor: color,
        fontSize: 8,
        lineHeight: 1,
        color: 'transparent',
        '&:hover': { color: 'rgba(0, 0, 0, 0.55)' },
      }}
    >
      {glyph}
    </ButtonBase>
  );
}
