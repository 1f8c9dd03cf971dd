/*
 * Lets the user choose employees from a searchable list narrowed by scope, and hands the ids with
 * their details to the caller. `Picker` holds the scope and the search text, which
 * `useEmployeeList` turns into items, while `useEmployeeChoice` keeps the selection apart from
 * that list, so it survives a change of scope or search. One test, `isChoosable`, built from the
 * excluded ids and the allowed statuses, governs clicks, preset and footer alike. On confirming, a
 * preset that hasn't arrived is loaded first, then the caller is awaited, and the recent choices
 * are saved last.
 */
import Avatar from '@mui/material/Avatar';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Chip from '@mui/material/Chip';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ReactNode, useEffect, useState } from 'react';
import { type EmploymentStatus, enterpriseApi } from '../../api';
import { sentenceOf } from '../data/errorTexts';
import { useLatest } from '../data/useLatest';
import { CloseIcon } from '../icons';
import { activateOnEnterOrSpace } from '../input/activateOnEnterOrSpace';
import { listEntry, listFocus } from '../input/listFocus';
import { cleanTokens, EmptyState, LoadFailure, NoticeAlert, RegionalLoading, radii, Spinner, toast, uiColors } from '../layout';
import { DialogButtons } from '../overlay/DialogButtons';
import { OverlayFrame } from '../overlay/OverlayFrame';
import { confirm as ask } from '../overlay/questions';
import { EmployeeScopePanel, scopeTitle, useEmployeeScopes } from './EmployeeScopePanel';
import { MemberAvatar } from './MemberAvatar';
import { toggleChoice } from './memberPicking';
import { uniqueIds } from './members';
import { PickerSearch } from './PickerSearch';
import { PickMark } from './PickMark';
import { useConfirmation } from './useConfirmation';
import { type EmployeePickerItem, type EmployeeScope, type EmployeeSource, useEmployeeList } from './useEmployeeList';

interface EmployeePickerDialogProps {
  open: boolean;
  title?: string;
  multiple?: boolean;
  /**
   * The starting choice. New contents reset the selection, while a new array with the same
   * contents leaves it alone. With `multiple` off, the first id alone is used.
   */
  idList?: string[];
  /** Shown, but not selectable. */
  excludeEmployeeIds?: string[];
  /**
   * Omitted or empty means that any status is allowed.
   */
  allowedEmploymentStatuses?: EmploymentStatus[];
  source?: EmployeeSource;
  /** The last one of those in `idList` can be taken out too. */
  mayBeEmpty?: boolean;
  onClose(): void;
  /** The dialog awaits this; the caller closes the dialog. */
  onConfirm(ids: string[], items: EmployeePickerItem[]): unknown;
}

/**
 * Caps the excluded ids and the preset of a multiple choice, in both cases after `uniqueIds` has
 * run.
 */
const maxIds = 200;
const recentIds = 20;
const shownAvatars = 8;
const searchPauseMs = 300;

/** Picks employee archive records, which are not sign-in accounts. */
export function EmployeePickerDialog({ open, ...props }: EmployeePickerDialogProps) {
  // `Picker` is mounted while `open` holds, so closing throws away scope, search and selection,
  // and the next opening starts from `idList` again.
  return open && <Picker {...props} />;
}

