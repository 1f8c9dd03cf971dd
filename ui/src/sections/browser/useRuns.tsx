import { useEffect, useState } from 'react';
import { automationApi, type ReportedRunResult } from '../../api/browser';
import { assistantApi } from '../../api/chat';
import { errorMessageOf, jsonStorage, useFrozenView, useLatest } from '../../kit';
import { openEditorWindow } from './automation/useSkillActions';
import { analysisMessage, type ChatMessage, editMessage } from './chatMessages';
import type { BrowserControls } from './controls';
import { RunResultPanel } from './run/RunResultPanel';
import { RunSkillDialog } from './run/RunSkillDialog';
import { createRunController, type NamedSkill, type PendingRun } from './run/runController';

export const chatSessionKey = 'qiwu-browser-chat-session';

interface RunsHost {
  /** The workspace is in sight. A run that ends elsewhere keeps its result until then. */
  shown: boolean;
  onRunStarted(): void;
  onRunCardChanged(): void;
  onViewSkill(): void;
  say(message: ChatMessage): void;
}

/** The workspace's runs, with the dialog before a run and the result panel after it. */
export function useRuns(browser: BrowserControls, host: RunsHost) {
  const latest = useLatest(host);
  const [pending, setPending] = useState<PendingRun>();
  const [ended, setEnded] = useState<{ skill: NamedSkill; result: ReportedRunResult; actionError?: string }>();
  const [controller] = useState(() =>
    createRunController({
      browser,
      api: automationApi,
      updateBrowserRunCard: (...args) => assistantApi.updateBrowserRunCard(...args),
      chatSessionId: () => jsonStorage.get(chatSessionKey, ''),
      askForValues: setPending,
      onRunStarted: () => latest.current.onRunStarted(),
      onRunCardChanged: () => latest.current.onRunCardChanged(),
      onRunCompleted: (skill, result) => setEnded({ skill, result }),
      onStoppedForAnalysis: (skill, result) => latest.current.say(analysisMessage(skill, result)),
    }),
  );
  useEffect(() => browser.onSkillProgress(controller.follow), [browser, controller]);
  const isFrozen = useFrozenView('browser-dialog:teach', host.shown && (pending ?? ended) !== undefined);

  /** Closes the panel for an action, and brings it back with the reason when that fails. */
  async function leavePanel(action: () => unknown) {
    setEnded(undefined);
    try {
      await action();
    } catch (error) {
      setEnded(ended && { ...ended, actionError: errorMessageOf(error, '操作没有完成，请重试') });
    }
  }
  async function retry({ skill, result }: NonNullable<typeof ended>) {
    if (!(await controller.retryFailedBatch(skill.id, result))) throw new Error('找不到这些任务的数据，请重新发起执行');
  }

  const runDialog = pending && (
    <RunSkillDialog
      key={pending.skill.id}
      skillId={pending.skill.id}
      skillName={pending.skill.name}
      fields={pending.fields}
      defaults={pending.spec.params ?? {}}
      onCancel={() => setPending(undefined)}
      onStart={request => {
        setPending(undefined);
        void controller.runPreparedSkill(pending, request);
      }}
    />
  );
  const resultPanel = ended && (
    <RunResultPanel
      value={ended}
      actionError={ended.actionError}
      onClose={() => setEnded(undefined)}
      onManualEdit={() => leavePanel(() => openEditorWindow(ended.skill))}
      onAiEdit={() => leavePanel(() => host.say(editMessage(ended.skill, ended.result)))}
      onViewSkill={() => leavePanel(host.onViewSkill)}
      onRetryFailed={() => leavePanel(() => retry(ended))}
    />
  );
  return { controller, dialog: isFrozen && (runDialog || resultPanel) };
}
