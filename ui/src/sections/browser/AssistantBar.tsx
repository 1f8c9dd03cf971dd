/*
 * Draws the row with the teaching, automation and chat buttons around a status line. It keeps no
 * state: the props decide what is shown, and each click goes back through a callback. The status
 * part receives all props and shows either the result of a finished run or the line of a live one.
 */
import {
  Button,
  CloseIcon,
  ErrorIcon,
  IconButton,
  oneLine,
  panelRadius,
  Spinner,
  Stack,
  semanticTones,
  Typography,
  uiColors,
} from '../../kit';
import { assistantPicture } from '../../shared/assistant/AssistantAvatar';
import { AutomationIcon, CollapseIcon, SuccessIcon, TeachIcon, WarningIcon } from './icons';
import type { RunLine } from './useRunLine';

interface AssistantBarProps extends RunLine {
  /**
   * Besides the pressed state, this picks the button's picture and its labels, so they change
   * together.
   */
  chatOpen: boolean;
  /** A recording is in progress, or waits to be saved. */
  teachingBlocked: boolean;
  onStop(): void;
  onStopAndAnalyze(): void;
  /**
   * Reached only from the close button, which exists while there is a `doneNotice`.
   */
  onDismissDone(): void;
  onStartTeach(): void;
  onOpenAutomation(): void;
  onToggleChat(): void;
}

/** The row under the browser. It uses native tooltips, because an HTML tooltip would freeze the web page above. */
export function AssistantBar(props: AssistantBarProps) {
  const { chatOpen } = props;
  return (
    <Stack
      data-browser-assistant-bar=""
      data-composer=""
      direction="row"
      spacing={1}
      sx={{
        alignItems: 'center',
        height: 52,
        flexShrink: 0,
        px: 1.5,
        borderTop: `1px solid ${uiColors.border}`,
        backgroundColor: uiColors.surface,
      }}
    >
      <Button variant="contained" startIcon={<TeachIcon />} disabled={props.teachingBlocked} onClick={props.onStartTeach}>
        教 AI 操作网页
      </Button>
      <Button
        data-opens-page=""
        aria-haspopup="dialog"
        variant="outlined"
        color="inherit"
        startIcon={<AutomationIcon />}
        onClick={props.onOpenAutomation}
      >
        自动化技能
      </Button>
      <Status {...props} />
      <IconButton
        data-browser-assistant-avatar=""
        title={chatOpen ? '收起 AI 助手' : '打开 AI 助手'}
        aria-label={chatOpen ? '收起 AI 助手会话' : '打开 AI 助手会话'}
        aria-pressed={chatOpen}
        onClick={props.onToggleChat}
        sx={{ width: 38, height: 38, p: 0, borderRadius: '50%', overflow: 'hidden' }}
      >
        {chatOpen ? <CollapseIcon /> : <img src={assistantPicture} alt="AI 助手" width={36} height={36} />}
      </IconButton>
    </Stack>
  );
}

/**
 * A `doneNotice` takes precedence over a live run: it supplies the text and icon, and its close
 * button replaces both stop buttons. With neither, the line stays empty but still fills the space,
 * which keeps the chat button at the right end.
 */
function Status({ live, paused, doneNotice, stopping, onStop, onStopAndAnalyze, onDismissDone }: AssistantBarProps) {
  // `??` falls back to `live` only when there is no notice text at all; an empty text would still
  // win.
  const text = doneNotice?.text ?? live;
  // Hidden from screen readers, because the text beside it already tells the state. The same
  // element serves the status line and both stop buttons.
  const spinner = <Spinner placement="inline" color="inherit" aria-hidden />;
  const tone = doneNotice?.tone;
  // Success is marked by its icon alone; warnings and errors also tint the row.
  const backgroundColor = tone && tone !== 'success' ? semanticTones[tone].light : undefined;
  return (
    <Stack
      direction="row"
      spacing={1}
      sx={{ alignItems: 'center', flex: 1, minWidth: 0, px: 1, borderRadius: panelRadius, backgroundColor }}
    >
      {tone === 'success' && <SuccessIcon color="success" fontSize="small" />}
      {tone === 'warning' && <WarningIcon color="warning" fontSize="small" />}
      {tone === 'error' && <ErrorIcon color="error" fontSize="small" />}
      {!tone && live && !paused && spinner}
      <Typography role="status" title={text} sx={{ ...oneLine, flex: 1 }}>
        {text}
      </Typography>
      {doneNotice && (
        <IconButton size="small" aria-label="关闭执行结果" onClick={onDismissDone}>
          <CloseIcon fontSize="small" />
        </IconButton>
      )}
      {!doneNotice && live && (
        <>
          <Button variant="contained" color="error" disabled={!!stopping} startIcon={stopping === 'stop' && spinner} onClick={onStop}>
            {stopping === 'stop' ? '停止中…' : '停止执行'}
          </Button>
          <Button
            variant="outlined"
            color="inherit"
            disabled={!!stopping}
            startIcon={stopping === 'analyze' && spinner}
            onClick={onStopAndAnalyze}
          >
            {stopping === 'analyze' ? '停止中，准备分析…' : '停止并让 AI 分析'}
          </Button>
        </>
      )}
    </Stack>
  );
}