function Picker({
  title = '选择员工',
  multiple = true,
  idList = [],
  excludeEmployeeIds = [],
  allowedEmploymentStatuses = [],
  source = enterpriseApi,
  mayBeEmpty = false,
  onClose,
  onConfirm,
}: Omit<EmployeePickerDialogProps, 'open'>) {
  const excluded = uniqueIds(excludeEmployeeIds).slice(0, maxIds);
  const statuses = [...new Set(allowedEmploymentStatuses)];
  // An empty list sets no limit; without the length test it would rule out everybody.
  const hasStatus = (item: EmployeePickerItem) => !statuses.length || statuses.includes(item.employmentStatus);
  const isExcluded = (item: EmployeePickerItem) => excluded.includes(item.id);
  const isChoosable = (item: EmployeePickerItem) => !isExcluded(item) && hasStatus(item);

  const [scope, setScope] = useState<EmployeeScope>({ kind: 'all' });
  const [search, setSearch] = useState('');
  const keyword = usePaused(search.trim(), searchPauseMs);
  const scopes = useEmployeeScopes(source);
  // Excluded employees pass whatever their status, so they stay visible as disabled cards. Others
  // with a status that isn't allowed are left out: with `['intern']` allowed, a resigned employee
  // is listed if excluded and hidden otherwise.
  const list = useEmployeeList(source, scope, keyword, item => isExcluded(item) || hasStatus(item));
  // `rules` is text because `excluded` and `statuses` are new arrays on each render, which would
  // restart the effect that depends on them. Excluded ids a and b with the status intern give
  // `a,b|intern`, which changes only with the contents.
  const { chosen, known, dropped, toggle, complete, hasPreset, retryPreset } = useEmployeeChoice({
    source,
    multiple,
    preset: uniqueIds(idList).slice(0, multiple ? maxIds : 1),
    isChoosable,
    rules: `${excluded}|${statuses}`,
  });
  const { busy: submitting, confirm } = useConfirmation('提交员工选择失败');
  // An empty selection can be confirmed only once the preset has been loaded; before that, it
  // would wipe out employees the user hasn't been shown. With no `idList`, `hasPreset` stays
  // false, so at least one choice is needed even with `mayBeEmpty`.
  const isComplete = chosen.length > 0 || (mayBeEmpty && hasPreset);
  // Keeps the order of selection. The filter runs again because after a change of rules there is
  // one render in which the old choice is still in place, before the effect resets it.
  const itemsOf = (choice: EmployeeChoice) => choice.chosen.flatMap(id => choice.known.get(id) ?? []).filter(isChoosable);

  // The order matters: a failure in `complete` or `onConfirm` ends the method before the recents
  // are written, so a choice that wasn't accepted is not remembered.
  async function submit() {
    const all = await complete();
    await onConfirm(all.chosen, itemsOf(all));
    try {
      // Takes the end of the list, the latest choices: of 25 ids, the 6th to the 25th are saved;
      // of 3, all. By now the caller has accepted the choice, so a failure here gives a warning
      // and doesn't reject the submission.
      await source.saveEmployeePickerRecents(all.chosen.slice(-recentIds));
    } catch (failure) {
      toast.warning(`员工已选择，但最近选择记录保存失败：${sentenceOf(failure, '请稍后再试')}`);
    }
  }

  // Also retries the preset, as the same outage may have stopped both it and the list.
  function reload() {
    retryPreset();
    return Promise.all([scopes.reload(), list.reload()]);
  }
  const clearRecents = () =>
    ask(
      { title: '清空最近选择', message: '清空后无法在最近选择中恢复这些记录，但不会删除员工档案。', confirmText: '确认清空', danger: true },
      async () => {
        try {
          await source.clearEmployeePickerRecents();
        } catch (failure) {
          // Rethrown so that the promise given to `ask` rejects; swallowing it would make a failed
          // clearing look like a success.
          throw new Error(sentenceOf(failure, '清空最近选择失败'));
        }
        // Brings the count and the list up to date. It isn't awaited, so a slow refresh doesn't
        // delay the message about a clearing that has already succeeded.
        void reload();
        toast.success('最近选择已清空');
      },
    );

  return (
    <OverlayFrame
      title={title}
      subtitle={multiple ? '可多选' : '单选'}
      width={1000}
      height={720}
      fullScreenBelow="md"
      flush
      busy={submitting}
      onClose={onClose}
      footer={close => (
        <>
          <ChosenEmployees items={itemsOf({ chosen, known })} onRemove={toggle} />
          <Typography color="textSecondary" sx={{ flex: 1 }}>
            已选 {chosen.length} 人
          </Typography>
          <DialogButtons busy={submitting} disabled={!isComplete} onCancel={close} onConfirm={() => confirm(submit)}>
            {submitting ? '提交中…' : '确定'}
          </DialogButtons>
        </>
      )}
    >
      <Box sx={{ flex: 1, minWidth: 0, display: 'flex', flexDirection: { xs: 'column', md: 'row' } }}>
        <EmployeeScopePanel
          scopes={scopes}
          scope={scope}
          offersResigned={!statuses.length || statuses.includes('resigned')}
          onChange={setScope}
          onClearRecents={clearRecents}
        />
        <Box sx={{ flex: 1, minWidth: 0, minHeight: 0, display: 'flex', flexDirection: 'column', px: 2, pt: 2 }}>
          <PickerSearch autoFocus placeholder="搜索姓名、别名、工号、部门或职位" value={search} onChange={setSearch} />
          {dropped > 0 && (
            <NoticeAlert severity="warning" colorMode="semantic" sx={{ mt: 1.5 }}>
              有 {dropped} 个默认员工在当前团队中不可用，已自动忽略。
            </NoticeAlert>
          )}
          <EmployeeCards list={list} label={scopeTitle(scope, scopes.departments)} isRecent={scope.kind === 'recent'} onReload={reload}>
            {(item, isFirst) => (
              <EmployeeCard
                key={item.id}
                item={item}
                first={isFirst}
                chosen={isChoosable(item) && chosen.includes(item.id)}
                excluded={isExcluded(item)}
                choosable={isChoosable(item)}
                onToggle={() => toggle(item)}
              />
            )}
          </EmployeeCards>
        </Box>
      </Box>
    </OverlayFrame>
  );
}

