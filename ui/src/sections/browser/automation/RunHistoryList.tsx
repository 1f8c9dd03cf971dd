/*
 * Shows automation runs as a filtered, paged list and opens a single run's result in a panel. The
 * rows come from useRunHistory, while the parent owns the chosen filter and receives the counts
 * that RunHistoryFilter can show on its buttons. An edit or repeat started in the panel first
 * loads the skill by its id, then hands it to a parent callback together with the run's result. If
 * that load fails, the panel stays open and shows the message.
 */
import { type RefObject, useEffect, useState } from 'react';
import { automationApi, type BrowserSkill } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import {
  Box,
  Button,
  cleanTokens,
  EmptyState,
  errorMessageOf,
  LoadMoreSentinel,
  NoticeAlert,
  oneLine,
  RegionalLoading,
  Stack,
  statusTones,
  ToggleButton,
  ToggleButtonGroup,
  Typography,
  uiColors,
} from '../../../kit';
import { panelFrame } from '../editor/panels';
import { RunStatusChip } from '../run/RunCard';
import { RunResultPanel } from '../run/RunResultPanel';
import { runStatusLook } from '../run/runStatuses';
import { matchesRunFilter, type RunCounts, type RunFilter, type RunHistoryItem, runFilters, withLaterRuns } from './runHistory';
import { formatRunTime } from './skillTexts';
import { useRunHistory } from './useRunHistory';

/**
 * The key order of runFilters matters: RunHistoryList takes its counts apart by position as all,
 * running, success, attention. Another order would put the numbers on the wrong buttons.
 */
const filters = Object.keys(runFilters) as RunFilter[];

export function RunHistoryFilter({
  value,
  summary,
  onChange,
}: {
  value: RunFilter;
  /**
   * A missing summary or a count of 0 leaves the bare label; a count of 3 adds " 3" to it.
   */
  summary?: RunCounts;
  onChange(value: RunFilter): void;
}) {
  // An exclusive ToggleButtonGroup reports null when the selected button is clicked again.
  // Dropping that null keeps one filter chosen.
  return (
    <ToggleButtonGroup exclusive size="small" aria-label="筛选执行记录" value={value} onChange={(_, next) => next && onChange(next)}>
      {filters.map(filter => (
        <ToggleButton key={filter} value={filter} sx={{ px: 1.5, py: 0.25 }}>
          {summary?.[filter] ? `${runFilters[filter]} ${summary[filter]}` : runFilters[filter]}
        </ToggleButton>
      ))}
    </ToggleButtonGroup>
  );
}

interface RunHistoryListProps {
  /**
   * While this is false, the sentinel at the end of the list is told there is nothing more to
   * load, so scrolling fetches no further page.
   */
  active: boolean;
  filter: RunFilter;
  /**
   * The element that scrolls around the list; the sentinel uses it as its root to notice that the
   * end is near.
   */
  scrollRegion: RefObject<HTMLElement | null>;
  onFilterChange(filter: RunFilter): void;
  /**
   * Pass a function that keeps its identity between renders. The effect that calls it depends on
   * it, so a new function on each render, combined with a state update in the parent, would loop.
   */
  onSummaryChange(summary: RunCounts): void;
  onManualEdit(skill: BrowserSkill): void;
  onAiEdit(skill: BrowserSkill, result: RunHistoryItem['result']): void;
  /** Runs the batch rows again that failed, or the ones that weren't reached. */
  onRepeat(skill: BrowserSkill, result: RunHistoryItem['result'], unreached: boolean): void;
}

