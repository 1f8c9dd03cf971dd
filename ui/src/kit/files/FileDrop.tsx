/*
 * Renders a large button that takes files by click, paste or drag and hands them to the caller's
 * `intake`, which also supplies the busy state and the error text. Drags go through `useFileDrag`,
 * which listens with native DOM events on the box or the window and returns whether to highlight
 * the area. While the area is closed, drag and paste events are still handled, but no files are
 * added.
 */
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import { type ReactNode, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { UploadIcon } from '../icons';
import { isOnScreen } from '../input/onScreen';
import { useWindowPaste } from '../input/windowHooks';
import { brandColor, cleanTokens, radii, Spinner, toolbarButtonStyle, uiColors } from '../layout';
import { filesFromTransfer } from './chooseFiles';
import type { FileIntake } from './useFileIntake';

/**
 * Checks the types because browsers don't reveal the files themselves until the drop. Dragged text
 * or links are left to the browser.
 */
const carriesFiles = (event: DragEvent) => !!event.dataTransfer?.types.includes('Files');

/** Where files are dropped, pasted or chosen: on this box, or with `page` anywhere in the window while it is on screen. */
export function FileDrop<Stored>({
  intake,
  title,
  hint,
  over = 'box',
  paste = over,
  disabled = false,
  busyText = '正在上传…',
  chooseText,
  children,
  ...markers
}: {
  intake: Pick<FileIntake<Stored>, 'busy' | 'error' | 'add' | 'choose'>;
  title: string;
  hint?: string;
  over?: 'box' | 'page';
  /**
   * Follows `over` unless given, so an area can take drops from the whole page but pastes only
   * within the box.
   */
  paste?: 'box' | 'page';
  disabled?: boolean;
  /** Shown while no files can be added. */
  busyText?: string;
  /** Text that looks like a button; the whole area is the actual button. */
  chooseText?: string;
  children?: ReactNode;
}) {
  const box = useRef<HTMLDivElement>(null);
  const closed = disabled || intake.busy;
  const dragged = useFileDrag(box, over, !closed, files => void intake.add(files));
  // Page-wide and box pastes exclude each other: this handler acts only for `page`, the `onPaste`
  // below only for `box`, so one paste isn't added twice.
  useWindowPaste(box, files => paste === 'page' && !closed && void intake.add(files));

  return (
    <Box
      ref={box}
      aria-busy={intake.busy}
      {...markers}
      onPaste={event => {
        // A paste without files returns before `preventDefault`, so that text can still be pasted
        // into a field among the children.
        const files = filesFromTransfer(event.clipboardData);
        if (paste !== 'box' || !files.length) return;
        event.preventDefault();
        if (!closed) void intake.add(files);
      }}
    >
      <ButtonBase
        aria-disabled={closed}
        onClick={() => !closed && void intake.choose()}
        sx={{
          width: '100%',
          minHeight: 132,
          flexDirection: 'column',
          gap: 0.5,
          p: 2.5,
          textAlign: 'center',
          borderRadius: `${radii.panel}px`,
          border: `1px dashed ${dragged ? brandColor.main : cleanTokens.color.borderStrong}`,
          backgroundColor: dragged ? cleanTokens.color.brandSoft : cleanTokens.color.surfaceSubtle,
          cursor: closed ? 'progress' : 'pointer',
          '&:hover': { borderColor: closed ? undefined : brandColor.main },
        }}
      >
        {closed ? <Spinner placement="region" /> : <UploadIcon sx={{ color: dragged ? brandColor.main : uiColors.subtle }} />}
        <Typography component="span" sx={{ fontWeight: 600, overflowWrap: 'anywhere' }}>
          {closed ? busyText : dragged ? '松手即可添加' : title}
        </Typography>
        {hint && (
          <Typography component="span" variant="caption" color="textSecondary" sx={{ whiteSpace: 'pre-line' }}>
            {hint}
          </Typography>
        )}
        {chooseText && (
          <Box
            component="span"
            sx={{
              ...toolbarButtonStyle,
              display: 'grid',
              placeItems: 'center',
              mt: 1,
              border: `1px solid ${cleanTokens.color.borderStrong}`,
            }}
          >
            {chooseText}
          </Box>
        )}
      </ButtonBase>
      {intake.error && (
        <Typography role="alert" color="error" sx={{ mt: 1, overflowWrap: 'anywhere' }}>
          {intake.error}
        </Typography>
      )}
      {children}
    </Box>
  );
}

/** True while files are dragged over the box or the page; entering a child and leaving it again changes nothing. */
export function useFileDrag(
  box: React.RefObject<HTMLElement | null>,
  over: 'box' | 'page',
  open: boolean,
  onFiles: (files: File[]) => void,
): boolean {
  const [dragged, setDragged] = useState(false);
  // Number of elements entered but not yet left. The browser reports entering a child before
  // leaving its parent: box entered 1, child entered 2, box left 1, so the highlight stays;
  // leaving the child gives 0 and ends it.
  const depth = useRef(0);

  const onDrag = useEffectEvent((event: DragEvent) => {
    if (!carriesFiles(event)) return;
    if (event.type === 'dragenter') depth.current++;
    // A leave may come without a counted enter; a negative depth would keep the next enter from
    // reaching 1.
    if (event.type === 'dragleave') depth.current = Math.max(0, depth.current - 1);
    // No leave follows a drop, so the count has to be reset here.
    if (event.type === 'drop') depth.current = 0;
    // Handled before the checks below, so that a highlight also ends if the area has meanwhile
    // been covered.
    if (event.type === 'dragleave') return depth.current || setDragged(false);
    // Ignore the drag in a hidden tab, behind a dialog, or if another drop area has handled it.
    const own = isOnScreen(box.current) && !event.defaultPrevented;
    // On a drop the depth is already 0, which clears the highlight.
    setDragged(own && open && depth.current > 0);
    if (!own) return;
    // Even when no files are accepted: a dropped file would otherwise replace the page.
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = open ? 'copy' : 'none';
    if (open && event.type === 'drop') onFiles(filesFromTransfer(event.dataTransfer));
  });

  // The listeners are attached once per target. `onDrag` is an effect event, so it sees the
  // current `open` and `onFiles` without being attached again.
  useLayoutEffect(() => {
    const target = over === 'page' ? window : box.current;
    const listener = (event: Event) => onDrag(event as DragEvent);
    const events = ['dragenter', 'dragover', 'dragleave', 'drop'];
    for (const name of events) target?.addEventListener(name, listener);
    return () => {
      for (const name of events) target?.removeEventListener(name, listener);
    };
  }, [over, box]);

  return dragged;
}