/** The text, updated once typing has paused. */
function usePaused(text: string, pauseMs: number): string {
  // The first value is taken over without a pause.
  const [paused, setPaused] = useState(text);
  useEffect(() => {
    // A further change within the pause clears this timer. With 300 ms, typing "a" at 0 and "ab"
    // at 200 skips "a" and returns "ab" at about 500.
    const timer = setTimeout(() => setPaused(text), pauseMs);
    return () => clearTimeout(timer);
  }, [text, pauseMs]);
  return paused;
}

interface EmployeeChoice {
  chosen: string[];
  /**
   * Details by id. Employees taken out again stay in here, so being in this map doesn't mean being
   * chosen; `chosen` decides that.
   */
  known: ReadonlyMap<string, EmployeePickerItem>;
}
/**
 * Shared by all resets, so its map must not be changed in place; the updates below copy the map
 * instead.
 */
const nobody: EmployeeChoice = { chosen: [], known: new Map() };

/** The selected employees in selection order, starting from ids whose details must still be loaded. */
function useEmployeeChoice({
  source,
  multiple,
  preset,
  isChoosable,
  rules,
}: {
  source: EmployeeSource;
  multiple: boolean;
  preset: string[];
  isChoosable(item: EmployeePickerItem): boolean;
  rules: string;
}) {
  const [choice, setChoice] = useState(nobody);
  const [dropped, setDropped] = useState(0);
  const [hasPreset, setHasPreset] = useState(false);
  const [attempt, setAttempt] = useState(0);
  // `isChoosable` is a new function on each render. Reading it through this holder gives the async
  // load the current one without making it a dependency of the effect.
  const latest = useLatest({ source, isChoosable, preset });
  // Compares the preset by contents rather than by array identity. An empty preset gives an empty
  // string, which the checks below treat as nothing to load.
  const ids = preset.join('\n');

  async function loadPreset() {
    const answer = await latest.current.source.resolveEmployeePickerItems(latest.current.preset);
    const usable = answer.items.filter(latest.current.isChoosable);
    // Counts ids the server couldn't supply plus those the rules refuse. If 5 ids bring 3 items
    // and 2 unavailable, and one item is excluded, that is 2 + 3 - 2 = 3.
    return { usable, dropped: answer.unavailableCount + answer.items.length - usable.length };
  }
  /** The given employees, and what was chosen before they were there. */
  const joined = (usable: EmployeePickerItem[], { chosen, known }: EmployeeChoice): EmployeeChoice => ({
    chosen: multiple || chosen.length === 0 ? uniqueIds([...usable.map(({ id }) => id), ...chosen]) : chosen,
    known: new Map([...usable.map(item => [item.id, item] as const), ...known]),
  });

  // Changed rules reapply the preset.
  useEffect(() => {
    // Cleared by the cleanup below, so an answer for an earlier preset, or one arriving after
    // closing, can't overwrite the current choice.
    let current = true;
    // Clicks made so far are dropped as well, since they may break the new rules.
    setChoice(nobody);
    setDropped(0);
    setHasPreset(false);
    if (!ids) return;
    const resolve = async () => {
      try {
        const { usable, dropped } = await loadPreset();
        if (!current) return;
        // Merges with the state at that moment, because the user may have clicked during loading.
        // For multiple choice, preset a and b with a clicked c become a, b, c. For single choice,
        // an employee clicked meanwhile wins over the preset.
        setChoice(choice => joined(usable, choice));
        setDropped(dropped);
        setHasPreset(true);
      } catch (failure) {
        // `hasPreset` stays false here, which is what `complete` and `retryPreset` go by to load
        // again.
        if (current) toast.error(sentenceOf(failure, '默认员工加载失败'));
      }
    };
    void resolve();
    return () => {
      current = false;
    };
  }, [ids, multiple, rules, attempt]);

  return {
    ...choice,
    dropped,
    /** The given employees have been loaded. */
    hasPreset,
    /** All that is chosen. Those given are loaded first if they aren't there yet, since what is confirmed replaces them. */
    async complete(): Promise<EmployeeChoice> {
      // A single choice needs no loading, since the clicked employee replaces the preset anyway.
      if (!ids || hasPreset || !multiple) return choice;
      try {
        // If a and b failed to load and the user picked c, this yields a, b, c; passing on c alone
        // would remove the other two. The merged choice is returned without being put into the
        // state.
        return joined((await loadPreset()).usable, choice);
      } catch (failure) {
        // Ends the submission before `onConfirm`, so an incomplete selection isn't passed on.
        throw new Error(sentenceOf(failure, '默认员工加载失败'));
      }
    },
    /** Loads the given employees again if that has failed. */
    retryPreset() {
      // Raising `attempt` runs the effect, which begins by emptying the selection. Hence the check
      // that nothing is chosen; otherwise a reload of the list would discard the user's clicks.
      if (ids && !hasPreset && choice.chosen.length === 0) setAttempt(attempt + 1);
    },
    toggle(item: EmployeePickerItem) {
      if (!isChoosable(item)) return;
      // In single mode, clicking the chosen employee clears the choice. The item is stored along
      // with its id, so the footer can show it after the list has moved on to another scope.
      setChoice(({ chosen, known }) => ({
        chosen: !multiple && chosen.includes(item.id) ? [] : toggleChoice(chosen, item.id, multiple),
        known: new Map([...known, [item.id, item]]),
      }));
    },
  };
}

