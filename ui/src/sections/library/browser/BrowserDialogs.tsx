import { useState } from 'react';
import { enterpriseApi } from '../../../api';
import { type KnowledgeFolder, type KnowledgeSource, type KnowledgeSpace, knowledgeRootFolderId } from '../../../api/library';
import {
  Box,
  DialogButtons,
  EmptyState,
  type FieldDefinition,
  FolderIcon,
  FormDialog,
  findInList,
  LoadFailure,
  LoadingBlock,
  listFocus,
  OverlayFrame,
  oneLine,
  uiColors,
  useRecord,
  useSave,
} from '../../../kit';
import { FolderPath, FolderRow } from '../../../shared/libraryPicker';
import { KnowledgeImportDialog } from '../editors/KnowledgeImportDialog';
import { KnowledgeItemDialog } from '../editors/KnowledgeItemDialog';
import { knowledgeData } from '../knowledgeItems';
import type { Browser } from './browser';
import { DeletedEntriesDialog } from './DeletedEntriesDialog';
import { canMoveInto, type Entry } from './position';
import { useLevelFolders } from './useBrowserState';

interface DialogProps {
  browser: Browser;
  onClose(): void;
}

/** The dialog that an editable browser has open. */
export function BrowserDialogs({ browser }: { browser: Browser }) {
  const { dialog } = browser;
  const props = { browser, onClose: () => browser.setDialog(undefined) };
  switch (dialog?.kind) {
    case undefined:
      return null;
    case 'space':
      return <SpaceDialog space={dialog.space} onClose={props.onClose} />;
    case 'folder':
      return <FolderDialog {...props} folder={dialog.folder} />;
    case 'item':
      return <Editor {...props} source={dialog.source} />;
    case 'import':
      return <Editor {...props} imports />;
    case 'move':
      return <MoveDialog {...props} entries={dialog.entries} />;
    case 'deleted':
      return <DeletedEntriesDialog onClose={props.onClose} />;
  }
}

type SpaceForm = { name: string; description: string };
const spaceFields: FieldDefinition<SpaceForm>[] = [
  { key: 'name', label: '资料库名称', required: true, maxLength: 60 },
  { key: 'description', label: '描述', type: 'long', maxLength: 500 },
];
const toSpaceForm = (space?: KnowledgeSpace): SpaceForm => ({ name: space?.name ?? '', description: space?.description ?? '' });
const readSpace = (id: string) => findInList(id, async () => ({ items: (await enterpriseApi.listKnowledgeSpaces()).spaces }));
const isNamed = ({ name }: { name: string }) => name.trim() !== '';

function SpaceDialog({ space, onClose }: { space?: KnowledgeSpace; onClose(): void }) {
  const save = useSave(
    knowledgeData,
    (form: SpaceForm, call) => {
      const fields = { name: form.name.trim(), description: form.description.trim() };
      return call.store(
        space && { space },
        key => enterpriseApi.createKnowledgeSpace(fields, key),
        stored => enterpriseApi.updateKnowledgeSpace(stored.space.id, fields),
      );
    },
    { failure: '资料库保存失败' },
  );
  return (
    <FormDialog<SpaceForm>
      width="small"
      title={space ? '编辑资料库' : '新建资料库'}
      start={toSpaceForm(space)}
      stored={space && { read: () => readSpace(space.id).then(toSpaceForm) }}
      fields={spaceFields}
      ready={isNamed}
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}

const folderFields: FieldDefinition<{ name: string }>[] = [{ key: 'name', label: '文件夹名称', required: true, maxLength: 60 }];

function FolderDialog({ browser: { space, path, setPosition }, folder, onClose }: DialogProps & { folder?: KnowledgeFolder }) {
  const save = useSave(
    knowledgeData,
    async (form: { name: string }, call) => {
      const name = form.name.trim();
      await call.store(
        folder && { folder },
        key =>
          enterpriseApi.createKnowledgeFolder({ spaceId: space?.id ?? '', parentId: path.at(-1)?.id, name, folderType: 'custom' }, key),
        stored => enterpriseApi.updateKnowledgeFolder(stored.folder.id, { name }),
      );
      setPosition(position => ({ ...position, path: position.path.map(step => (step.id === folder?.id ? { ...step, name } : step)) }));
    },
    { failure: '目录保存失败' },
  );
  return (
    <FormDialog
      width="small"
      title={folder ? '重命名文件夹' : '新建文件夹'}
      subtitle={folder ? undefined : `位置：${path.at(-1)?.name ?? space?.name}`}
      start={{ name: folder?.name ?? '' }}
      fields={folderFields}
      ready={isNamed}
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}

/** An item's editor or the import, with all folders of the space to choose from. */
function Editor({ browser, source, imports, onClose }: DialogProps & { source?: KnowledgeSource; imports?: boolean }) {
  const spaceId = source?.spaceId ?? browser.space?.id;
  const { value } = useRecord('knowledge-folder-choice', spaceId, id => enterpriseApi.listKnowledgeFolders({ spaceId: id }), {
    failureText: '目录内容加载失败',
  });
  const editor = {
    knowledgeBases: browser.bases,
    knowledgeSpaces: browser.spaces,
    knowledgeFolders: value?.folders ?? browser.path,
    defaultSpaceId: spaceId,
    // An item at the top level stays there, whatever folder is shown.
    defaultFolderId: source ? undefined : browser.path.at(-1)?.id,
    onClose,
  };
  return imports ? <KnowledgeImportDialog {...editor} /> : <KnowledgeItemDialog {...editor} source={source} />;
}

function MoveDialog({ browser: { instance, dataSource, space, batchMove }, entries, onClose }: DialogProps & { entries: Entry[] }) {
  const [path, setPath] = useState<KnowledgeFolder[]>([]);
  const target = path.at(-1);
  const level = useLevelFolders(instance, dataSource, space?.id ?? '', target?.id ?? knowledgeRootFolderId);
  const folders = level.value?.folders.filter(folder => canMoveInto(entries, [folder])) ?? [];
  const { busy } = batchMove;
  return (
    <OverlayFrame
      title={`移动 ${entries.length} 项`}
      height={520}
      busy={busy}
      onClose={onClose}
      footer={
        <>
          <Box sx={{ ...oneLine, flex: 1, color: uiColors.muted }}>移动到：{target?.name ?? `${space?.name} 根目录`}</Box>
          <DialogButtons busy={busy} onCancel={onClose} onConfirm={async () => (await batchMove.run({ entries, target })).ok && onClose()}>
            {busy ? '移动中…' : '移动到这里'}
          </DialogButtons>
        </>
      }
    >
      <Box inert={busy} {...listFocus} sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1 }}>
        <FolderPath path={path} onChange={setPath} />
        {folders.map((folder, index) => (
          <FolderRow key={folder.id} folder={folder} first={index === 0} onOpen={() => setPath([...path, folder])} />
        ))}
        {level.loading && <LoadingBlock />}
        {!level.value && !level.loading && <LoadFailure onReload={level.reload} />}
        {level.value && folders.length === 0 && <EmptyState icon={<FolderIcon />} title="当前目录暂无子文件夹" />}
      </Box>
    </OverlayFrame>
  );
}
