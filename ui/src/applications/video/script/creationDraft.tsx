/*
 * Keeps one unfinished script in account storage and decides which dialog is drawn for it. The
 * hook reads the stored draft when it mounts and holds it beside the name of the shown dialog; its
 * whole result is handed to the dialogs component, which draws from it and changes it through the
 * same functions. Closing a dialog only clears that name, so the draft is offered again after the
 * next mount, while forgetting removes it from storage as well. The introduction depends on a flag
 * of its own and not on the draft.
 */
import { useState } from 'react';
import type { VideoGenerationTask } from '../../../api/creation';
import { accountStorage, Button, OverlayFrame } from '../../../kit';
import { VideoScriptCoCreationDialog } from './VideoScriptCoCreationDialog';

/** A script that was begun and has not become a video yet. There is at most one. */
export interface VideoCreationDraft {
  conversationId: string;
  createdAt: string;
  estimatedCredits?: number;
  isSameStyle?: boolean;
}

const draftKey = 'qiwu-video-creation-draft-v1';
const introKey = 'qiwu-video-generation-intro-v1';

function readDraft(): VideoCreationDraft | undefined {
  const stored = accountStorage().get<VideoCreationDraft | null>(draftKey, null);
  // An entry without a conversation id counts as no draft, because the co-creation can't be opened
  // without one.
  return stored?.conversationId ? stored : undefined;
}

/** The stored draft, and which of its dialogs is shown. */
export function useCreationDraft() {
  const [draft, setDraft] = useState(readDraft);
  // A stored draft opens the resume question at first; without one this starts as undefined and
  // neither draft dialog is drawn.
  const [shown, show] = useState<'resume' | 'script' | undefined>(draft && 'resume');
  return {
    draft,
    shown,
    show,
    // There is one storage key, so a new draft replaces an earlier one. It skips the resume
    // question and goes straight to the script.
    begin(begun: VideoCreationDraft) {
      accountStorage().set(draftKey, begun);
      setDraft(begun);
      show('script');
    },
    forget() {
      accountStorage().remove(draftKey);
      setDraft(undefined);
      show(undefined);
    },
  };
}

interface DraftDialogsProps {
  drafts: ReturnType<typeof useCreationDraft>;
  onCreated(task: VideoGenerationTask): void;
  /** The script was left without a known video; one may be in the making although its request failed. */
  onScriptClosed(): void;
}

/** Three dialogs: the resume question, the co-creation, and the first-visit introduction above both. */
export function DraftDialogs({ drafts: { draft, shown, show, forget }, onCreated, onScriptClosed }: DraftDialogsProps) {
  const close = () => show(undefined);
  return (
    <>
      {draft && shown === 'script' && (
        <VideoScriptCoCreationDialog
          key={draft.conversationId}
          conversationId={draft.conversationId}
          estimatedCredits={draft.estimatedCredits ?? 0}
          hideTemplateReferenceVideo={draft.isSameStyle === true}
          onClose={() => {
            // The draft stays stored here, so a script that is left halfway can be resumed.
            close();
            onScriptClosed();
          }}
          onCreated={task => {
            // The draft has become a video, so it must go, or the next mount would offer to resume
            // it.
            forget();
            onCreated(task);
          }}
        />
      )}
      {shown === 'resume' && (
        <OverlayFrame
          title="继续上次创作"
          width="small"
          onClose={close}
          footer={
            <>
              <Button variant="outlined" onClick={forget}>
                重新创作
              </Button>
              <Button variant="contained" onClick={() => show('script')}>
                继续上次创作
              </Button>
            </>
          }
        >
          您有未完成的创作，是否继续？
        </OverlayFrame>
      )}
      <IntroDialog />
    </>
  );
}

function IntroDialog() {
  // The function form reads storage on mount only, not on each render; an account without the flag
  // gets false and sees the introduction.
  const [isRead, setIsRead] = useState(() => accountStorage().get(introKey, false));
  if (isRead) return null;

  // The button and the frame's own closing both end here, so either way counts as having read it.
  function close() {
    accountStorage().set(introKey, true);
    setIsRead(true);
  }

  return (
    <OverlayFrame
      title="开始视频创作"
      width="small"
      onClose={close}
      footer={
        <Button fullWidth variant="contained" onClick={close}>
          知道了
        </Button>
      }
    >
      选择模板或自由描述画面，再补充参考素材。需要深度改写的“做同款”会先进入脚本共创，确认后才会消耗视频生成额度。
    </OverlayFrame>
  );
}
