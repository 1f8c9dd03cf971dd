/*
 * Shows the skill library as a dialog or a full page, with the team's skills, a marketplace when
 * one is on offer, and the run history. `AutomationLibrary` holds the tab, the search, the filter
 * and the open dialog. Cards and history entries report actions to it, and it opens a dialog,
 * calls `useSkillActions` or passes them to the parent. Skills come page by page from
 * `automationApi`, schedules from the desktop bridge. A run is prepared first, gets its values in
 * `RunSkillDialog`, and leaves through `onRunPreparedSkill`.
 */
import { type ReactNode, type RefObject, useEffect, useRef, useState } from 'react';
import type { BrowserSkillSchedule } from '../../../../../common/bridge/browser';
import { automationApi, type BrowserSkill, type ReportedRunResult } from '../../../api/browser';
import { qiwu } from '../../../host/desktop';
import { onDemand } from '../../../host/onDemand';
import {
  Box,
  Button,
  EmptyState,
  Link,
  LoadMoreSentinel,
  NoticeAlert,
  OverlayFrame,
  RegionalLoading,
  SearchField,
  Stack,
  Tab,
  Tabs,
  Typography,
  uiColors,
  useFrozenView,
  useInfiniteList,
  useRecord,
} from '../../../kit';
import { PanelEmptyLine } from '../editor/panels';
import { undefinedValuesIn } from '../editor/valueUses';
import { RunSkillDialog } from '../run/RunSkillDialog';
import { type PendingRun, prepareRun } from '../run/runController';
import { rowsToRepeat } from '../run/runPlans';
import type { RunRequest } from '../run/runRows';
import { ManualCreateDialog, QuickCreateDialog, WelcomePanel } from './createDialogs';
import { ImportDialog } from './ImportDialog';
import { RunHistoryFilter, RunHistoryList } from './RunHistoryList';
import type { RunCounts, RunFilter } from './runHistory';
import { ScheduleDialog } from './ScheduleDialog';
import { ShareDialog } from './ShareDialog';
import { type SkillAction, SkillCard } from './SkillCard';
import { useSkillActions } from './useSkillActions';

/**
 * The editor module is imported on demand, so it adds nothing to the first load. Its named export
 * is wrapped as `default` for `onDemand`.
 */
const EmbeddedEditor = onDemand(async () => ({
  default: (await import('../editor/BrowserWorkflowEditorDialog')).BrowserWorkflowEditorDialog,
}));

type LibraryTab = 'enterprise' | 'platform' | 'history';
/**
 * One value describes the open dialog, so two cannot be open at once, and each kind carries
 * exactly the data it needs.
 */
type OpenDialog =
  | { kind: 'import' | 'manual' | 'quick' }
  | { kind: 'share' | 'schedule' | 'editor'; skill: BrowserSkill }
  | { kind: 'run'; run: PendingRun };

interface AutomationLibraryProps {
  presentation: 'dialog' | 'page';
  onClose(): void;
  onRunPreparedSkill(run: PendingRun, request: RunRequest): void;
  onAiEditSkill(skill: BrowserSkill, result?: ReportedRunResult): void;
  /**
   * Without it the toolbar has no quick create button. The welcome panel can still open the quick
   * dialog, whose record action then falls back to `onClose`.
   */
  onCreateAutomation?(): void;
  /** Switches from the dialog to the full page, where each run opens its own window. */
  onShowAsPage?(): void;
}

/**
 * The tab name doubles as the `source` of the request. The history tab has no such list, so
 * fetching is disabled there. The reset key is a JSON array, which keeps tab and search text apart
 * whatever the user types.
 */
function useSkillList(tab: LibraryTab, search: string) {
  const list = useInfiniteList({
    name: 'browser-skills',
    resetKey: JSON.stringify([tab, search]),
    errorMessage: '获取技能列表失败',
    report: 'caller',
    enabled: tab !== 'history',
    async fetchPage(page) {
      const { skills, hasMore, canManageAll, hasMarketplace } = await automationApi.listBrowserSkills({
        search,
        page,
        pageSize: 20,
        source: tab,
      });
      // The flags describe the whole response and not one skill, so they travel beside the items
      // as `extra`.
      return { items: skills, hasMore, extra: { canManageAll, hasMarketplace } };
    },
  });
  // Keep the flags of the last response while a new list loads, and on the history tab.
  const [offers, setOffers] = useState({ canManageAll: false, hasMarketplace: false });
  // Setting state during render makes React repeat this render at once. The identity check ends
  // that after one repeat, because `offers` is then the very object in `list.extra`. Comparing
  // with a newly built object here would loop.
  if (list.extra && list.extra !== offers) setOffers(list.extra);
  const { reload } = list;
  // A save in the desktop editor happens outside this component, so the list reloads on the
  // bridge's event. What `onWorkflowEditorSaved` returns becomes the effect's cleanup, which makes
  // a new subscription when `reload` changes.
  useEffect(() => qiwu?.browser.onWorkflowEditorSaved(() => void reload()), [reload]);
  return { ...list, ...offers };
}

