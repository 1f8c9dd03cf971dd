/*
 * Lists the attachments of task updates as one flat, searchable table that loads page by page. The
 * parent owns the scope and the keyword; together they form the key of the paged list, so changing
 * either one starts another list. Each artifact is spread into one row per attachment, and a row
 * either opens the shared preview dialog or links to the file. The only state held here is the
 * media being previewed.
 */
import { useState } from 'react';
import { collaborationApi, type TaskArtifact, type TaskAttachment, type TaskView } from '../../api';
import {
  Box,
  DownloadIcon,
  downloadFile,
  EmptyBlock,
  FileIcon,
  IconButton,
  LoadMoreSentinel,
  LockIcon,
  oneLine,
  outsideLink,
  RegionalLoading,
  SearchField,
  Tooltip,
  thumbnailUrl,
  uiColors,
} from '../../kit';
import { MediaPreviewDialog, type PreviewMedia } from '../../shared/media/MediaPreviewDialog';
import { VideoIcon } from './icons';
import { bareButton, caption, card, line, row } from './look';
import { formatTaskTime, textWithoutAttachments } from './taskTexts';
import { PersonBadge, useTeam } from './team';
import { sentinelOf, usePagedList } from './usePagedList';

/**
 * The header and the rows share this grid and must have the same cells. Narrow screens have two
 * columns, the file and the download button; the uploader and the time get columns of their own
 * from md upwards.
 */
const columns = {
  display: 'grid',
  alignItems: 'center',
  columnGap: 2,
  px: 2,
  gridTemplateColumns: { xs: 'minmax(0, 1fr) 40px', md: 'minmax(0, 1fr) 140px 130px 40px' },
};
/**
 * Hides the uploader and time cells on narrow screens, where the row repeats both as a line under
 * the file name. Without this they would take up cells of the two-column grid.
 */
const wideOnly = { display: { xs: 'none', md: 'block' } };

/** Every file that was attached to progress and completion summaries in the current view. */
export function TaskArtifactsView({ scope, keyword, onSearch }: { scope: TaskView; keyword: string; onSearch(keyword: string): void }) {
  const [preview, setPreview] = useState<PreviewMedia>();
  // The key is text, so a scope object that is new on a render but equal in content does not count
  // as another list.
  const { items, paging, replacing, loadMore } = usePagedList({
    key: JSON.stringify([scope, keyword]),
    // The paged list expects its entries under items, so the artifacts are passed on under that
    // name and the paging fields are kept.
    async fetchPage(page) {
      const answer = await collaborationApi.artifacts({ ...scope, keyword, page, pageSize: 20 });
      return { ...answer, items: answer.artifacts };
    },
    failure: '加载产出物失败',
  });
  // An artifact with two files gives two rows, and one without files gives none. The index keeps
  // the keys distinct when the same file is attached twice. While the list is being replaced there
  // are no rows, which hides the column header too.
  const rows = replacing
    ? []
    : items.flatMap(artifact =>
        artifact.attachments.map((file, index) => ({ artifact, file, key: `${artifact.id}/${file.url}/${index}` })),
      );
  // The text depends on the keyword, so a search without matches is not mistaken for a view that
  // has no files at all.
  const empty = keyword
    ? { text: `没有匹配「${keyword}」的产出物`, hint: '可以搜索附件名、任务名或附件说明。' }
    : { text: '暂无产出物', hint: '任务进展和完成总结中上传的附件会自动沉淀在这里。' };

  // While the list is replaced, only the loading block shows below the search. The empty text
  // waits until a page has loaded, so it does not appear before the first answer. The sentinel is
  // rendered even without rows, because a page of artifacts without attachments may be followed by
  // others.
  return (
    <>
      <Box sx={{ position: 'sticky', top: 0, zIndex: 1, backgroundColor: uiColors.surface }}>
        <Box role="search" sx={{ px: 2, py: 1.25, borderBottom: line }}>
          <SearchField
            apply="typing"
            waitMs={300}
            width={320}
            maxLength={100}
            label="搜索产出物"
            placeholder="搜索产出物名称、任务或内容"
            clearLabel="清除产出物搜索"
            buttonText="搜索"
            value={keyword}
            onSearch={onSearch}
          />
        </Box>
        {rows.length > 0 && (
          <Box
            sx={{
              ...columns,
              ...caption,
              display: { xs: 'none', md: 'grid' },
              height: 40,
              fontWeight: 600,
              backgroundColor: uiColors.canvas,
            }}
          >
            <span>产出物</span>
            <span>上传人</span>
            <span>上传时间</span>
            <Box sx={{ textAlign: 'right' }}>操作</Box>
          </Box>
        )}
      </Box>
      {replacing && <RegionalLoading minHeight={280} />}
      {rows.length > 0 && (
        <Box role="list">
          {rows.map(({ key, ...entry }) => (
            <ArtifactRow key={key} {...entry} onPreview={setPreview} />
          ))}
        </Box>
      )}
      {!replacing && <LoadMoreSentinel {...sentinelOf(paging)} label="继续加载产出物" onLoad={loadMore} />}
      {!replacing && paging.loaded && rows.length === 0 && <EmptyBlock {...empty} height={300} />}
      <MediaPreviewDialog media={preview} onClose={() => setPreview(undefined)} />
    </>
  );
}

