/*
 * Draws the message box with its send and stop buttons, and keeps typed text locally while the
 * host catches up. Each keystroke updates the local text at once and reaches the host's `onChange`
 * in a transition, so the `value` coming back may lag behind. `useTypedText` tells such late
 * echoes from texts that the host really set. Sending uses the local text, which is the newest.
 */
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type ReactNode,
  type Ref,
  startTransition,
  useLayoutEffect,
  useRef,
  useState,
} from 'react';
import { Box, brandColor, cleanTokens, designTokens, fontSizes, IconButton, Spinner, Tooltip, uiColors } from '../../kit';
import { QueueIcon, SendIcon, StopReplyIcon } from './icons';

interface ConversationComposerProps {
  /** Identifies the draft; another key resets the box to `value`. */
  valueKey?: string;
  /** Incremented by the host when it replaces the text. */
  valueRevision?: number;
  /**
   * The host's text. It may trail what is shown while transitions are pending.
   */
  value: string;
  /**
   * Called synchronously on each change, before the low-priority `onChange`, for hosts that need
   * the newest text at once.
   */
  onValueChangeImmediate?(text: string): void;
  /** Called at low priority. */
  onChange(text: string, caret: number): void;
  /** Sends, or queues while a reply runs. The host handles Enter in `onKeyDown`. */
  onSend(text: string): void;
  /**
   * Without it the stop button is still shown during a reply, but disabled.
   */
  onStop?(): void;
  placeholder: string;
  disabled?: boolean;
  sendDisabled?: boolean;
  running?: boolean;
  stopping?: boolean;
  hero?: boolean;
  dragging?: boolean;
  minRows?: number;
  maxRows?: number;
  inputRef?: Ref<HTMLTextAreaElement>;
  onPaste?(event: ClipboardEvent<HTMLTextAreaElement>): void;
  onKeyDown?(event: KeyboardEvent<HTMLTextAreaElement>): void;
  leadingActions?: ReactNode;
}

/** The box in which a message is written. */
export function ConversationComposer(props: ConversationComposerProps) {
  const { placeholder, disabled = false, sendDisabled = false, running = false, stopping = false, hero = false, dragging = false } = props;
  // The row counts become the smallest and largest height of the text box in line heights;
  // explicit values win over those for `hero`.
  const { minRows = hero ? 2 : 3, maxRows = hero ? 6 : 10, onSend, onStop } = props;
  const { text, type } = useTypedText(props);
  // `stopping` counts too, so that the stop button stays visible with its spinner even if
  // `running` is already false.
  const replying = running || stopping;
  return (
    <Box data-conversation-composer="" data-composer="" sx={{ ...boxLook, ...(hero && { boxShadow: cleanTokens.shadow.floating }) }}>
      <textarea
        ref={props.inputRef}
        value={text}
        placeholder={placeholder}
        aria-label={placeholder}
        disabled={disabled}
        style={{ minHeight: `${minRows}lh`, maxHeight: `${maxRows}lh`, fontSize: hero ? 15 : fontSizes.body }}
        onChange={({ target }) => type(target.value, target.selectionStart ?? target.value.length)}
        onPaste={props.onPaste}
        onKeyDown={props.onKeyDown}
      />
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5 }}>
        {props.leadingActions}
        <Box sx={{ flex: 1 }} />
        <RoundButton
          label={replying ? '加入待发送' : '发送'}
          color={brandColor.main}
          disabled={disabled || sendDisabled}
          onClick={() => onSend(text)}
        >
          {replying ? <QueueIcon fontSize="small" /> : <SendIcon fontSize="small" />}
        </RoundButton>
        {replying && (
          <RoundButton label="停止回复" color={uiColors.textStrong} disabled={stopping || !onStop} onClick={() => onStop?.()}>
            {stopping ? <Spinner placement="inline" aria-hidden /> : <StopReplyIcon fontSize="small" />}
          </RoundButton>
        )}
      </Box>
      {dragging && <Box sx={dropLook}>松开以上传图片或文件</Box>}
    </Box>
  );
}