/** Lists, runs and manages skills. It is mounted only while it is shown. */
export function AutomationLibrary(props: AutomationLibraryProps) {
  const { presentation, onClose, onAiEditSkill, onCreateAutomation } = props;
  const [tab, setTab] = useState<LibraryTab>('enterprise');
  const [search, setSearch] = useState('');
  const [filter, setFilter] = useState<RunFilter>('all');
  // Reported by `RunHistoryList` and handed to the filter in the toolbar, which is why it is kept
  // up here.
  const [counts, setCounts] = useState<RunCounts>();
  const [dialog, setDialog] = useState<OpenDialog>();
  // The scrolling box, shared with the lists so they can watch the scroll position within it and
  // not that of the window.
  const region = useRef<HTMLDivElement>(null);
  const list = useSkillList(tab, search);
  // A missing bridge and a failed request both end as an empty list, so the cards appear without
  // schedules and no error is shown.
  const schedules = useRecord('browser-schedules', 'all', async () => (await qiwu?.browser.scheduleList().catch(() => [])) ?? []);
  const actions = useSkillActions(schedules.reload);
  // When a response reports no marketplace, its tab button is not rendered, so the selection must
  // not stay on it. The flags of the last response remain during loading, so a search on that tab
  // does not cause this jump.
  if (tab === 'platform' && !list.hasMarketplace) setTab('enterprise');

  // Without the desktop bridge the editor opens inside the library. With it, the dialog closes
  // only if `openEditor` gave a truthy answer, so the user stays here after a failure. The full
  // page stays open in either case.
  async function edit(skill: BrowserSkill) {
    if (!qiwu) setDialog({ kind: 'editor', skill });
    else if ((await actions.openEditor(skill)) && presentation === 'dialog') onClose();
  }
  // The page has no browser to show a run in, so the run gets its own window.
  const prepare = (skill: BrowserSkill) => prepareRun(skill, presentation === 'page');
  // Prepares the skill afresh and then spreads the result of `rowsToRepeat` over it. That spread
  // must come last, so the repeated batch wins over the prepared values.
  function repeat(skill: BrowserSkill, { batch }: ReportedRunResult, unreached: boolean) {
    const run = prepare(skill);
    setDialog({ kind: 'run', run: { ...run, ...rowsToRepeat(batch, unreached, run.fields) } });
  }
  // The `Record` type makes the compiler demand an entry for each `SkillAction`, so a new action
  // cannot be forgotten here.
  const skillActions: Record<SkillAction, (skill: BrowserSkill) => unknown> = {
    run: skill => setDialog({ kind: 'run', run: prepare(skill) }),
    edit,
    // From a card there is no run result to hand over. The history list gets `onAiEditSkill`
    // directly and can pass one.
    aiEdit: skill => onAiEditSkill(skill),
    toggle: actions.toggle,
    share: skill => setDialog({ kind: 'share', skill }),
    copy: actions.copy,
    schedule: skill => setDialog({ kind: 'schedule', skill }),
    delete: actions.remove,
  };
  const opener = (kind: 'import' | 'manual' | 'quick', label: string) => (
    <Button
      variant={kind === 'quick' ? 'contained' : 'outlined'}
      color={kind === 'quick' ? 'primary' : 'inherit'}
      onClick={() => setDialog({ kind })}
    >
      {label}
    </Button>
  );

  // The scroll box is keyed by tab and search text, so a change of either builds it anew and the
  // list starts at the top. The history filter is not part of the key and leaves the box in place.
  return (
    <Frame {...props}>
      <Stack direction="row" spacing={1} sx={{ alignItems: 'center', flexWrap: 'wrap', px: 3, py: 1.5 }}>
        <Tabs
          aria-label="自动化技能与执行历史"
          value={tab}
          onChange={(_, next) => setTab(next)}
          sx={{ mr: 'auto', '& .MuiTab-root': { fontSize: 14 } }}
        >
          <Tab value="enterprise" label="团队自建" />
          {list.hasMarketplace && <Tab value="platform" label="技能广场" />}
          <Tab value="history" label="执行历史" />
        </Tabs>
        {tab === 'history' ? (
          <RunHistoryFilter value={filter} summary={counts} onChange={setFilter} />
        ) : (
          <SearchField
            value={search}
            onSearch={text => setSearch(text.trim())}
            apply="typing"
            waitMs={350}
            placeholder="搜索技能名 / 网站 / 创建人"
          />
        )}
        {tab === 'enterprise' && opener('import', '导入技能')}
        {tab === 'enterprise' && opener('manual', '手动创建')}
        {tab === 'enterprise' && onCreateAutomation && opener('quick', '快速创建')}
      </Stack>
      <Box
        key={`${tab}:${search}`}
        ref={region}
        data-browser-skills-scroll-region=""
        sx={{ flex: 1, minHeight: 0, overflowY: 'auto', px: 3, pb: 2 }}
      >
        {actions.error && (
          <NoticeAlert severity="error" sx={{ mb: 1.5 }}>
            {actions.error}
          </NoticeAlert>
        )}
        {tab === 'history' ? (
          <RunHistoryList
            active
            filter={filter}
            scrollRegion={region}
            onFilterChange={setFilter}
            onSummaryChange={setCounts}
            onManualEdit={edit}
            onAiEdit={onAiEditSkill}
            onRepeat={repeat}
          />
        ) : (
          <SkillList
            {...{ list, actions, region }}
            schedules={schedules.value ?? []}
            empty={<NoSkills tab={tab} isSearch={search !== ''} onCreate={() => setDialog({ kind: 'quick' })} />}
            onAction={(action, skill) => skillActions[action](skill)}
          />
        )}
      </Box>
      {dialog && (
        <LibraryDialog
          {...props}
          dialog={dialog}
          onDone={() => setDialog(open => (open === dialog ? undefined : open))}
          onEdit={edit}
          onSaved={list.reload}
          onStarted={() => setTab('history')}
        />
      )}
    </Frame>
  );
}

