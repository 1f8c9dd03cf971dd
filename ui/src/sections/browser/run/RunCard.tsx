/*
 * Draws a run as a compact card and turns its buttons into actions for the caller. The card's
 * status decides what is shown: a question to the user, progress with its controls, or a note with
 * step counts and files. The action buttons all go through `act`, which locks them while
 * `onAction` is pending and puts a failure either on the card or in a toast. Typed values stay in
 * the component's state and are laid over the card's own parameters when the run is started.
 */
import { useMemo, useState } from 'react';
import { unverifiedNote } from '../../../../../common/skill/verdict';
import type { BrowserRunCard, RunCardAction, RunRow } from '../../../api/browser';
import { Box, Button, Chip, LinearProgress, oneLine, Stack, sentenceOf, Typography, toast } from '../../../kit';
import { TextInput } from '../editor/fields';
import { Note, panelFrame } from '../editor/panels';
import { ArtifactList } from './ArtifactList';
import { artifactsOf } from './runResults';
import { runStatusLook } from './runStatuses';

/**
 * The keys are also the test for a waiting run, so a status added here gets the cancel button and
 * loses its outcome note.
 */
const waitingLabels: Record<string, string> = { awaiting_confirmation: '等待你确认', awaiting_parameters: '等待填写' };

/**
 * A given `label` replaces only the text. The colours still follow `status`, which lets a waiting
 * card show its own words in the look of 'preparing'.
 */
export function RunStatusChip({ status, label }: { status: string; label?: string }) {
  const look = runStatusLook(status);
  return <Chip label={label ?? look.label} style={{ color: look.foreground, backgroundColor: look.background, border: 0 }} />;
}

interface RunCardProps {
  card: BrowserRunCard;
  /** With `inDialog`, the values are shown in the run dialog first. */
  onAction(action: RunCardAction, values?: RunRow, inDialog?: boolean): Promise<unknown>;
}

/** The chat card on which a run is confirmed, followed and stopped. */
export function RunCard({ card, onAction }: RunCardProps) {
  const { status, parameters = [], currentStep, totalSteps, paused } = card;
  const [typed, setTyped] = useState<RunRow>({});
  const [busy, setBusy] = useState(false);
  /** Why the run wasn't started with these values. */
  const [problem, setProblem] = useState('');
  // Depends on the artifacts alone, so a progress update that keeps the same array doesn't build
  // the list again.
  const artifacts = useMemo(() => artifactsOf({ artifacts: card.artifacts }), [card.artifacts]);
  const isWaiting = status in waitingLabels;
  const isRunning = status === 'running';
  // The note of a stopped run says what was done, its error only that it was stopped.
  const error = status === 'stopped' && card.outcomeNote ? '' : card.runError;
  // An empty error falls through to the outcome note. A stopped run with the note "A" and the
  // error "B" shows "A"; without the note it shows "B".
  const note = error || (card.outcomeNote === unverifiedNote ? '' : card.outcomeNote);
  // Passwords are typed in the run dialog, never on a card.
  const startsHere = status === 'awaiting_confirmation' && parameters.length > 0 && !parameters.some(({ secret }) => secret);

  // Catches the failure itself, because the click handlers don't wait for the promise. `values`
  // holds whatever follows the action: the row and then `inDialog`, each optional.
  async function act(...[action, ...values]: Parameters<typeof onAction>) {
    setBusy(true);
    setProblem('');
    try {
      await onAction(action, ...values);
    } catch (error) {
      const message = sentenceOf(error, '操作没有完成，请重试');
      // Both start buttons of a card with inputs report here, next to the values that may have to
      // change. Other failures have no such place and become a toast.
      if (startsHere && action === 'start') setProblem(message);
      else toast.error(message);
    } finally {
      setBusy(false);
    }
  }
  const button = (label: string, action: RunCardAction, isMain = false, ...values: [RunRow?, boolean?]) => (
    <Button
      variant={isMain ? 'contained' : 'outlined'}
      color={isMain ? 'primary' : 'inherit'}
      disabled={busy}
      onClick={() => act(action, ...values)}
    >
      {label}
    </Button>
  );
  // The later spread wins: "a" on the card and "b" typed gives "b". A cleared input stays empty
  // instead of falling back to the card's value, because its key remains in `typed`.
  const values = { ...Object.fromEntries(parameters.map(({ name, value }) => [name, value])), ...typed };

  return (
    <Stack data-browser-run-card={status} spacing={isWaiting ? 2 : 1} sx={{ ...panelFrame, width: '100%', maxWidth: 420, p: 1.5 }}>
      <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
        <Typography variant="subtitle2" component="p" title={card.skillName} sx={{ ...oneLine, flex: 1 }}>
          {card.skillName || '自动化技能'}
        </Typography>
        {isWaiting ? (
          <RunStatusChip status="preparing" label={waitingLabels[status]} />
        ) : (
          <RunStatusChip status={isRunning && paused ? 'paused' : status} />
        )}
      </Stack>
      {startsHere &&
        parameters.map(({ name, label }) => (
          <TextInput
            key={name}
            label={label || name}
            value={values[name]}
            onValueChange={text => {
              setTyped({ ...typed, [name]: text });
              // The message spoke of the old values, so it goes as soon as one is edited.
              setProblem('');
            }}
          />
        ))}
      {problem && (
        <Typography role="alert" color="error">
          {problem}
        </Typography>
      )}
      {isRunning && (
        <Box>
          <LinearProgress
            aria-label="执行进度"
            variant={totalSteps ? 'determinate' : 'indeterminate'}
            value={(100 * (currentStep ?? 0)) / (totalSteps || 1)}
            sx={{ mb: 1 }}
          />
          <Note>{card.currentIntent}</Note>
          {card.tendrilActive && <Note>{`AI 正在接管：${card.tendrilReason ?? ''}`}</Note>}
        </Box>
      )}
      {!isWaiting && note && <Note>{note}</Note>}
      {!isRunning && card.fastSteps !== undefined && (
        <Note>{`快路径 ${card.fastSteps} 步，AI 接管 ${card.escalatedSteps ?? 0} 步，失败 ${card.failedSteps ?? 0} 步`}</Note>
      )}
      {!isRunning && artifacts.length > 0 && <ArtifactList artifacts={artifacts} onThisDevice />}
      <Stack direction="row" spacing={1} sx={{ flexWrap: 'wrap', '&:empty': { display: 'none' } }}>
        {startsHere && button('开始执行', 'start', true, values)}
        {startsHere && button('更多设置', 'start', false, values, true)}
        {isWaiting && !startsHere && button('填写并执行', 'start', true)}
        {isWaiting && button('取消', 'cancel')}
        {isRunning && (paused ? button('继续', 'resume') : button('暂停', 'pause'))}
        {isRunning && button('停止', 'stop')}
        {isRunning && button('停止并让 AI 分析', 'stop_and_analyze')}
      </Stack>
    </Stack>
  );
}
