/*
 * Assembles the library screen for one data source. State comes first, the actions are built on
 * it, and dragging is built on the actions; merged into one browser object they are passed to the
 * toolbar, content, detail and dialogs. Content then picks what fills the area: loading, failure,
 * search results, an empty notice, columns, one level or the space list. Files dropped on the area
 * go to the upload queue, and a finished upload refreshes the library data.
 */
import { useEffect, useRef } from 'react';
import type { KnowledgeStorageUsage } from '../../../api/library';
import {
  Box,
  brandColor,
  FolderIcon,
  LoadFailure,
  LoadingBlock,
  panelRadius,
  SideDrawer,
  toast,
  UploadIcon,
  useFileDrag,
  useRefresh,
} from '../../../kit';
import { useUploadQueue } from '../../../shared/knowledgeUpload';
import { FirstUseGuide } from '../FirstUseGuide';
import { KnowledgeEmptyState } from '../KnowledgeEmptyState';
import { baseOfSpace, knowledgeData } from '../knowledgeItems';
import { BrowserDialogs } from './BrowserDialogs';
import type { Browser } from './browser';
import { ColumnView } from './ColumnView';
import { ItemDetail } from './ItemDetail';
import { LevelContents, tileWidth } from './LevelContents';
import { SpaceCard } from './libraryCards';
import { SearchResults } from './SearchResults';
import { Toolbar } from './Toolbar';
import { useBrowserActions } from './useBrowserActions';
import { type BrowserOptions, useBrowserState } from './useBrowserState';
import { useEntryDrag } from './useEntryDrag';

interface KnowledgeBrowserProps extends BrowserOptions {
  personal?: boolean;
  guideStorageScope?: string;
  /**
   * Receives undefined when the loaded library carries no usage figures.
   */
  onStorageUsage?(usage: KnowledgeStorageUsage | undefined): void;
}

/** One data source of the library: its spaces, their folders and items, and a search over all of them. */
export function KnowledgeBrowser({ personal = false, guideStorageScope, onStorageUsage, ...options }: KnowledgeBrowserProps) {
  // The order matters: the actions need the state, and the entry drag needs moveItemInto from the
  // actions.
  const state = useBrowserState(options);
  const actions = useBrowserActions(state);
  const browser: Browser = { ...state, ...actions, drag: useEntryDrag(actions.moveItemInto) };
  const { library, editable, spaces, space, path, item } = browser;

  const uploads = useUploadQueue();
  const refresh = useRefresh(knowledgeData);
  // Returns the result of the subscription so that React can undo it before subscribing again or
  // on unmount.
  useEffect(() => uploads.onUploadComplete(refresh), [uploads, refresh]);
  // Waits for a loaded library, so the parent is not told undefined merely because loading is
  // still going on. A callback with a new identity makes the report run again.
  useEffect(() => {
    if (library.value) onStorageUsage?.(library.value.knowledgeStorageUsage);
  }, [library.value, onStorageUsage]);

  // Uploads into the deepest open folder; with an empty path the folder id is undefined and the
  // files belong to the space itself. The upload also needs the space's knowledge base, so if that
  // cannot be found the user is asked to retry and nothing is queued.
  function uploadDroppedFiles(files: File[]) {
    if (!space || files.length === 0) return;
    const base = baseOfSpace(browser.bases, space);
    if (base) uploads.addFilesToUploadQueue(files, { knowledgeBaseId: base.id, spaceId: space.id, folderId: path.at(-1)?.id });
    else toast.error('资料库未加载完成，请稍后重试');
  }
  const area = useRef<HTMLDivElement>(null);
  // Accepts files only when the library is editable and a space is open, since otherwise there
  // would be no destination. The result also decides whether the overlay shows.
  const filesAbove = useFileDrag(area, 'box', editable && space !== undefined, uploadDroppedFiles);

  // Goes to a space before opening the dialog so that the new item has a place. The first space
  // exists here because the guide is eligible only when the list is not empty.
  function addFirstItem() {
    browser.goTo(space?.id ?? spaces[0].id);
    browser.setDialog({ kind: 'item' });
  }

  // The item opens in a side drawer except in the column view, which has its own column for it. A
  // search replaces the columns, so during a search the drawer is used in that mode too. The guide
  // waits until no dialog is open and needs every space to report zero items.
  return (
    <Box
      ref={area}
      data-knowledge-browser={options.dataSource}
      sx={{ position: 'relative', display: 'flex', flexDirection: 'column', flex: 1, minHeight: 0 }}
    >
      {library.value && <Toolbar browser={browser} />}
      <Content browser={browser} personal={personal} />
      {filesAbove && <DropOverlay place={path.at(-1)?.name ?? space?.name} />}
      {item && (browser.mode !== 'columns' || browser.query) && (
        <SideDrawer open title={item.title} onClose={() => browser.setPosition(position => ({ ...position, item: undefined }))}>
          <ItemDetail browser={browser} item={item} />
        </SideDrawer>
      )}
      {editable && <BrowserDialogs browser={browser} />}
      <FirstUseGuide
        guideKey="knowledge-library"
        storageScope={guideStorageScope}
        eligible={editable && !browser.dialog && spaces.length > 0 && spaces.every(({ itemCount }) => itemCount === 0)}
        title="把常用资料交给梧宝"
        description="放进资料库的文件、文本和链接，梧宝在回答和创作时都可以引用。也可以直接把文件拖到这个页面。"
        actionLabel="添加资料"
        onAction={addFirstItem}
      />
    </Box>
  );
}