function Frame({ presentation, onClose, onShowAsPage, children }: AutomationLibraryProps & { children: ReactNode }) {
  // The dialog waits for a truthy value from this hook before it renders anything. The page form
  // passes false and is drawn without waiting.
  const isFrozen = useFrozenView('skills-panel', presentation === 'dialog');
  if (presentation === 'dialog')
    return (
      isFrozen && (
        <OverlayFrame
          title="自动化技能"
          headerActions={
            onShowAsPage && (
              <Button data-opens-page="" title="从整页里执行的技能会打开独立窗口" onClick={onShowAsPage}>
                整页查看
              </Button>
            )
          }
          closeLabel="关闭自动化"
          width={1040}
          height={720}
          flush
          onClose={onClose}
        >
          <Stack sx={{ flex: 1, minWidth: 0, backgroundColor: uiColors.canvas }}>{children}</Stack>
        </OverlayFrame>
      )
    );
  // On the page the link in the breadcrumb does the work of the dialog's close button: both call
  // `onClose`.
  return (
    <Stack sx={{ height: '100%', backgroundColor: uiColors.canvas }}>
      <Stack component="nav" aria-label="AI 浏览器当前位置" direction="row" spacing={1} sx={{ alignItems: 'baseline', px: 3, pt: 2.5 }}>
        <Link component="button" color="textSecondary" underline="hover" onClick={onClose}>
          AI浏览器
        </Link>
        <span aria-hidden>/</span>
        <Typography variant="h1">自动化技能</Typography>
      </Stack>
      {children}
    </Stack>
  );
}

function NoSkills({ tab, isSearch, onCreate }: { tab: LibraryTab; isSearch: boolean; onCreate(): void }) {
  // Tested first, because a search without hits does not mean that the tab has no skills. The
  // welcome panel is thus left for an empty team list.
  if (isSearch) return <EmptyState title="没有匹配的技能" description="换个技能名、网站或创建人试试" />;
  if (tab === 'platform') return <EmptyState title="当前没有可用的广场技能" description="平台发布新技能后会自动显示在这里" />;
  return <WelcomePanel onCreate={onCreate} />;
}