export function RunHistoryList({
  active,
  filter,
  scrollRegion,
  onFilterChange,
  onSummaryChange,
  onManualEdit,
  onAiEdit,
  onRepeat,
}: RunHistoryListProps) {
  const { items, error, paging, reload, loadMore } = useRunHistory(active);
  // Holds the run as it was when opened, so new items from the hook don't change the open panel.
  // The action error sits in the same object and therefore disappears when the panel closes.
  const [viewed, setViewed] = useState<RunHistoryItem & { actionError?: string }>();
  // Counts cover the items the hook has returned so far, not a total from the server, so they can
  // grow as pages load. Before the first load each of them is 0.
  const [all, running, success, attention] = filters.map(each => items?.filter(item => matchesRunFilter(item, each)).length ?? 0);
  // Depends on the four numbers, because a summary object built during rendering would be new each
  // time and rerun the effect. It has to stand above the loading return, since React needs the
  // same hooks on every render.
  useEffect(() => onSummaryChange({ all, running, success, attention }), [all, running, success, attention, onSummaryChange]);
  if (!items) return <RegionalLoading />;

  // Fetches the skill because the callbacks need a full BrowserSkill, which the panel's id and
  // name don't supply. The purpose decides how the skill is requested: edits include the draft,
  // repeats ask for a manual run. The panel closes after take has been called without an error.
  async function handOver(item: RunHistoryItem, take: typeof onAiEdit, purpose: { includeDraft: true } | { manualRun: true }) {
    try {
      take(await automationApi.getBrowserSkill(item.skillId, purpose), item.result);
      setViewed(undefined);
    } catch (failure) {
      // The user may have closed the panel during the request. Keeping undefined as it is stops a
      // late failure from opening it again.
      setViewed(shown => shown && { ...shown, actionError: errorMessageOf(failure, '获取技能失败') });
    }
  }
  // Gives the panel a handler if at least one batch row still has its values, and undefined
  // otherwise, also for a run without a batch. Without values there would be nothing to fill in
  // again.
  const repeats = (item: RunHistoryItem, unreached: boolean) =>
    item.result.batch?.items?.some(({ values }) => values)
      ? () => handOver(item, (skill, result) => onRepeat(skill, result, unreached), { manualRun: true })
      : undefined;
  const shown = items.filter(item => matchesRunFilter(item, filter));
  // The two empty states exclude each other: no items and no error means nothing has run, while
  // items that all miss the filter offer the way back to 'all'. With an error and no items neither
  // shows, so a failed load isn't presented as an empty history.
  return (
    <>
      {error && (
        <NoticeAlert severity="error" sx={{ mb: 1.5 }} action={<Button onClick={reload}>重新加载</Button>}>
          {error}
        </NoticeAlert>
      )}
      {items.length === 0 && !error && <EmptyState title="还没有执行记录" description="运行自动化后，进行中和历史结果都会显示在这里" />}
      {items.length > 0 && shown.length === 0 && (
        <EmptyState title="没有符合条件的记录" action={<Button onClick={() => onFilterChange('all')}>查看全部记录</Button>} />
      )}
      {shown.length > 0 && (
        <Box component="ul" aria-label="自动化执行记录" sx={{ ...panelFrame, m: 0, p: 0, overflow: 'hidden' }}>
          {shown.map(item => (
            <HistoryRow key={item.key} item={item} onView={() => setViewed(withLaterRuns(item, items))} />
          ))}
        </Box>
      )}
      {paging.failed ? (
        <Button fullWidth onClick={loadMore}>
          下一页加载失败，点击重试
        </Button>
      ) : (
        <LoadMoreSentinel hasMore={active && paging.hasMore} loading={paging.loading} root={scrollRegion} margin={240} onLoad={loadMore} />
      )}
      {viewed && (
        <RunResultPanel
          value={{
            skill: { id: viewed.skillId, name: viewed.skillName },
            result: viewed.result,
            executionDevice: { name: viewed.deviceName, current: viewed.currentDevice },
          }}
          actionError={viewed.actionError}
          onClose={() => setViewed(undefined)}
          onViewSkill={() => setViewed(undefined)}
          onManualEdit={() => handOver(viewed, onManualEdit, { includeDraft: true })}
          onAiEdit={() => handOver(viewed, onAiEdit, { includeDraft: true })}
          onRetryFailed={repeats(viewed, false)}
          onContinue={repeats(viewed, true)}
        />
      )}
    </>
  );
}

/**
 * A running row offers its execution window, which is opened by taskId, so without that id it has
 * no button. A row that has ended offers its result instead.
 */
function HistoryRow({ item, onView }: { item: RunHistoryItem; onView(): void }) {
  const { status, skillName, detail, startedAt, finishedAt, running, currentDevice, deviceName, taskId } = item;
  const { dot, background } = runStatusLook(status);
  // The tooltip depends on length alone: a name of 24 characters gets one, a name of 23 doesn't,
  // whether or not the line is really cut. The halo around the dot and the tinted background mark
  // running rows.
  return (
    <Stack
      component="li"
      direction="row"
      spacing={1.5}
      sx={{
        alignItems: 'center',
        px: 2,
        py: 1.25,
        backgroundColor: running ? cleanTokens.color.brandSoft : undefined,
        '&:not(:first-of-type)': { borderTop: `1px solid ${uiColors.border}` },
      }}
    >
      <Box
        sx={{
          width: 8,
          height: 8,
          flexShrink: 0,
          borderRadius: '50%',
          backgroundColor: dot,
          boxShadow: running ? `0 0 0 4px ${background}` : undefined,
        }}
      />
      <Box sx={{ width: 68, flexShrink: 0 }}>
        <RunStatusChip status={status} />
      </Box>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography title={skillName.length >= 24 ? skillName : undefined} sx={{ ...oneLine, fontWeight: 500 }}>
          {skillName}
        </Typography>
        {detail && (
          <Typography variant="caption" component="p" color="textSecondary" sx={oneLine}>
            {detail}
          </Typography>
        )}
      </Box>
      <Typography
        variant="caption"
        color="textSecondary"
      >{`${formatRunTime(startedAt)}${finishedAt ? ` – ${formatRunTime(finishedAt)}` : ''}`}</Typography>
      <Typography
        variant="caption"
        title={currentDevice ? '任务在当前设备执行' : `产出物保存在设备“${deviceName}”`}
        sx={{ ...oneLine, width: 140, color: currentDevice ? uiColors.subtle : statusTones.accent.color }}
      >
        {currentDevice ? '此设备' : `设备：${deviceName}`}
      </Typography>
      <Box sx={{ width: 76, flexShrink: 0 }}>
        {running && taskId && <Button onClick={() => qiwu?.browser.showExecutionWindow(taskId)}>打开窗口</Button>}
        {!running && <Button onClick={onView}>查看结果</Button>}
      </Box>
    </Stack>
  );
}
