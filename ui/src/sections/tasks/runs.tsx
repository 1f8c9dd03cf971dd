import { useState } from 'react';
import { type ScheduledRun, type ScheduledTask, scheduledTaskApi } from '../../api/tasks';
import {
  activateOnEnterOrSpace,
  Box,
  Button,
  brandColor,
  Chip,
  fontSizes,
  formatBeijingMinute,
  OverlayFrame,
  oneLine,
  panelRadius,
  readPage,
  SideDrawer,
  Spinner,
  ToneChip,
  uiColors,
  useLedger,
  useRecord,
} from '../../kit';
import { MarkdownMessage, summaryLine } from '../../shared/thread';
import { listOptions, PagedList, scheduledData, scheduledRunStatusStyles } from './scheduledLists';

interface OpensSessions {
  onOpenSession?(sessionId: string): void;
}

const drawerOptions = listOptions<ScheduledRun>(run => run.status, '加载记录失败');

export function TaskRunsDrawer({ task, onClose, onOpenSession }: OpensSessions & { task: ScheduledTask; onClose(): void }) {
  const runs = useLedger(
    scheduledData,
    ({ page, pageSize }) => scheduledTaskApi.get(task.id, page, pageSize).then(answer => readPage(answer, 'runs')),
    {},
    drawerOptions,
  );
  return (
    <SideDrawer open title="执行记录" subtitle={task.title} onClose={onClose}>
      <PagedList ledger={runs} empty={{ text: '暂无执行记录' }}>
        <RunCards runs={runs.rows} onOpenSession={onOpenSession} />
      </PagedList>
    </SideDrawer>
  );
}

/** Cards that open their run. The open run follows the list, so that it shows its result as soon as there is one. */
export function RunCards({ runs, withTitles, onOpenSession }: OpensSessions & { runs: ScheduledRun[]; withTitles?: boolean }) {
  const [opened, setOpened] = useState<ScheduledRun>();
  const shown = runs.find(({ id }) => id === opened?.id) ?? opened;
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1 }}>
      {runs.map(run => (
        <ScheduledRunCard key={run.id} run={run} withTitle={withTitles} onOpen={() => setOpened(run)} />
      ))}
      {shown && <ScheduledRunDialog run={shown} onOpenSession={onOpenSession} onClose={() => setOpened(undefined)} />}
    </Box>
  );
}

function ScheduledRunCard({ run, withTitle, onOpen }: { run: ScheduledRun; withTitle?: boolean; onOpen(): void }) {
  const line = run.status === 'running' ? '正在执行…' : summaryLine(run.summary);
  return (
    <Box
      role="button"
      tabIndex={0}
      onClick={onOpen}
      onKeyDown={activateOnEnterOrSpace}
      sx={{
        px: 2,
        py: 1.5,
        cursor: 'pointer',
        border: `1px solid ${uiColors.border}`,
        borderRadius: panelRadius,
        backgroundColor: uiColors.surface,
        '&:hover': { borderColor: brandColor.main },
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <ToneChip table={scheduledRunStatusStyles} code={run.status} />
        {withTitle && <Box sx={{ ...oneLine, fontWeight: 600 }}>{run.taskTitle || '（已删除任务）'}</Box>}
        <Box sx={{ ml: 'auto', flexShrink: 0, fontSize: fontSizes.caption, color: uiColors.muted }}>
          {formatBeijingMinute(run.createdAt)}
        </Box>
        <Chip variant="outlined" label={run.triggerType === 'manual' ? '手动' : '定时'} />
      </Box>
      {line && <Box sx={{ ...oneLine, mt: 0.75, color: uiColors.muted }}>{line}</Box>}
    </Box>
  );
}

function ScheduledRunDialog({ run, onClose, onOpenSession }: OpensSessions & { run: ScheduledRun; onClose(): void }) {
  const running = run.status === 'running';
  const fetched = useRecord('scheduled-run-content', running || run.summary ? undefined : run.id, id => scheduledTaskApi.getRunContent(id));
  const content = run.summary || fetched.value?.content;
  const { sessionId } = run;
  return (
    <OverlayFrame
      width={720}
      title={run.taskTitle || '执行记录'}
      status={<ToneChip table={scheduledRunStatusStyles} code={run.status} />}
      subtitle={`${formatBeijingMinute(run.createdAt)} · ${run.triggerType === 'manual' ? '手动触发' : '定时触发'}`}
      closeLabel="关闭"
      onClose={onClose}
      footer={
        <>
          <Button color="inherit" onClick={onClose}>
            关闭
          </Button>
          {sessionId && onOpenSession && (
            <Button variant="contained" onClick={() => onOpenSession(sessionId)}>
              查看 AI 会话
            </Button>
          )}
        </>
      }
    >
      {running || fetched.loading ? (
        <Box role="status" sx={{ display: 'flex', alignItems: 'center', gap: 1, color: uiColors.muted }}>
          <Spinner placement="inline" aria-hidden />
          {running ? '正在执行，请稍候…' : '加载内容…'}
        </Box>
      ) : (
        <Box data-selectable="">
          {content && run.status === 'success' ? (
            <MarkdownMessage content={content} />
          ) : (
            <Box sx={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere', color: uiColors.muted }}>{content || '无内容'}</Box>
          )}
        </Box>
      )}
    </OverlayFrame>
  );
}