interface SkillListProps {
  list: ReturnType<typeof useSkillList>;
  actions: ReturnType<typeof useSkillActions>;
  schedules: BrowserSkillSchedule[];
  region: RefObject<HTMLElement | null>;
  empty: ReactNode;
  onAction(action: SkillAction, skill: BrowserSkill): void;
}

function SkillList({ list, actions, schedules, region, empty, onAction }: SkillListProps) {
  // Built once for two places: alone when there are no items, and above the cards when a later
  // load fails.
  const failure = list.error && (
    <NoticeAlert severity="error" sx={{ mb: 1.5 }} action={<Button onClick={list.reload}>重新加载</Button>}>
      {list.error}
    </NoticeAlert>
  );
  // The order matters for an empty list. A load in progress hides the rest, and a failure comes
  // before `empty`, so a failed request is not presented as a library without skills.
  if (list.items.length === 0) return list.loading ? <RegionalLoading label="正在加载网页技能" /> : failure || empty;
  // Cards already loaded stay visible while another page is loading or has failed. The closing
  // line needs both no further page and no load in progress.
  return (
    <>
      {failure}
      <Box sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 1.5 }}>
        {list.items.map(skill => (
          <SkillCard
            key={skill.id}
            skill={skill}
            schedule={schedules.find(({ skillId }) => skillId === skill.id)}
            canManageAll={list.canManageAll}
            busy={actions.isBusy(skill.id)}
            packaging={actions.packaging}
            onAction={action => onAction(action, skill)}
          />
        ))}
      </Box>
      <LoadMoreSentinel
        hasMore={list.hasMore}
        loading={list.loading}
        failed={list.failed}
        root={region}
        margin={120}
        onLoad={list.loadMore}
      />
      {!list.hasMore && !list.loading && <PanelEmptyLine>没有更多了</PanelEmptyLine>}
    </>
  );
}

interface LibraryDialogProps extends AutomationLibraryProps {
  dialog: OpenDialog;
  /**
   * Closes the dialog only while it is still the open one. If `ManualCreateDialog` reports a new
   * skill and `onEdit` opens the embedded editor, a later close call from the old dialog leaves
   * the editor alone.
   */
  onDone(): void;
  onEdit(skill: BrowserSkill): void;
  onSaved(): void;
  onStarted(): void;
}

function LibraryDialog({
  dialog,
  onDone,
  onEdit,
  onSaved,
  onStarted,
  onClose,
  onCreateAutomation = onClose,
  onRunPreparedSkill,
}: LibraryDialogProps) {
  switch (dialog.kind) {
    case 'import':
      return <ImportDialog onClose={onDone} />;
    case 'manual':
      return <ManualCreateDialog onCreated={onEdit} onClose={onDone} />;
    case 'quick':
      return <QuickCreateDialog onClose={onDone} onRecord={onCreateAutomation} />;
    case 'share':
      return <ShareDialog skill={dialog.skill} onClose={onDone} />;
    case 'schedule':
      return <ScheduleDialog skill={dialog.skill} onClose={onDone} />;
    case 'editor':
      // This kind is set only where the desktop bridge is missing. A single step therefore cannot
      // be tried out, and `onDebugStep` answers with an error. The bridge's save event is absent
      // as well, so `onSaved` reloads the list directly.
      return (
        <EmbeddedEditor
          skill={dialog.skill}
          onClose={onDone}
          onSaved={onSaved}
          onDebugStep={async () => ({ ok: false, error: '桌面浏览器执行器不可用' })}
        />
      );
    case 'run': {
      const { skill, spec, fields } = dialog.run;
      const start = (request: RunRequest) => {
        // The dialog and the tab are dealt with before the parent is told, since the parent may
        // remove the library in its callback. `BrowserWorkspace` does so for the dialog form,
        // while the page stays and shows the history.
        onDone();
        onStarted();
        onRunPreparedSkill(dialog.run, request);
      };
      return (
        <RunSkillDialog
          skillId={skill.id}
          skillName={skill.name}
          fields={fields}
          defaults={spec.params ?? {}}
          rows={dialog.run.rows}
          notices={[dialog.run.hint, undefinedValuesIn(spec)]}
          onCancel={onDone}
          onStart={start}
        />
      );
    }
  }
}
