/*
 * Asks for a place in the library and saves the given videos or images there. The hook at the end
 * loads the spaces and the folders of the open level and holds the chosen place; the dialog draws
 * that place and passes it to the save. What is saved goes to the level that is open, so opening a
 * folder is also how it is chosen. A failed save leaves the dialog open for another try.
 */
import { useState } from 'react';
import { enterpriseApi } from '../../api';
import { type KnowledgeFolder, knowledgeRootFolderId } from '../../api/library';
import {
  Box,
  CheckIcon,
  DialogButtons,
  EmptyState,
  FolderIcon,
  LoadingBlock,
  listFocus,
  OverlayFrame,
  oneLine,
  toast,
  uiColors,
  useRecord,
  useSave,
} from '../../kit';
import { FolderPath, FolderRow, SpaceChips } from '../libraryPicker';
import { type LibraryVideo, saveToLibrary } from './saveToLibrary';

interface AddToLibraryDialogProps {
  imageUrls?: string[];
  video?: LibraryVideo;
  /** Videos, where there are any, take the place of the images. */
  videos?: LibraryVideo[];
  /** Also called after a successful save. */
  onClose(): void;
}

/** Saves generated images or videos into a space or folder of the knowledge library. */
export function AddToLibraryDialog({ imageUrls = [], video, videos: givenVideos = [], onClose }: AddToLibraryDialogProps) {
  // A list of videos wins over a single one, and a single one becomes a list of one. If this ends
  // up empty, the texts and the count refer to the images.
  const videos = givenVideos.length > 0 || !video ? givenVideos : [video];
  const { spaces, space, path, folders, loading, chooseSpace, setPath } = useLibraryPlace();
  const save = useSave(
    'knowledge',
    (place: { spaceId: string; folderId?: string }, call) => saveToLibrary({ videos, imageUrls }, place, call),
    { success: `已存入资料库（${videos.length > 0 ? `${videos.length} 个视频` : `${imageUrls.length} 张`}）`, failure: '存入失败' },
  );
  async function saveHere() {
    // At the root the path is empty and folderId stays undefined. Closing depends on success, so
    // that after a failure the place is still chosen for the retry.
    if (space && (await save.run({ spaceId: space.id, folderId: path.at(-1)?.id })).ok) onClose();
  }

  // While a save runs the body is inert, so the place on show stays the one being saved to.
  return (
    <OverlayFrame
      title="加入资料库"
      flush
      busy={save.busy}
      onClose={onClose}
      footer={
        <>
          <Box sx={{ ...oneLine, flex: 1, color: uiColors.muted }}>
            将加入：{path.at(-1)?.name ?? `${space?.name ?? '请选择资料库'} 根目录`}
          </Box>
          <DialogButtons startIcon={<CheckIcon />} busy={save.busy} disabled={!space} onCancel={onClose} onConfirm={saveHere}>
            {save.busy ? '存入中…' : '加入当前位置'}
          </DialogButtons>
        </>
      }
    >
      <Box
        inert={save.busy}
        sx={{ display: 'flex', flexDirection: 'column', gap: 1.25, flex: 1, minWidth: 0, height: 'min(460px, 70vh)', px: 3, py: 2 }}
      >
        <Box sx={{ color: uiColors.muted }}>
          选择存放位置，共 {videos.length > 0 ? `${videos.length} 个视频` : `${imageUrls.length} 张图片`}
        </Box>
        <SpaceChips spaces={spaces} chosenId={space?.id} onChoose={chooseSpace} />
        <FolderPath path={path} onChange={setPath} />
        <Box {...listFocus} sx={{ display: 'grid', alignContent: 'start', gap: 1, flex: 1, minHeight: 0, overflowY: 'auto' }}>
          {folders.map((folder, index) => (
            <FolderRow
              key={folder.id}
              folder={folder}
              first={index === 0}
              note={contentsOf(folder)}
              onOpen={() => setPath([...path, folder])}
            />
          ))}
          {folders.length === 0 && (loading ? <LoadingBlock /> : <EmptyState icon={<FolderIcon />} title="当前目录暂无子文件夹" />)}
        </Box>
      </Box>
    </OverlayFrame>
  );
}

/**
 * Subfolders are mentioned when there are some: 2 folders and 5 items give "2 个子文件夹 · 5 项资料", and
 * without any counts it reads "0 项资料".
 */
const contentsOf = ({ childCount, itemCount = 0 }: KnowledgeFolder) =>
  `${childCount ? `${childCount} 个子文件夹 · ` : ''}${itemCount} 项资料`;

/**
 * Loads in two steps, first the spaces and then the folders of the open level, and derives the
 * current space from both the choice and the list.
 */
function useLibraryPlace() {
  // An empty spaceId means that nothing was chosen yet.
  const [place, setPlace] = useState({ spaceId: '', path: [] as KnowledgeFolder[] });
  const offered = useRecord('library-places', 'spaces', (_id, signal) =>
    enterpriseApi.listKnowledgeSpaces().catch(() => {
      // An aborted request is no longer wanted, so its failure is not reported.
      if (!signal.aborted) toast.error('加载资料库失败');
      return undefined;
    }),
  );
  const spaces = offered.value?.spaces ?? [];
  // Falls back to the first space when none was chosen or the chosen one isn't in the list. With
  // no spaces it is undefined, which disables the save button.
  const space = spaces.find(({ id }) => id === place.spaceId) ?? spaces.at(0);
  const parentId = place.path.at(-1)?.id ?? knowledgeRootFolderId;
  // Shares its record name with the list of spaces; the colon keeps these keys apart from
  // "spaces". Without a space there is no key, and the loader's `space!` relies on not being run
  // then.
  const level = useRecord('library-places', space && `${space.id}:${parentId}`, () =>
    enterpriseApi.listKnowledgeFolders({ spaceId: space!.id, parentId }),
  );
  // Loading covers both steps, so the message about missing subfolders waits until the spaces and
  // the folders have been answered.
  return {
    spaces,
    space,
    path: place.path,
    folders: level.value?.folders ?? [],
    loading: offered.loading || level.loading,
    // Starts at the root, because the old path's folders belong to another space.
    chooseSpace: (spaceId: string) => setPlace({ spaceId, path: [] }),
    // Keeps the spaceId as it is, even when it is empty and the first space is in use.
    setPath: (path: KnowledgeFolder[]) => setPlace({ ...place, path }),
  };
}
