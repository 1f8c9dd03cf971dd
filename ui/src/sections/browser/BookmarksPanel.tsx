/*
 * Lists the bookmarks by folder, with those outside any folder last, and offers the commands to
 * rename, move and delete them. The lists come in as props and are never edited here. Each command
 * starts a request on `browser` and hands it to `change`; the panel shows the result once its
 * owner passes new lists.
 */
import type { BrowserBookmark, BrowserBookmarks } from '../../../../common/bridge';
import {
  askText,
  Box,
  ButtonBase,
  type Command,
  EmptyState,
  FolderIcon,
  fontSizes,
  IconButton,
  NewFolderIcon,
  type Outcome,
  OverflowMenuButton,
  oneLine,
  uiColors,
} from '../../kit';
import type { BookmarksChange, BrowserControls } from './controls';

interface BookmarksPanelProps extends BrowserBookmarks {
  browser: BrowserControls;
  /**
   * The argument is a call on `browser` that has already been made, so this follows a request up
   * and doesn't decide whether it is sent.
   */
  change(request: BookmarksChange): Promise<void>;
  onOpen(url: string): void;
}

/** Shown beside the page, not over it, so that the page doesn't have to be frozen. */
export function BookmarksPanel({ bookmarks, folders, browser, change, onOpen }: BookmarksPanelProps) {
  const done: Outcome = { ok: true, value: undefined };
  /** The dialog closes after the change succeeds or fails; a failure is shown as a toast. */
  const ask = async (title: string, label: string, start: string, save: (text: string) => BookmarksChange) => {
    // The text is trimmed before `save` builds the request, so " 供应商 " is stored as "供应商".
    // Awaiting `change` keeps the dialog open until the request has been dealt with.
    await askText({ title, message: '', label, start, required: true }, async text => {
      await change(save(text.trim()));
      return done;
    });
  };
  // The move targets are "no folder" (`null`) and every folder, without the place where the
  // bookmark is now. With folders A and B, a bookmark in A can go to no folder or to B, and a
  // loose one to A or B.
  const commandsOf = (bookmark: BrowserBookmark): Command[] => [
    {
      label: '重命名',
      // A bookmark is identified by its url, here, in the other commands and as the row's key, so
      // a new title leaves its identity alone.
      onClick: () => ask('重命名书签', '名称', bookmark.title, title => browser.updateBookmark(bookmark.url, { title })),
    },
    ...[{ id: null, name: '不放入文件夹' }, ...folders]
      .filter(({ id }) => id !== (bookmark.folderId ?? null))
      .map(({ id, name }) => ({
        label: id ? `移到“${name}”` : name,
        // A `null` id takes the bookmark out of its folder.
        onClick: () => change(browser.moveBookmark(bookmark.url, id)),
      })),
    { label: '删除', danger: true, onClick: () => change(browser.removeBookmark(bookmark.url)) },
  ];
  // `null` selects the bookmarks outside folders; a missing `folderId` counts as `null` too. Rows
  // within a folder are indented further.
  const rows = (folderId: string | null) =>
    bookmarks
      .filter(bookmark => (bookmark.folderId ?? null) === folderId)
      .map(bookmark => (
        <Box component="li" key={bookmark.url} sx={row}>
          <ButtonBase title={bookmark.url} onClick={() => onOpen(bookmark.url)} sx={{ ...name, pl: folderId ? 3.5 : 1 }}>
            {bookmark.title || bookmark.url}
          </ButtonBase>
          <OverflowMenuButton label={bookmark.title || bookmark.url} actions={commandsOf(bookmark)} />
        </Box>
      ));

  return (
    <Box
      component="aside"
      aria-label="书签"
      sx={{
        display: 'flex',
        flexDirection: 'column',
        flexShrink: 0,
        width: 260,
        borderLeft: `1px solid ${uiColors.border}`,
        backgroundColor: uiColors.surface,
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', height: 44, pl: 2, pr: 1 }}>
        <Box component="h2" sx={{ m: 0, fontSize: fontSizes.body, fontWeight: 600 }}>
          书签
        </Box>
        <IconButton
          size="small"
          aria-label="新建文件夹"
          title="新建文件夹"
          onClick={() => ask('新建文件夹', '名称', '', text => browser.createFolder(text))}
        >
          <NewFolderIcon fontSize="small" />
        </IconButton>
      </Box>
      {bookmarks.length + folders.length === 0 && (
        <EmptyState compact title="还没有书签" description="点网址右侧的书签按钮，收藏当前网页。" />
      )}
      <Box component="ul" sx={{ flex: 1, minHeight: 0, m: 0, px: 1, pb: 1, overflowY: 'auto', listStyle: 'none' }}>
        {folders.map(folder => (
          <Box component="li" key={folder.id}>
            <Box sx={row}>
              <Box sx={{ ...name, pl: 1, fontWeight: 600 }}>
                <FolderIcon aria-hidden sx={{ mr: 1, fontSize: 16, verticalAlign: '-3px', color: uiColors.subtle }} />
                {folder.name}
              </Box>
              <OverflowMenuButton
                label={folder.name}
                actions={[
                  {
                    label: '重命名',
                    // Bookmarks refer to a folder by its id, so a new name doesn't detach them.
                    onClick: () => ask('重命名文件夹', '名称', folder.name, text => browser.renameFolder(folder.id, text)),
                  },
                  {
                    label: '删除文件夹',
                    danger: true,
                    ask: `确定删除文件夹“${folder.name}”吗？里面的书签会保留。`,
                    onClick: () => change(browser.removeFolder(folder.id)),
                  },
                ]}
              />
            </Box>
            <Box component="ul" sx={{ m: 0, p: 0, listStyle: 'none' }}>
              {rows(folder.id)}
            </Box>
          </Box>
        ))}
        {rows(null)}
      </Box>
    </Box>
  );
}

const row = {
  display: 'flex',
  alignItems: 'center',
  minHeight: 34,
  borderRadius: 1,
  '&:hover': { backgroundColor: uiColors.canvas },
} as const;
/**
 * Serves both the bookmark's button and the folder's plain box. In `commandsOf` the folder's own
 * `name` hides this constant.
 */
const name = {
  display: 'block',
  flex: 1,
  ...oneLine,
  py: 0.75,
  textAlign: 'left',
  fontSize: 13,
} as const;