interface EmployeeCardsProps {
  list: ReturnType<typeof useEmployeeList>;
  label: string;
  /** The list shows the employees chosen last. */
  isRecent: boolean;
  onReload(): unknown;
  children(item: EmployeePickerItem, isFirst: boolean): ReactNode;
}

/**
 * The order of the cases matters. An empty list with `hasMore` still offers the button, so
 * employees further on can be reached, and a failure takes over the area only when there is
 * nothing to show.
 */
function EmployeeCards({ list, label, isRecent, onReload, children }: EmployeeCardsProps) {
  return (
    <Box role="group" aria-label={label} {...listFocus} sx={{ flex: 1, minHeight: 0, overflowY: 'auto', mt: 1.5, pb: 2 }}>
      {list.loading === 'first' ? (
        <RegionalLoading />
      ) : list.items.length || list.hasMore ? (
        <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1 }}>
          {list.items.map((item, index) => children(item, index === 0))}
          {list.hasMore && (
            <Button variant="text" disabled={!!list.loading} onClick={() => void list.loadMore()}>
              {list.loading && <Spinner placement="inline" sx={{ mr: 1 }} />}
              加载更多
            </Button>
          )}
        </Box>
      ) : list.failed ? (
        <LoadFailure onReload={onReload} />
      ) : isRecent ? (
        <EmptyState title="暂无最近选择" description="成功确认选择员工后，会显示在这里。" />
      ) : (
        <EmptyState title="没有找到员工" description="请更换搜索条件或选择其他部门。" />
      )}
    </Box>
  );
}

/**
 * A status without an entry gets no chip.
 */
