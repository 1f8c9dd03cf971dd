/*
 * Shows in an overlay how a run ended and what the user can do next. The verdict on the result
 * supplies the icon, the heading and the message, while a separate request finds out whether the
 * user may still change the skill. Editing is offered only once that answer has come. The footer
 * is built from an ordered list of possible buttons, and the highlighted one is taken from its
 * start or its end. A batch also gets a scrolling list of its rounds, which grows as the user
 * nears its end.
 */
import { useMemo, useState } from 'react';
import type { SkillBatchItem, SkillBatchOutcome } from '../../../../../common/skill/run';
import { isRecord, listOf, textOf } from '../../../../../common/skill/values';
import { verdictOf } from '../../../../../common/skill/verdict';
import { automationApi, type ReportedRunResult } from '../../../api/browser';
import { Box, Button, ErrorIcon, NoticeAlert, OverlayFrame, Stack, statusOf, Typography, useRecord } from '../../../kit';
import { Note, panelFrame } from '../editor/panels';
import { SuccessIcon, WarningIcon } from '../icons';
import { ArtifactList } from './ArtifactList';
import type { NamedSkill } from './runController';
import { artifactsOf, resultMessageOf } from './runResults';

export interface RunResultValue {
  /**
   * An empty id counts as a skill that is gone: the panel shows the notice for 'unavailable' and
   * offers no editing.
   */
  skill: NamedSkill;
  result: ReportedRunResult;
  /** The first run of a skill that has just been saved. */
  trial?: boolean;
  /** When absent, the run was on this computer. */
  executionDevice?: { name: string; current: boolean };
}

interface RunResultPanelProps {
  value: RunResultValue;
  actionError?: string;
  onClose(): void;
  onManualEdit(): void;
  onAiEdit(): void;
  onViewSkill(): void;
  /**
   * Without this callback the retry button is left out, even if rows have failed.
   */
  onRetryFailed?(): void;
  /** Runs the rows of a stopped batch that it didn't reach. */
  onContinue?(): void;
}

/**
 * Looked up by the verdict's tone, so a further tone needs an entry here.
 */
const marks = {
  success: <SuccessIcon color="success" fontSize="large" />,
  warning: <WarningIcon color="warning" fontSize="large" />,
  error: <ErrorIcon color="error" fontSize="large" />,
};
/**
 * 'checking' and 'manageable' have no entry, and so no notice is shown for them.
 */
const permissionNotices: Record<string, string> = {
  unavailable: '技能已被删除，或共享权限已被取消。本次执行记录仍可查看，但不能再修改技能。',
  readonly: '你可以查看本次执行结果，但没有权限修改这个技能。',
  unknown: '暂时无法确认技能权限，请检查网络后重试。',
};

/**
 * Turns a failed request into a state as well. A 404 means that the skill is gone or no longer
 * shared; any other failure says nothing about the rights and becomes 'unknown', which also keeps
 * the editing buttons away.
 */
const askPermission = (id: string) =>
  automationApi.getBrowserSkill(id, { manualRun: true }).then(
    ({ canManage }) => (canManage ? 'manageable' : 'readonly'),
    error => (statusOf(error) === 404 ? 'unavailable' : 'unknown'),
  );
/**
 * Makes a reported number fit for display and comparison: "3" gives 3, while undefined, "x" and -2
 * all give 0.
 */
const count = (value: unknown) => Math.max(0, Number(value) || 0);

