/*
 * Manages the skills or MCP servers stored on this computer, through the desktop bridge. The outer
 * panel reports the code mode and turns away users without the bridge or without code access; the
 * inner one loads the library and shows it. Skills are a single list, while MCP servers have a
 * second tab with what the platform offers. The records and saves share the `libraryList` name,
 * and the installed items also decide which platform servers are still on offer.
 */
import { useEffect, useState } from 'react';
import type { Qiwu } from '../../../../../common/bridge';
import type { CodeMode, SkillLibraryItem } from '../../../../../common/bridge/skills';
import { qiwu } from '../../../host/desktop';
import {
  Box,
  Button,
  type Column,
  DataTable,
  EmptyState,
  failingWith,
  type Loaded,
  lineClamp,
  NoticeAlert,
  OverflowMenuButton,
  PageHeader,
  RefreshIcon,
  RegionalLoading,
  ToneChip,
  Tooltip,
  useRecord,
  useRefresh,
  useSave,
} from '../../../kit';
import { captionLook, IconAction, NamedSwitch, RetryNotice, Rows, rowLook, Tabbed, Titled } from '../settingsControls';
import { assistants, libraryList, SkillLibraryEditorDialog } from './SkillLibraryEditorDialog';

type Kind = SkillLibraryItem['kind'];
type Library = Qiwu['skills'];

const mcpTabs = [
  ['installed', '已安装'],
  ['catalog', '平台提供'],
] as const;
const texts = {
  skill: {
    title: '我的技能',
    description: '自建技能仅保存在本机；平台技能自动取用。',
    add: '上传技能',
    column: '技能',
    removal: '移除技能',
    empty: { title: '还没有自己写的技能', description: '把常用流程写成 SKILL.md 或技能包，AI 编程时就能照着做。' },
  },
  mcp: {
    title: 'MCP 服务',
    description: '仅在本机生效，启用后供 AI 编程使用。',
    add: '添加 MCP',
    column: '服务',
    removal: '移除 MCP 服务',
    empty: { title: '还没有安装 MCP 服务', description: '可切换到“平台提供”安装服务，或点击“添加 MCP”。' },
  },
};

/** The skills or MCP servers of this computer. A member's own entries can run any local command, so adding them needs the full mode. */
export function LocalSkillLibraryPanel({ kind, codeMode }: { kind: Kind; codeMode: CodeMode }) {
  // Stands before the early returns because hooks must run on each render, so `disabled` is
  // reported too. `void` keeps the promise from being taken for the effect's cleanup function.
  useEffect(() => void qiwu?.skills?.setCodeMode(codeMode).catch(() => {}), [codeMode]); // without it the main process refuses additions
  if (!qiwu?.skills) return <NoticeAlert severity="info">技能库只在电脑客户端里可用。</NoticeAlert>;
  if (codeMode === 'disabled') return <NoticeAlert severity="info">技能库用于扩展 AI 编程助手的能力，开通后即可使用。</NoticeAlert>;
  // Without the full mode the panel still lists, switches and removes entries and installs
  // platform servers; only the add button is disabled.
  return <LibraryPanel library={qiwu.skills} kind={kind} mayAdd={codeMode === 'full'} />;
}

function LibraryPanel({ library, kind, mayAdd }: { library: Library; kind: Kind; mayAdd: boolean }) {
  // Used for MCP servers only; skills have no tabs.
  const [tab, setTab] = useState<'installed' | 'catalog'>('installed');
  const [adding, setAdding] = useState(false);
  // One request returns both kinds, so the record is keyed by kind and the matching half is picked
  // further down.
  const list = useRecord(libraryList, kind, () => library.list().catch(failingWith('加载技能库失败')));
  // Skills have no platform catalog to browse, so the key is left undefined for them.
  const catalog = useRecord(
    libraryList,
    kind === 'mcp' ? 'platform' : undefined,
    async () => (await library.platformCatalog()).mcpServers ?? [],
  );
  // Goes by the name that the installed list and the platform catalog share.
  const refresh = useRefresh(libraryList);
  // Must stay below the hooks, which have to run in the same order while loading and afterwards.
  if (list.loading) return <RegionalLoading label="正在加载技能库" />;

  const items = (kind === 'skill' ? list.value?.skills : list.value?.mcpServers) ?? [];
  const { title, description, add } = texts[kind];
  // After a failed load, items that are already there stay visible under the notice. With none,
  // only the notice is shown, because the table's empty text would claim that nothing is
  // installed.
  const installed = (
    <>
      {list.error && <RetryNotice onRetry={list.reload}>{list.error}</RetryNotice>}
      {(items.length > 0 || !list.error) && <InstalledItems library={library} kind={kind} items={items} />}
    </>
  );
  const offered = (
    <>
      <Box sx={captionLook}>安装后需手动启用。</Box>
      <PlatformServers library={library} catalog={catalog} installed={items} />
    </>
  );
  // A disabled button fires no pointer events, so the tooltip hangs on the span around it. With an
  // empty title no tooltip appears.
  const actions = (
    <>
      <IconAction label="刷新" onClick={refresh}>
        <RefreshIcon />
      </IconAction>
      <Tooltip title={mayAdd ? '' : '自行上传需要开通全功能 Code'} describeChild>
        <span>
          <Button variant="contained" disabled={!mayAdd} onClick={() => setAdding(true)}>
            {add}
          </Button>
        </span>
      </Tooltip>
    </>
  );
  return (
    <>
      <PageHeader level="section" title={title} description={description} actions={actions} />
      {kind === 'skill' ? (
        installed
      ) : (
        <Box sx={{ mt: -1.5 }}>
          <Tabbed name="mcp" label="MCP 服务分类" tabs={mcpTabs} value={tab} onChange={setTab}>
            {tab === 'installed' ? installed : offered}
          </Tabbed>
        </Box>
      )}
      {adding && <SkillLibraryEditorDialog library={library} kind={kind} onClose={() => setAdding(false)} />}
    </>
  );
}

