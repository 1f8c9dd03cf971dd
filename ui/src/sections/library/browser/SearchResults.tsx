/*
 * Runs the browser's query against the whole data source and shows folders and items under three
 * tabs. searchLibrary asks for both kinds at once and settles on one pair of counts, from which
 * the tabs, the total and the starting tab are derived. Clicking a folder looks up its path and
 * navigates there; clicking an item only places it in the browser's position, so the results stay
 * behind it.
 */
import { useState } from 'react';
import { enterpriseApi } from '../../../api';
import type { KnowledgeDataSource, KnowledgeFolder, KnowledgeSource } from '../../../api/library';
import {
  activateOnEnterOrSpace,
  Box,
  Button,
  brandColor,
  Chip,
  fontSizes,
  LoadFailure,
  LoadingBlock,
  oneLine,
  panelRadius,
  SearchIcon,
  sentenceOf,
  Typography,
  toast,
  uiColors,
  useRecord,
} from '../../../kit';
import { KnowledgeEmptyState } from '../KnowledgeEmptyState';
import { knowledgeData, pathTo, shownText } from '../knowledgeItems';
import { withoutTags } from '../viewer/foreignContent';
import type { Browser } from './browser';
import { Card } from './Card';
import { FolderPicture, KnowledgeSourceThumbnail } from './pictures';

/**
 * Largest number of hits fetched per kind. With 120 folders and 8 items the headline says 128, and
 * a note adds that only the first 50 of each kind are shown.
 */
const pageSize = 50;
/**
 * Types that are not listed here are labelled 文本.
 */
const resultLabels: Record<string, string> = { image: '图片', url: '链接', link: '链接', file: '文件' };
/**
 * The keys define the tabs and their order, and the counts below use the same keys.
 */
const tabLabels = { all: '全部', folders: '文件夹', sources: '资料' };
type ResultTab = keyof typeof tabLabels;

/**
 * Both requests must succeed: if one fails, the whole search counts as failed and no half result
 * is shown.
 */
async function searchLibrary(dataSource: KnowledgeDataSource, q: string) {
  // The own library is searched by leaving dataSource out of the request; other sources are named.
  const ask = (type: 'folder' | 'source') =>
    enterpriseApi.searchKnowledgeItems({ q, dataSource: dataSource === 'self' ? undefined : dataSource, type, page: 1, pageSize });
  const [folders, sources] = await Promise.all([ask('folder'), ask('source')]);
  // Prefers counts sent by the server, from either answer, and otherwise builds them from the
  // totals. A folder total of 3 and a missing item total give 3 and 0.
  const counts = sources.counts ?? folders.counts ?? { folder: folders.total ?? 0, source: sources.total ?? 0 };
  return { folders: folders.items as KnowledgeFolder[], sources: sources.items as KnowledgeSource[], counts };
}

