/*
 * Switches the video application between composing, the records list and the detail of one task,
 * all through the single `view` state: a string names a tab, an object is the task on show. The
 * creation, list and draft hooks are called here, above the views, so what they hold outlasts a
 * change of tab. A task becomes the view after a submit, from the draft dialogs, by a click in the
 * records or when the parent requests its id. Until the lists have loaded, a loading block stands
 * in for the whole frame.
 */
import { useEffect, useRef, useState } from 'react';
import { enterpriseApi } from '../../api';
import { isActiveStatus, type VideoGenerationTask } from '../../api/creation';
import { Button, LoadingBlock, sentenceOf, toast } from '../../kit';
import { CreationAppFrame, type CreationTab, DetailPage } from '../../shared/media/creation';
import { MediaPreviewDialog, type PreviewMedia } from '../../shared/media/MediaPreviewDialog';
import { useCreationSubmit } from './compose/useCreationSubmit';
import { useVideoCreation } from './compose/useVideoCreation';
import { VideoCreationPanel } from './compose/VideoCreationPanel';
import { VideoTaskDetail } from './detail/VideoTaskDetail';
import { VideoRecordsPage } from './records/VideoRecordsPage';
import { DraftDialogs, useCreationDraft } from './script/creationDraft';
import { useVideoLists } from './useVideoLists';

interface VideoGenerationAppProps {
  appName?: string;
  isEnterpriseAdmin?: boolean;
  requestedTaskId?: string;
  /**
   * Changing this number fetches and opens the task again even if `requestedTaskId` is the same as
   * before, because the effect below depends on both.
   */
  taskRequestVersion?: number;
}

export function VideoGenerationApp({ appName, isEnterpriseAdmin = false, requestedTaskId, taskRequestVersion }: VideoGenerationAppProps) {
  /** A tab, or the task whose detail is shown. */
  const [view, setView] = useState<CreationTab | VideoGenerationTask>('compose');
  const [preview, setPreview] = useState<PreviewMedia>();
  // A ref, since `openTask` reads it after an await and needs the latest click rather than a value
  // captured by its render. Click A, then B: when A's answer arrives the ref holds B, and A is
  // dropped.
  const lastOpenedId = useRef('');
  const creation = useVideoCreation();
  const lists = useVideoLists(isEnterpriseAdmin ? 'enterprise' : 'mine', creation.takeCatalogue);
  const drafts = useCreationDraft();
  const submit = useCreationSubmit(creation, {
    hasUnfinishedScript: !!drafts.draft,
    onTask: setView,
    onDraft: drafts.begin,
    onFailed: lists.refreshTasks,
  });

  // The cleanup runs when the id or version changes and on unmount, so an outdated request can
  // neither replace a newer task nor raise its error toast. Unlike `openTask`, a current answer
  // takes over whichever view is open.
  useEffect(() => {
    if (!requestedTaskId) return;
    let isCurrent = true;
    enterpriseApi.getVideoGenerationTask(requestedTaskId).then(
      ({ task }) => isCurrent && setView(task),
      error => isCurrent && toast.error(sentenceOf(error, '无法打开视频任务详情')),
    );
    return () => {
      isCurrent = false;
    };
  }, [requestedTaskId, taskRequestVersion]);

  // New hooks must go above this return, as React needs the same hooks in the same order on every
  // render.
  if (lists.loading) return <LoadingBlock height="calc(100vh - 260px)" />;
  const task = typeof view === 'object' ? view : undefined;
  const previewVideo = (url: string) => setPreview({ type: 'video', url, name: task?.templateName || '生成视频' });

  /** A late response is ignored if the user has clicked another task or left the records meanwhile. */
  async function openTask(listed: VideoGenerationTask) {
    lastOpenedId.current = listed.id;
    // A failed request turns into undefined, and the row from the list is then shown instead, so
    // the click still opens a detail.
    const answer = await enterpriseApi.getVideoGenerationTask(listed.id).catch(() => undefined);
    if (lastOpenedId.current === listed.id) setView(shown => (shown === 'records' ? (answer?.task ?? listed) : shown));
  }

  function showTab(tab: CreationTab) {
    setView(tab);
    // A task may have ended after the user left its detail.
    if (tab === 'records' && lists.tasks.some(({ status }) => isActiveStatus(status))) void lists.refreshTasks();
  }

  function backToRecords() {
    setView('records');
    void lists.refreshTasks();
  }

  return (
    <CreationAppFrame
      title={appName || 'AI 生视频'}
      tab={typeof view === 'string' && view}
      onTab={showTab}
      actions={
        drafts.draft &&
        drafts.shown !== 'script' && (
          <Button size="small" variant="outlined" onClick={() => drafts.show('resume')}>
            继续上次创作
          </Button>
        )
      }
    >
      {view === 'compose' && (
        <VideoCreationPanel creation={creation} submitting={submit.busy} onGenerate={submit.run} onPreviewVideo={previewVideo} />
      )}
      {view === 'records' && (
        <VideoRecordsPage lists={lists} isEnterpriseAdmin={isEnterpriseAdmin} onOpen={openTask} onPreview={previewVideo} />
      )}
      {task && (
        <DetailPage backLabel="返回记录" onBack={backToRecords}>
          <VideoTaskDetail
            key={task.id}
            task={task}
            onProgress={lists.refreshTasks}
            onPreview={previewVideo}
            onPreviewReference={setPreview}
          />
        </DetailPage>
      )}
      <MediaPreviewDialog media={preview} onClose={() => setPreview(undefined)} />
      <DraftDialogs drafts={drafts} onCreated={setView} onScriptClosed={lists.refreshTasks} />
    </CreationAppFrame>
  );
}