function mediaTypeOf({ kind, name }: TaskAttachment): PreviewMedia['type'] | undefined {
  if (kind === 'image') return 'image';
  // Videos are told by the file extension in any letter case: 'Tour.MP4' is a video, while
  // 'tour.avi' gives undefined and is opened as a link. An image depends on its kind alone,
  // whatever its name.
  return /\.(mp4|mov|m4v|webm)$/i.test(name) ? 'video' : undefined;
}

function ArtifactRow({
  artifact,
  file,
  onPreview,
}: {
  artifact: TaskArtifact;
  file: TaskAttachment;
  onPreview(media: PreviewMedia): void;
}) {
  const { name, url } = file;
  // The fallback also covers the time before the members are loaded and people who are not in the
  // list.
  const uploader = useTeam().people.get(artifact.userId)?.displayName || '团队成员';
  const type = mediaTypeOf(file);
  const time = formatTaskTime(artifact.createdAt);
  // Media that can be previewed gets a real button that opens the dialog; other files get a real
  // link. Both therefore work with the keyboard.
  const opens = type
    ? ({ component: 'button', type: 'button', onClick: () => onPreview({ type, url, name }) } as const)
    : ({ component: 'a', ...outsideLink(url) } as const);
  return (
    <Box
      role="listitem"
      sx={{ ...columns, minHeight: 64, py: 1, borderBottom: line, '&:hover, &:focus-within': { backgroundColor: uiColors.canvas } }}
    >
      <Box sx={{ ...row, gap: 1.5 }}>
        <Box
          sx={{
            ...card,
            display: 'grid',
            placeItems: 'center',
            flexShrink: 0,
            width: 38,
            height: 38,
            overflow: 'hidden',
            color: uiColors.subtle,
          }}
        >
          {type === 'image' && (
            <img src={thumbnailUrl(url, 96)} alt="" loading="lazy" style={{ width: 36, height: 36, objectFit: 'cover' }} />
          )}
          {type === 'video' && <VideoIcon fontSize="small" />}
          {!type && <FileIcon fontSize="small" />}
        </Box>
        <Box sx={{ minWidth: 0 }}>
          <Box sx={{ ...row, gap: 0.5 }}>
            <Box
              {...(opens as object)}
              sx={{ ...bareButton, ...oneLine, fontWeight: 600, textDecoration: 'none', '&:hover': { color: 'primary.main' } }}
            >
              {name}
            </Box>
            {artifact.isConfidential && (
              <Tooltip title="保密任务产出">
                <LockIcon aria-hidden={false} role="img" aria-label="保密" color="error" sx={{ fontSize: 15 }} />
              </Tooltip>
            )}
          </Box>
          <Box sx={{ ...caption, ...oneLine }}>
            来自任务：{[artifact.taskTitle, textWithoutAttachments(artifact.content)].filter(Boolean).join(' · ')}
          </Box>
          <Box sx={{ ...caption, display: { md: 'none' } }}>{`${uploader} · ${time}`}</Box>
        </Box>
      </Box>
      <Box sx={wideOnly}>
        <PersonBadge userId={artifact.userId} fallback="团队成员" initial="成" />
      </Box>
      <Box sx={{ ...caption, ...wideOnly }}>{time}</Box>
      <Tooltip title="下载">
        <IconButton size="small" aria-label={`下载${name}`} onClick={() => downloadFile(url, name)} sx={{ justifySelf: 'end' }}>
          <DownloadIcon fontSize="small" />
        </IconButton>
      </Tooltip>
    </Box>
  );
}