/** The outcome of a run, its files and the follow-up actions. */
export function RunResultPanel({
  value,
  actionError,
  onClose,
  onManualEdit,
  onAiEdit,
  onViewSkill,
  onRetryFailed,
  onContinue,
}: RunResultPanelProps) {
  const { skill, result, trial, executionDevice } = value;
  const asked = useRecord('browser-skill-permission', skill.id || undefined, askPermission).value;
  // Until the answer arrives the state is 'checking', which shows neither a notice nor the buttons
  // that depend on the permission.
  const permission = skill.id ? (asked ?? 'checking') : 'unavailable';
  const artifacts = useMemo(() => artifactsOf(result), [result]);
  const { status, title, reason, tone } = verdictOf(result);
  // The last page is shown only for an outcome that still needs confirmation; with any other
  // status the address is dropped.
  const finalUrl = status === 'needs_confirmation' ? result.summary?.outcome?.finalUrl : undefined;
  // Anything but an object counts as no batch. Both row counts below are then 0, which keeps the
  // continue and retry buttons out.
  const batch = isRecord(result.batch) ? result.batch : undefined;
  const failedRows = count(batch?.failed);
  const leftRows = count(batch?.notBegun);
  // A missing device and one marked as current both count as this computer; only an explicit false
  // leads to the notice about the other device.
  const onThisDevice = executionDevice?.current !== false;
  // In a trial without a batch the verdict's reason comes first, joined by a full stop. An empty
  // reason is filtered out, so the text doesn't begin with a lone stop.
  const trialMessage = '试跑已完成，这个技能可以随时在“自动化”中查看和再次执行。';
  // Each round of a batch has its own reason below.
  const message = trial ? [!batch && reason, trialMessage].filter(Boolean).join('。') : resultMessageOf(result);
  const offersEditing = status !== 'success' && permission === 'manageable';

  // The order matters to `main` below. If rows can be continued or retried, the first button is
  // highlighted, otherwise the last. A failed single run of a manageable skill thus highlights
  // '发给AI修改', and a trial highlights '去查看技能' instead.
  const buttons = [
    leftRows > 0 && onContinue && ([`继续执行剩下的 ${leftRows} 条`, onContinue] as const),
    failedRows > 0 && onRetryFailed && ([`只重试失败的 ${failedRows} 条`, onRetryFailed] as const),
    offersEditing && (['手动修改技能', onManualEdit] as const),
    offersEditing && (['发给AI修改', onAiEdit] as const),
    trial && (permission === 'manageable' || permission === 'readonly') && (['去查看技能', onViewSkill] as const),
  ].filter(button => !!button);
  // Rows that are left matter more than changing the skill.
  const main = (onContinue && leftRows > 0) || (onRetryFailed && failedRows > 0) ? buttons[0] : buttons.at(-1);
  // The label is both the React key and the way to recognise the main button, so no two buttons
  // may share one.
  const footer = buttons.map(([label, onClick]) => (
    <Button key={label} variant={label === main?.[0] ? 'contained' : 'outlined'} onClick={onClick}>
      {label}
    </Button>
  ));

  // The heading of a trial says that the skill was saved, whatever the verdict. The icon and the
  // colour of the message still tell how the run itself went.
  return (
    <OverlayFrame
      title={trial ? '试跑结果' : '自动化执行结果'}
      width={batch ? 600 : 520}
      closeLabel="关闭执行结果"
      onClose={onClose}
      footer={footer.length > 0 && footer}
    >
      <Stack spacing={2}>
        <Stack direction="row" spacing={1.5} sx={{ alignItems: 'center' }}>
          {marks[tone]}
          <Box sx={{ minWidth: 0 }}>
            <Typography variant="h3">{trial ? '自动化技能已保存' : title}</Typography>
            <Note>{`技能 · ${skill.name || '自动化技能'}`}</Note>
          </Box>
        </Stack>
        {message && (
          <Typography color={tone === 'error' ? 'error' : 'textSecondary'} sx={{ overflowWrap: 'anywhere' }}>
            {message}
          </Typography>
        )}
        {finalUrl && <Note>{`最后的页面：${finalUrl}`}</Note>}
        {batch && <BatchRounds batch={batch} />}
        {artifacts.length > 0 && !onThisDevice && (
          <NoticeAlert severity="info">{`产出物保存在设备“${executionDevice?.name || '原执行设备'}”中，请到该设备查看。`}</NoticeAlert>
        )}
        {artifacts.length > 0 && <ArtifactList artifacts={artifacts} onThisDevice={onThisDevice} />}
        {permissionNotices[permission] && <NoticeAlert severity="info">{permissionNotices[permission]}</NoticeAlert>}
        {actionError && <NoticeAlert severity="error">{actionError}</NoticeAlert>}
      </Stack>
    </OverlayFrame>
  );
}

/** A sheet can have thousands of rounds, so they are drawn as far as the user scrolls. */
const roundsAtOnce = 100;

/**
 * Lists the rounds of a batch under a line of totals. Every field of a round may be missing, so
 * each has a fallback, such as the place in the list for a missing index.
 */
function BatchRounds({ batch }: { batch: SkillBatchOutcome }) {
  const items = listOf<Partial<SkillBatchItem>>(batch.items);
  const [drawn, setDrawn] = useState(roundsAtOnce);
  // The distance is measured from the top of the visible part. At a height of 210 pixels, 100 more
  // rounds are added once fewer than 630 remain, which is about two heights below what is seen.
  const drawMore = ({ currentTarget: { scrollTop, clientHeight, scrollHeight } }: React.UIEvent) => {
    if (drawn < items.length && scrollHeight - scrollTop < 3 * clientHeight) setDrawn(drawn + roundsAtOnce);
  };
  const [failed, unconfirmed] = [count(batch.failed), count(batch.unconfirmed)];
  const endOf = ({ ok, unconfirmed, notBegun }: Partial<SkillBatchItem>) => {
    // `ok` is asked first, so `unconfirmed` matters only for a round that went through, and
    // `notBegun` only for one that didn't. Plain success has no colour of its own.
    if (ok) return unconfirmed ? { word: '待确认', color: 'warning' } : { word: '执行成功' };
    return notBegun ? { word: '没有执行', color: 'textSecondary' } : { word: '执行失败', color: 'error' };
  };
  // The heading takes the larger of the reported total and the list's length, so 12 items with a
  // missing total still read as 12 rounds. Under each round stands its error or note, else that it
  // hadn't begun, else its count of steps and files.
  return (
    <Box sx={panelFrame}>
      <Stack direction="row" spacing={0.5} sx={{ alignItems: 'baseline', px: 1.5, py: 1 }}>
        <Typography
          variant="subtitle2"
          component="h3"
          sx={{ flex: 1 }}
        >{`批量执行 · ${Math.max(count(batch.total), items.length)} 轮`}</Typography>
        <Typography color="success">{`${count(batch.succeeded)} 轮成功`}</Typography>
        {unconfirmed > 0 && <Typography color="warning">{`· ${unconfirmed} 轮待确认`}</Typography>}
        {failed > 0 && <Typography color="error">{`· ${failed} 轮失败`}</Typography>}
      </Stack>
      <Box tabIndex={0} onScroll={drawMore} sx={{ maxHeight: 210, overflowY: 'auto', px: 1.5, pb: 1 }}>
        {items.slice(0, drawn).map((item, place) => (
          <Box key={place} sx={{ py: 0.5 }}>
            <Typography color={endOf(item).color}>
              {`第 ${item.index ?? place + 1} 轮 · ${item.label ? `${item.label} · ` : ''}${endOf(item).word}`}
            </Typography>
            <Note>
              {textOf(item.error || item.note).trim() ||
                (item.notBegun && '停止时还没有开始') ||
                `已完成 ${count(item.completedSteps)} 个步骤${count(item.artifactCount) > 0 ? `，产生 ${item.artifactCount} 个文件` : ''}`}
            </Note>
          </Box>
        ))}
      </Box>
    </Box>
  );
}
