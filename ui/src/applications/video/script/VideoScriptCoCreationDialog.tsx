/*
 * Lets the user work out a script with an assistant before a video is made from it. One
 * conversation object from useScriptConversation supplies the messages, the answer still arriving,
 * the error and the busy state to the parts of the dialog. The composer passes the user's text to
 * send, and the message list offers confirmation under the script that is ready and a retry after
 * an error. The dialog hands onCreated to the hook instead of calling it itself.
 */
import { type KeyboardEvent, type ReactNode, useEffect, useRef, useState } from 'react';
import type { VideoCreationConversation, VideoGenerationTask } from '../../../api/creation';
import {
  Avatar,
  Box,
  Button,
  brandColor,
  designTokens,
  IconButton,
  isComposing,
  LoadingBlock,
  OverlayFrame,
  panelRadius,
  Spinner,
  TextField,
  ToneChip,
  thumbnailUrl,
  uiColors,
} from '../../../kit';
import { useAssistantIdentity } from '../../../shared/assistant/useAssistantIdentity';
import { captionBand, column, cropped, GenerateButton, mediaBox, note, row } from '../../../shared/media/creation';
import { SendIcon, VideoIcon } from '../icons';
import { referencePictures, secondsText } from '../videoRecords';
import { VideoStoryboardView, VideoThinkingBlock } from './scriptViews';
import { type ScriptConversation, useScriptConversation } from './useScriptConversation';

interface VideoScriptCoCreationDialogProps {
  conversationId: string;
  /**
   * The cost is shown only when it is above zero: 30 gives "约 30 算力", while 0 leaves the button
   * without a cost.
   */
  estimatedCredits: number;
  /** The reference video is a template's example, not the user's. */
  hideTemplateReferenceVideo: boolean;
  onClose(): void;
  onCreated(task: VideoGenerationTask): void;
}

export function VideoScriptCoCreationDialog({
  conversationId,
  estimatedCredits,
  onClose,
  onCreated,
  ...shown
}: VideoScriptCoCreationDialogProps) {
  const script = useScriptConversation(conversationId, onCreated);
  // The default name applies only when the name is undefined. The avatar's letter comes from
  // spreading the name, which splits by code point, so a leading emoji isn't cut into half a
  // surrogate pair; "梧宝" gives "梧".
  const { name = '梧宝', avatarUrl } = useAssistantIdentity();
  const avatar = (
    <Avatar src={avatarUrl} alt="" sx={{ width: 34, height: 34 }}>
      {[...name][0]}
    </Avatar>
  );
  return (
    <OverlayFrame
      title={`${name} · 脚本共创`}
      subtitle="先确认脚本，再开始生成视频"
      icon={avatar}
      closeLabel="关闭脚本共创"
      width="large"
      height={820}
      flush
      busy={!script.closable}
      onClose={onClose}
    >
      <Box sx={{ display: 'flex', flexDirection: 'column', flex: 1, minWidth: 0 }}>
        <ScriptMessages script={script} name={name} avatar={avatar} estimatedCredits={estimatedCredits} />
        <Box sx={{ ...column, gap: 1, px: 3, py: 1.5, borderTop: `1px solid ${uiColors.border}` }}>
          {script.conversation && <ReferenceStrip conversation={script.conversation} hideVideo={shown.hideTemplateReferenceVideo} />}
          <ScriptComposer script={script} />
        </Box>
      </Box>
    </OverlayFrame>
  );
}

interface ScriptMessagesProps {
  script: ScriptConversation;
  name: string;
  avatar: ReactNode;
  estimatedCredits: number;
}

/**
 * The text is shown as typed: pre-wrap keeps the line breaks made with Shift+Enter, and long
 * unbroken strings wrap inside the bubble.
 */
const userBubble = {
  alignSelf: 'flex-end',
  maxWidth: '80%',
  px: 1.5,
  py: 1,
  borderRadius: panelRadius,
  whiteSpace: 'pre-wrap',
  overflowWrap: 'anywhere',
  color: uiColors.surface,
  backgroundColor: brandColor.main,
} as const;