/**
 * The order of the checks decides what wins: a search is shown even if there are no spaces, and
 * the empty notice comes before the choice of view.
 */
function Content({ browser, personal }: { browser: Browser; personal: boolean }) {
  const { library, spaces, mode, query } = browser;
  // Tests the value before the loading flag, so content that is already there stays visible while
  // a reload runs.
  if (!library.value) return library.loading ? <LoadingBlock height="100%" /> : <LoadFailure onReload={library.reload} sx={{ flex: 1 }} />;
  // The key remounts the results for each new query, which drops the tab chosen for the previous
  // one.
  if (query) return <SearchResults key={query} browser={browser} />;
  if (spaces.length === 0) {
    const own = personal ? '你保存或上传的资料会显示在这里。' : '团队资料库创建后会显示在这里。';
    const description = browser.dataSource === 'public' ? '添加的品牌公开资料库会显示在这里。' : own;
    return (
      <KnowledgeEmptyState
        icon={<FolderIcon />}
        title={personal ? '暂无资料' : `暂无${browser.title}`}
        description={description}
        minHeight={420}
      />
    );
  }
  if (mode === 'columns') return <ColumnView browser={browser} />;
  // Grid and list show only the deepest open level, where the column view shows them all. Without
  // an open level the spaces themselves are listed.
  const level = browser.levels.at(-1);
  if (level)
    return (
      <Box sx={{ display: 'flex', flexDirection: 'column', flex: 1, minHeight: 0, p: 2 }}>
        <LevelContents key={level.key} browser={browser} level={level} />
      </Box>
    );
  return (
    <Box
      sx={{
        display: 'grid',
        gap: 1,
        p: 2,
        overflowY: 'auto',
        gridTemplateColumns: mode === 'grid' ? `repeat(auto-fill, minmax(${tileWidth}px, 1fr))` : 'minmax(0, 1fr)',
      }}
    >
      {spaces.map(space => (
        <SpaceCard key={space.id} browser={browser} space={space} />
      ))}
    </Box>
  );
}

/**
 * Ignores the pointer so that drag events keep reaching the area below; otherwise the overlay
 * would become the drop target as soon as it appeared.
 */
function DropOverlay({ place }: { place?: string }) {
  return (
    <Box
      sx={{
        position: 'absolute',
        inset: 8,
        zIndex: 2,
        display: 'grid',
        placeContent: 'center',
        justifyItems: 'center',
        gap: 1,
        pointerEvents: 'none',
        fontWeight: 600,
        color: brandColor.main,
        border: `2px dashed ${brandColor.main}`,
        borderRadius: panelRadius,
        backgroundColor: 'rgba(255, 247, 237, 0.92)',
      }}
    >
      <UploadIcon fontSize="large" />
      松开即可上传到“{place}”
    </Box>
  );
}