/** What the browser's search found in all spaces. */
export function SearchResults({ browser }: { browser: Browser }) {
  const { dataSource, query } = browser;
  const { value, loading, reload } = useRecord(knowledgeData, query, () => searchLibrary(dataSource, query), {
    failureText: `${browser.title}搜索失败`,
  });
  // Stays undefined until the user clicks a tab, so the starting tab can follow the results.
  const [chosenTab, setTab] = useState<ResultTab>();
  if (!value) return loading ? <LoadingBlock height="100%" /> : <LoadFailure onReload={reload} />;

  const { folder, source } = value.counts;
  const counts = { all: folder + source, folders: folder, sources: source };
  // Opens on the first kind that has hits: 0 folders and 12 items start on the items tab. A
  // clicked tab wins even if it is empty, and then the empty notice appears.
  const tab = chosenTab ?? (folder > 0 ? 'folders' : source > 0 ? 'sources' : 'all');

  // A hit carries no trail of parent folders, so the folders of its space are loaded and pathTo
  // works the trail out. If that request fails, a message appears and the browser does not
  // navigate.
  async function openFolder(found: KnowledgeFolder) {
    try {
      const { folders } = await enterpriseApi.listKnowledgeFolders({ dataSource, spaceId: found.spaceId });
      browser.goTo(found.spaceId, pathTo(found, folders));
    } catch (error) {
      toast.error(sentenceOf(error, '目录内容加载失败'));
    }
  }

  return (
    <Box
      sx={{
        display: 'grid',
        gridTemplateColumns: 'minmax(0, 1fr)',
        alignContent: 'start',
        gap: 1.5,
        flex: 1,
        minHeight: 0,
        overflowY: 'auto',
        p: 2,
      }}
    >
      <Box sx={{ display: 'flex', gap: 1 }}>
        {(Object.keys(tabLabels) as ResultTab[]).map(key => (
          <Button
            key={key}
            aria-pressed={key === tab}
            {...(key === tab ? { variant: 'contained' } : { variant: 'outlined', color: 'inherit' })}
            onClick={() => setTab(key)}
          >
            {tabLabels[key]} {counts[key]}
          </Button>
        ))}
      </Box>
      <div>
        <Typography variant="h2">搜索结果</Typography>
        <Box sx={{ color: uiColors.muted, overflowWrap: 'anywhere' }}>
          “{query}” 共找到 {counts.all} 条相关内容{Math.max(folder, source) > pageSize && `，每类显示前 ${pageSize} 条`}
        </Box>
      </div>
      {counts[tab] === 0 && (
        <KnowledgeEmptyState
          icon={<SearchIcon />}
          title="没有找到匹配结果"
          description="换个关键词，或检查资料标题、正文和标签。"
          minHeight={320}
        />
      )}
      {tab !== 'sources' && value.folders.length > 0 && (
        <>
          <b>文件夹</b>
          <Box
            sx={{
              display: 'grid',
              gap: 1,
              gridTemplateColumns: browser.mode === 'grid' ? 'repeat(auto-fill, minmax(160px, 1fr))' : 'minmax(0, 1fr)',
            }}
          >
            {value.folders.map(found => (
              <Card
                key={`${found.spaceId}:${found.id}`}
                mode="list"
                name={found.name}
                picture={<FolderPicture folder={found} size={36} />}
                onClick={() => openFolder(found)}
              />
            ))}
          </Box>
        </>
      )}
      {tab !== 'folders' && value.sources.length > 0 && (
        <>
          <b>资料</b>
          {value.sources.map(item => (
            <SourceResult
              key={`${item.spaceId}:${item.id}`}
              source={item}
              onOpen={() => browser.setPosition(position => ({ ...position, item }))}
            />
          ))}
        </>
      )}
    </Box>
  );
}

/**
 * A plain box acting as a button, so it needs the role, the tab stop and the key handler to be
 * usable from the keyboard.
 */
function SourceResult({ source, onOpen }: { source: KnowledgeSource; onOpen(): void }) {
  // Takes the first text that is not empty: summary, body without tags, original file name, title.
  // An item with no summary and a body made only of tags thus shows its file name. The display is
  // clamped to two lines.
  const text = source.summary || withoutTags(shownText(source)).trim() || source.originalFileName || source.title;
  return (
    <Box
      role="button"
      tabIndex={0}
      onClick={onOpen}
      onKeyDown={activateOnEnterOrSpace}
      sx={{
        display: 'flex',
        gap: 1.5,
        p: 1.5,
        cursor: 'pointer',
        border: `1px solid ${uiColors.border}`,
        borderRadius: panelRadius,
        '&:hover': { borderColor: brandColor.main },
      }}
    >
      <KnowledgeSourceThumbnail source={source} size={36} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
          <Box sx={{ ...oneLine, fontWeight: 600 }}>{source.title}</Box>
          <Chip label={resultLabels[source.sourceType] ?? '文本'} />
        </Box>
        <Box
          sx={{
            display: '-webkit-box',
            WebkitLineClamp: 2,
            WebkitBoxOrient: 'vertical',
            overflow: 'hidden',
            my: 0.5,
            color: uiColors.muted,
          }}
        >
          {text}
        </Box>
        <Box sx={{ ...oneLine, fontSize: fontSizes.caption, color: uiColors.subtle }}>{source.originalFileName || '知识资料'}</Box>
      </Box>
    </Box>
  );
}