function ScriptMessages({ script, name, avatar, estimatedCredits }: ScriptMessagesProps) {
  const { messages, arriving, readyId, error, busy } = script;
  const list = useRef<HTMLDivElement>(null);
  // Runs after rendering, so scrollHeight already includes the new message, the text that has just
  // arrived or the error, and the list ends up at its bottom.
  useEffect(() => {
    list.current?.scrollTo({ top: list.current.scrollHeight });
  }, [messages, arriving, error]);

  // Only the message whose id equals readyId gets the generate button, so older scripts can't be
  // confirmed. For the arriving answer, the thinking block shows while reasoning runs and the
  // storyboard joins it once there is content. When reasoning ends the storyboard stands alone,
  // even if still empty, so that its status text fills the gap.
  return (
    <Box ref={list} role="log" sx={{ ...column, gap: 2, flex: 1, px: 3, py: 2, overflowY: 'auto', backgroundColor: uiColors.canvas }}>
      {script.restoring && <LoadingBlock />}
      {messages.map(({ id, role, content }) =>
        role === 'user' ? (
          <Box key={id} sx={userBubble}>
            {content}
          </Box>
        ) : (
          <AssistantMessage key={id} name={name} avatar={avatar}>
            <VideoStoryboardView content={content} status="正在整理脚本…" />
            {id === readyId && (
              <GenerateButton
                label="第二步，确认脚本无误，开始生成。"
                cost={estimatedCredits > 0 && `约 ${estimatedCredits} 算力`}
                disabled={busy}
                onClick={script.confirmScript}
              />
            )}
          </AssistantMessage>
        ),
      )}
      {arriving && (
        <AssistantMessage name={name} avatar={avatar}>
          {arriving.reasoningRunning && <VideoThinkingBlock message={arriving} onToggle={script.toggleReasoning} />}
          {(arriving.content || !arriving.reasoningRunning) && (
            <VideoStoryboardView content={arriving.content} status={arriving.statusText} />
          )}
        </AssistantMessage>
      )}
      {error && (
        <Box role="alert" sx={{ ...row, justifyContent: 'center', color: 'error.main' }}>
          {error}
          <Button variant="outlined" disabled={busy} onClick={script.retry}>
            重新生成脚本
          </Button>
        </Box>
      )}
    </Box>
  );
}

/**
 * The zero minWidth lets the text column shrink below the width of its content, so a wide
 * storyboard doesn't push the row past its limit.
 */
function AssistantMessage({ name, avatar, children }: { name: string; avatar: ReactNode; children: ReactNode }) {
  return (
    <Box sx={{ ...row, alignItems: 'flex-start', maxWidth: '88%' }}>
      {avatar}
      <Box sx={{ ...column, gap: 1, flex: 1, minWidth: 0 }}>
        <Box sx={note}>{name}</Box>
        {children}
      </Box>
    </Box>
  );
}

const tile = { ...mediaBox, width: 54, height: 54 };
const tileCaption = { ...captionBand, px: 0, textAlign: 'center' };

function ReferenceStrip({ conversation, hideVideo }: { conversation: VideoCreationConversation; hideVideo: boolean }) {
  const pictures = referencePictures(conversation);
  // Used only as a condition; without a video or pictures the strip returns null and leaves no
  // empty row above the composer.
  const showsVideo = conversation.referenceVideoUrl && !hideVideo;
  if (pictures.length === 0 && !showsVideo) return null;
  return (
    <Box sx={{ ...row, overflowX: 'auto' }}>
      {pictures.map(({ url, name }) => (
        <Box key={name} title={name} sx={tile}>
          <Box component="img" src={thumbnailUrl(url, 120)} alt="" sx={cropped} />
          <Box sx={tileCaption}>{name}</Box>
        </Box>
      ))}
      {showsVideo && (
        <Box title="参考视频" sx={{ ...tile, pb: 2, color: uiColors.surface, backgroundColor: designTokens.gray[700] }}>
          <VideoIcon />
          <Box sx={tileCaption}>参考视频</Box>
        </Box>
      )}
    </Box>
  );
}

/**
 * The automatic left margin pushes the button to the end of the chip row. The brand background
 * applies only while it is enabled, so a disabled button looks different.
 */
const sendButton = { ml: 'auto', borderRadius: '50%', color: uiColors.surface, '&:enabled': { backgroundColor: brandColor.main } };

function ScriptComposer({ script: { conversation, busy, send } }: { script: ScriptConversation }) {
  const [text, setText] = useState('');
  // The conversation may not be there yet, and the empty object then leaves these values undefined
  // instead of throwing.
  const { aspectRatio, durationSeconds, modelName, modelId, resolution } = conversation ?? {};
  const canSend = !busy && text.trim() !== '';

  // Checks canSend itself, because the Enter key doesn't pass through the disabled button. The
  // field is cleared without waiting for the answer; after a failure the retry button in the
  // message list is used, not this text.
  function sendText() {
    if (!canSend) return;
    send(text.trim());
    setText('');
  }

  // Enter sends and Shift+Enter starts a new line. Enter during input method composition only
  // accepts the suggested characters, which matters for Chinese input. Preventing the default
  // keeps the multiline field from adding a line break, also when the text is blank and nothing is
  // sent.
  function sendOnEnter(event: KeyboardEvent) {
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return;
    event.preventDefault();
    sendText();
  }

  // The chips are keyed by index because their four places are fixed, while labels may be missing
  // or equal.
  return (
    <>
      <TextField
        multiline
        minRows={2}
        maxRows={4}
        disabled={busy}
        value={text}
        placeholder="继续描述你想要的画面、动作或风格"
        onChange={event => setText(event.target.value)}
        onKeyDown={sendOnEnter}
        slotProps={{ htmlInput: { 'aria-label': '修改脚本的要求' } }}
      />
      <Box sx={{ ...row, gap: 0.75 }}>
        {[aspectRatio, secondsText(durationSeconds), modelName || modelId, resolution].map((label, index) => (
          <ToneChip key={index} label={label} />
        ))}
        <IconButton aria-label="发送" disabled={!canSend} onClick={sendText} sx={sendButton}>
          {busy ? <Spinner aria-hidden /> : <SendIcon fontSize="small" />}
        </IconButton>
      </Box>
    </>
  );
}
