import { useCallback, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import { endStatusOf } from '../../../../common/skill/verdict';
import { automationApi, type BrowserRunCard } from '../../api/browser';
import { assistantApi } from '../../api/chat';
import { accountStorage, errorMessageOf, toast, useFrozenView, useLatest } from '../../kit';
import { openEditorWindow } from './automation/useSkillActions';
import { analysisMessage, type ChatMessage, editMessage } from './chatMessages';
import type { BrowserControls } from './controls';
import { undefinedValuesIn } from './editor/valueUses';
import { confirmAccess } from './run/confirmAccess';
import { createLiveCards, type LiveCards } from './run/liveCards';
import { isTerminal } from './run/progress';
import { RunCard } from './run/RunCard';
import { RunResultPanel, type RunResultValue } from './run/RunResultPanel';
import { RunSkillDialog } from './run/RunSkillDialog';
import { createRunController, type PendingRun, type RunController } from './run/runController';
import { createUnreportedRuns } from './run/unreportedRuns';

export const chatSessionKey = 'qiwu-browser-chat-session';

/** The run whose result is shown, with the failure of the last action on it. */
type EndedRun = RunResultValue & { actionError?: string };

interface RunsHost {
  /** The workspace is visible. While it is hidden, a run's result panel waits. */
  shown: boolean;
  onRunStarted(): void;
  onRunCardChanged(): void;
  onViewSkill(): void;
  say(message: ChatMessage): void;
}

/** The workspace's runs, with the dialog before a run and the result panel after it. */
export function useRuns(browser: BrowserControls, owner: string, host: RunsHost) {
  const latest = useLatest(host);
  const [unreported] = useState(() => createUnreportedRuns(owner, browser, automationApi));
  const [pending, setPending] = useState<PendingRun>();
  const [ended, setEnded] = useState<EndedRun>();
  const justRecordedId = useRef<string>(undefined);
  const [cards] = useState(createLiveCards);
  const [controller] = useState(() =>
    createRunController({
      browser,
      api: automationApi,
      updateBrowserRunCard: (...args) => assistantApi.updateBrowserRunCard(...args),
      chatSessionId: () => accountStorage().get(chatSessionKey, ''),
      askForValues: setPending,
      confirmAccess,
      noteRun: unreported.begin,
      showCard: cards.set,
      onRunStarted: () => latest.current.onRunStarted(),
      onRunCardChanged: () => latest.current.onRunCardChanged(),
      onRefused: message => void toast.warning(message),
      onRunCompleted(skill, result) {
        // The panel of a trial shows no failure, so only a successful run counts as one.
        const trial = skill.id === justRecordedId.current && endStatusOf(result) === 'success';
        if (trial) justRecordedId.current = undefined;
        setEnded({ skill, result, trial });
      },
      onStoppedForAnalysis: (skill, result) => latest.current.say(analysisMessage(skill, result)),
    }),
  );
  useEffect(() => browser.onSkillProgress(controller.follow), [browser, controller]);
  useEffect(() => {
    void unreported.reportLeft();
    // A run that was going on when the page was reloaded.
    return browser.onSkillProgress(event => void (isTerminal(event) && unreported.reportLeft()));
  }, [browser, unreported]);
  const renderRunCard = useCallback(
    (messageId: string, stored: BrowserRunCard) => <LiveRunCard {...{ messageId, stored, cards, controller }} />,
    [cards, controller],
  );
  const isFrozen = useFrozenView('browser-dialog:teach', host.shown && (pending ?? ended) !== undefined);

  const runDialog = pending && (
    <RunSkillDialog
      key={pending.skill.id}
      skillId={pending.skill.id}
      skillName={pending.skill.name}
      fields={pending.fields}
      defaults={pending.spec.params ?? {}}
      rows={pending.rows}
      notices={[pending.hint, undefinedValuesIn(pending.spec)]}
      onCancel={() => setPending(undefined)}
      onStart={request => {
        setPending(undefined);
        setEnded(undefined);
        // After a refused retry, its batch's result comes back.
        void controller.runPreparedSkill(pending, request).then(begun => begun || setEnded(ended));
      }}
    />
  );
  const resultPanel = ended && <EndedRunPanel ended={ended} show={setEnded} controller={controller} host={host} />;
  return {
    controller,
    renderRunCard,
    dialog: isFrozen && (runDialog || resultPanel),
    /** The first successful run of this newly recorded skill is shown as its trial. */
    expectTrial(skillId: string) {
      justRecordedId.current = skillId;
    },
  };
}

interface EndedRunPanelProps {
  ended: EndedRun;
  show(ended: EndedRun | undefined): void;
  controller: RunController;
  host: RunsHost;
}

/** The result of a run. Each action closes the panel, which comes back with the error if the action fails. */
function EndedRunPanel({ ended, show, controller, host }: EndedRunPanelProps) {
  const { skill, result } = ended;
  async function leaveFor(action: () => unknown) {
    show(undefined);
    try {
      await action();
    } catch (error) {
      show({ ...ended, actionError: errorMessageOf(error, '操作没有完成，请重试') });
    }
  }
  const rowsAreGone = '找不到这些任务的数据，请重新发起执行';
  async function runLeftRows() {
    const begun = await controller.continueBatch(skill.id, result);
    if (begun === undefined) throw new Error(rowsAreGone);
    if (!begun) show(ended);
  }
  /** The panel returns if the user cancels the run dialog. */
  function retryFailedRows() {
    if (!controller.retryFailedBatch(skill.id, result)) show({ ...ended, actionError: rowsAreGone });
  }
  return (
    <RunResultPanel
      value={ended}
      actionError={ended.actionError}
      onClose={() => show(undefined)}
      onManualEdit={() => leaveFor(() => openEditorWindow(skill))}
      onAiEdit={() => leaveFor(() => host.say(editMessage(skill, result)))}
      onViewSkill={() => leaveFor(host.onViewSkill)}
      onRetryFailed={retryFailedRows}
      onContinue={() => leaveFor(runLeftRows)}
    />
  );
}

interface LiveRunCardProps {
  messageId: string;
  stored: BrowserRunCard;
  cards: LiveCards;
  controller: RunController;
}

function LiveRunCard({ messageId, stored, cards, controller }: LiveRunCardProps) {
  const card = useSyncExternalStore(cards.subscribe, () => cards.get(messageId)) ?? stored;
  return <RunCard card={card} onAction={(...action) => controller.handleRunCardAction(messageId, card, ...action)} />;
}