/** A local copy of the text, so that typing never waits for the host and a late update never undoes a keystroke. */
function useTypedText({ valueKey = 'default', valueRevision = 0, value, onValueChangeImmediate, onChange }: ConversationComposerProps) {
  const [text, setText] = useState(value);
  // Texts typed since the last accepted `value`, oldest first. A ref suffices, because changing it
  // needn't draw anything.
  const notEchoed = useRef<string[]>([]);
  // Changes with the key or the revision. The revision is needed when the host sets a text equal
  // to its last `value`: the effect would otherwise see no change and leave the typed text in
  // place.
  const draft = `${valueKey}:${valueRevision}`;
  const shownDraft = useRef(draft);

  // A layout effect runs before the browser paints, so a replaced draft doesn't flash the old
  // text.
  useLayoutEffect(() => {
    // After typing "a" and "ab", a `value` of "a" is an older echo and is ignored, or it would
    // delete the "b". The value "ab" is the newest entry, so it is accepted and empties the list.
    // A text that was never typed is accepted as well, and so is anything under another draft.
    const isOlderEcho = shownDraft.current === draft && notEchoed.current.includes(value) && notEchoed.current.at(-1) !== value;
    if (isOlderEcho) return;
    shownDraft.current = draft;
    notEchoed.current = [];
    setText(value);
  }, [draft, value]);

  function type(typed: string, caret: number) {
    // Recorded before the host hears of it, so that its echo is recognized however soon it
    // arrives.
    notEchoed.current.push(typed);
    onValueChangeImmediate?.(typed);
    setText(typed);
    // A transition lets React put further keystrokes ahead of the host's rendering. The local
    // `setText` stays outside, since a controlled input has to be updated urgently.
    startTransition(() => onChange(typed, caret));
  }
  return { text, type };
}

function RoundButton({
  label,
  color,
  ...button
}: {
  label: string;
  color: string;
  disabled: boolean;
  onClick(): void;
  children: ReactNode;
}) {
  // A disabled button fires no pointer events, so the span receives them for the tooltip.
  // `describeChild` makes the tooltip a description and leaves the button's name to `aria-label`.
  return (
    <Tooltip title={label} describeChild>
      <span>
        <IconButton
          aria-label={label}
          {...button}
          sx={{
            width: 32,
            height: 32,
            ml: 0.5,
            borderRadius: '50%',
            color: uiColors.surface,
            '&, &:hover': { backgroundColor: color },
            '&.Mui-disabled': { color: designTokens.gray[400], backgroundColor: designTokens.gray[100] },
          }}
        />
      </span>
    </Tooltip>
  );
}

/**
 * `fieldSizing` lets the text area grow with its content between the row limits set on the
 * element. The relative position anchors the drop overlay.
 */
const boxLook = {
  position: 'relative',
  px: 1,
  pt: 1.25,
  pb: 1,
  border: `1px solid ${cleanTokens.color.borderStrong}`,
  borderRadius: '12px',
  backgroundColor: uiColors.surface,
  '&:focus-within': { borderColor: brandColor.main },
  '& textarea': {
    display: 'block',
    width: '100%',
    px: 0.75,
    py: 0,
    border: 0,
    outline: 0,
    resize: 'none',
    fieldSizing: 'content',
    fontFamily: 'inherit',
    lineHeight: 1.6,
    color: uiColors.text,
    background: 'none',
    '&::placeholder': { color: uiColors.subtle },
  },
} as const;

/**
 * The inset of -1 covers the box's border of 1px. Without `pointerEvents: 'none'` the overlay
 * would catch the drag events meant for the box under it.
 */
const dropLook = {
  position: 'absolute',
  inset: -1,
  display: 'grid',
  placeItems: 'center',
  border: `1px dashed ${brandColor.main}`,
  borderRadius: 'inherit',
  color: brandColor.hover,
  backgroundColor: cleanTokens.color.brandSoft,
  pointerEvents: 'none',
} as const;