/**
 * The text is cut after two lines; the `title` attribute holds all of it on hover.
 */
function Described({ name, description, format }: Pick<SkillLibraryItem, 'name' | 'description' | 'format'>) {
  return (
    <Titled title={name} chips={format === 'zip' && <ToneChip label="含脚本" />}>
      <Box title={description} sx={{ ...lineClamp(2), whiteSpace: 'normal' }}>
        {description || '暂无描述'}
      </Box>
    </Titled>
  );
}

function InstalledItems({ library, kind, items }: { library: Library; kind: Kind; items: SkillLibraryItem[] }) {
  // Entries are identified by name within their kind, so a running save disables only the row it
  // belongs to.
  const options = { idOf: ({ name }: { name: string }) => name, failure: '操作失败' };
  // Expects an item that already carries the wanted `enabled`, as the switch below passes it, and
  // doesn't invert anything itself.
  const turn = useSave(libraryList, ({ name, enabled }: SkillLibraryItem) => library.setEnabled({ kind, name, enabled }), options);
  const remove = useSave(libraryList, ({ name }: SkillLibraryItem) => library.remove({ kind, name }), { ...options, success: '已移除' });

  function controls(item: SkillLibraryItem) {
    const { name, enabled, format } = item;
    const busy = turn.busyIds.has(name) || remove.busyIds.has(name);
    // A zip package takes its scripts and resources with it, so its confirmation says that this
    // can't be undone.
    const loss = format === 'zip' ? '技能包里的脚本和资源会一并删除，不能恢复。' : '移除后 AI 就不再能用它了。';
    const ask = { title: texts[kind].removal, message: `确认移除“${name}”？${loss}`, confirmText: '确认移除' };
    return (
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <NamedSwitch label={`启用 ${name}`} checked={enabled} disabled={busy} onChange={on => turn.run({ ...item, enabled: on })} />
        {enabled ? '已启用' : '已停用'}
        <OverflowMenuButton
          label={name}
          disabled={busy}
          actions={[{ label: '移除', danger: true, ask, onClick: () => void remove.run(item) }]}
        />
      </Box>
    );
  }
  const columns: Column<SkillLibraryItem>[] = [
    { title: texts[kind].column, width: 440, cell: item => <Described {...item} /> },
    { title: '来源', width: 90, cell: ({ source }) => <ToneChip label={source === 'platform' ? '平台' : '自建'} /> },
    { title: '状态与操作', width: 190, cell: controls },
  ];
  return <DataTable label={texts[kind].title} rowKey="name" rows={items} columns={columns} hideHeaderWhenEmpty empty={texts[kind].empty} />;
}

interface PlatformServersProps {
  library: Library;
  /**
   * `value` is missing until the catalog has been loaded once, which is how loading and failure
   * are told apart from an empty catalog.
   */
  catalog: Loaded & { value?: Pick<SkillLibraryItem, 'name' | 'description'>[] };
  installed: SkillLibraryItem[];
}

function PlatformServers({ library, catalog: { value, error, reload }, installed }: PlatformServersProps) {
  // The server name doubles as the save's id, so several servers can show their own progress.
  const install = useSave(libraryList, (name: string) => library.installPlatform({ kind: 'mcp', name, assistants }), {
    idOf: name => name,
    success: '已安装',
    failure: '操作失败',
  });
  // Without a value, an error means that loading failed and no error means that it is still
  // running. Once there is a value it stays on screen, even if a later reload fails.
  if (!value) return error ? <RetryNotice onRetry={reload}>平台目录加载失败，请重试</RetryNotice> : <RegionalLoading />;
  // Compared by name: with `a` and `b` in the catalog and `a` installed, only `b` is offered.
  const offered = value.filter(server => !installed.some(({ name }) => name === server.name));
  // Has to come before the next test. An empty catalog leaves `offered` empty too, and would
  // otherwise be reported as fully installed.
  if (value.length === 0)
    return (
      <Rows>
        <EmptyState title="暂无可安装的 MCP 服务" description="平台发布服务后，会在这里展示。" />
      </Rows>
    );
  if (offered.length === 0)
    return (
      <Rows>
        <EmptyState title="平台服务已全部安装" description="可切换到“已安装”管理和启用服务。" />
      </Rows>
    );
  return (
    <Rows>
      {offered.map(server => (
        <Box key={server.name} sx={rowLook}>
          <Described {...server} />
          <Button variant="outlined" disabled={install.busyIds.has(server.name)} onClick={() => install.run(server.name)}>
            安装
          </Button>
        </Box>
      ))}
    </Rows>
  );
}