const statusChips: Partial<Record<EmploymentStatus, string>> = { resigned: '已离职', intern: '实习' };

/**
 * A `Box` doesn't react to keys by itself, hence the key handler beside `onClick`. Cards out of
 * view are skipped in rendering by `contentVisibility`, with 62px as the assumed height until they
 * have been drawn, which keeps long lists quick to scroll.
 */
function EmployeeCard({
  item,
  first,
  chosen,
  excluded,
  choosable,
  onToggle,
}: {
  item: EmployeePickerItem;
  first: boolean;
  chosen: boolean;
  excluded: boolean;
  choosable: boolean;
  onToggle(): void;
}) {
  const status = statusChips[item.employmentStatus];
  return (
    <Box
      role="checkbox"
      aria-checked={chosen}
      aria-disabled={!choosable}
      aria-label={`${chosen ? '取消选择' : '选择'}${item.realName}`}
      {...listEntry(first)}
      data-excluded-employee={excluded ? '' : undefined}
      onClick={() => choosable && onToggle()}
      onKeyDown={activateOnEnterOrSpace}
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1.25,
        p: 1,
        border: `1px ${choosable ? 'solid' : 'dashed'} ${chosen ? 'var(--qwui-action)' : uiColors.border}`,
        borderRadius: `${radii.panel}px`,
        backgroundColor: chosen ? cleanTokens.color.brandSoft : cleanTokens.color.surface,
        cursor: choosable ? 'pointer' : 'not-allowed',
        contentVisibility: 'auto',
        containIntrinsicSize: 'auto 62px',
        '&:focus-visible': { outlineOffset: -2 },
      }}
    >
      <PickMark picked={chosen} disabled={!choosable} />
      <MemberAvatar name={item.realName} url={item.avatarUrl} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, minWidth: 0 }}>
          <Typography noWrap sx={{ fontWeight: 600 }}>
            {item.realName}
          </Typography>
          {item.aliasName && <Chip variant="outlined" label={item.aliasName} sx={{ maxWidth: 120 }} />}
          {status && <Chip label={status} color={item.employmentStatus === 'intern' ? 'info' : 'default'} />}
          {excluded && <Chip variant="outlined" label="当前员工不可选择" />}
        </Box>
        <Typography variant="caption" color="textSecondary" component="div" noWrap>
          {[item.employeeNo, item.positionName, item.departmentName].filter(Boolean).join(' · ') || '暂无任职信息'}
        </Typography>
      </Box>
      <Typography variant="caption" color="textSecondary">
        {item.jobLevel}
      </Typography>
    </Box>
  );
}

function ChosenEmployees({ items, onRemove }: { items: EmployeePickerItem[]; onRemove(item: EmployeePickerItem): void }) {
  // With 11 employees, 8 avatars and "+3" are shown; with 8 or fewer this is zero or below and the
  // counter is left out.
  const rest = items.length - shownAvatars;
  return (
    <Box sx={{ display: 'flex', '& > * + *': { ml: -0.75 } }}>
      {items.slice(0, shownAvatars).map(item => (
        <Tooltip key={item.id} title={`${item.realName} · 点击移除`} describeChild>
          <Box sx={{ position: 'relative', '&:hover > button, & > button:focus-visible': { opacity: 1 }, '&:hover': { zIndex: 1 } }}>
            <MemberAvatar name={item.realName} url={item.avatarUrl} size={28} />
            <IconButton
              aria-label={`移除${item.realName}`}
              onClick={() => onRemove(item)}
              sx={{
                position: 'absolute',
                inset: 0,
                p: 0,
                opacity: 0,
                borderRadius: '50%',
                color: uiColors.surface,
                backgroundColor: 'rgba(31, 41, 55, 0.72)',
                '&:hover': { backgroundColor: 'rgba(31, 41, 55, 0.82)' },
              }}
            >
              <CloseIcon sx={{ fontSize: 16 }} />
            </IconButton>
          </Box>
        </Tooltip>
      ))}
      {rest > 0 && (
        <Avatar sx={{ width: 28, height: 28, fontSize: 12, color: uiColors.muted, backgroundColor: uiColors.border }}>+{rest}</Avatar>
      )}
    </Box>
  );
}
