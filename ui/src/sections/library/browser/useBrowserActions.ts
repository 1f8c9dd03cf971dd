/*
 * Builds the actions that change a library: deleting, moving and renaming, plus the menus that
 * start them. A click first leads to a confirmation, a text prompt or a dialog; the confirmed
 * change then runs through a `useSave` handler tied to the library's data. Once entries are
 * deleted or moved, the shared browser state is adjusted so that neither the path nor the
 * selection refers to them any more.
 */
import { enterpriseApi } from '../../../api';
import type { KnowledgeBatch, KnowledgeFolder, KnowledgeSource, KnowledgeSpace } from '../../../api/library';
import { askText, type Command, confirm, isRefusal, sentenceOf, toast, useSave } from '../../../kit';
import { knowledgeData } from '../knowledgeItems';
import { type Entry, idOf, nameOf, without } from './position';
import type { BrowserState } from './useBrowserState';

const toBatch = (entries: Entry[]): KnowledgeBatch => ({
  folders: entries.filter(entry => entry.type === 'folder').map(idOf),
  sources: entries.filter(entry => entry.type === 'source').map(idOf),
});
/**
 * `batchText('删除', 3, 1)` gives “已删除 3 项，1 项失败”; with 0 failures the second half is left out.
 */
const batchText = (verb: string, done: number, failed: number) => `已${verb} ${done} 项${failed > 0 ? `，${failed} 项失败` : ''}`;
const batchTone = ({ failed }: { failed: number }) => (failed > 0 ? 'error' : 'success');
const deletion = (title: string, what: string, note = '删除后可以在回收站恢复。') => ({
  title,
  message: `确定删除${what}吗？`,
  note,
  confirmText: '删除',
  danger: true,
});
const withContents = '其中的内容会一并删除，之后可以在回收站恢复。';

function deleteEntry(entry: Entry) {
  // The chosen function is called detached from `enterpriseApi`, so it must not depend on `this`.
  const remove = entry.type === 'folder' ? enterpriseApi.deleteKnowledgeFolder : enterpriseApi.deleteKnowledgeSource;
  return remove(idOf(entry));
}

/** Takes the place of a batch whose response was lost: repeated, it would count what it has deleted already as failed. */
async function deleteEach(entries: Entry[]) {
  let failed = 0;
  for (const entry of entries) {
    // Entries go one after another. A refusal is counted and the loop goes on; any other error
    // ends it, with the remaining entries untouched. Of 5 entries with 2 refusals, the result is 3
    // deleted and 2 failed.
    await deleteEntry(entry).catch(error => {
      if (!isRefusal(error)) throw error;
      failed += 1;
    });
  }
  return { deleted: entries.length - failed, failed };
}

/** The browser's changes that need no form. Each one reloads the library afterwards. */
export function useBrowserActions({ dataSource, space, goTo, setPosition, setSelection, setDialog }: BrowserState) {
  const spaceId = space?.id ?? '';
  // Takes the entries first and the answer later, so that it fits into `then` and hands the answer
  // on unchanged. The updater form works on the position at the time of the answer, which keeps
  // any navigation made during the request.
  const afterRemoval =
    (entries: Entry[]) =>
    <Answer>(answer: Answer) => {
      setPosition(position => without(position, entries));
      // Empties the selection without leaving selection mode: a map becomes an empty map, and
      // undefined stays undefined.
      setSelection(selected => selected && new Map());
      return answer;
    };
  /** The response doesn't name what has failed: it is what the list still shows, and all of it if nothing was done. */
  const afterBatch =
    (entries: Entry[]) =>
    <Answer extends { failed: number }>(answer: Answer) => {
      // With every entry failed, nothing has left its place, so the position and the selection
      // stay for another try.
      if (answer.failed >= entries.length) return answer;
      afterRemoval(entries)(answer);
      // Only a full success ends selection mode. If 1 of 4 entries failed, the mode stays on with
      // nothing selected, and the remaining entry can be picked again.
      if (answer.failed === 0) setSelection(undefined);
      return answer;
    };

  const deleteSpace = useSave(
    knowledgeData,
    async (id: string) => {
      await enterpriseApi.deleteKnowledgeSpace(id);
      // Leave the space now; otherwise its open item is reloaded and reported as missing.
      if (id === spaceId) goTo(undefined);
    },
    { failure: '资料库删除失败' },
  );
  // Shared by the two handlers below, which differ in their failure text alone.
  const deleteOne = (entry: Entry) => deleteEntry(entry).then(afterRemoval([entry]));
  const deleteFolder = useSave(knowledgeData, deleteOne, { failure: '目录删除失败' });
  const deleteSource = useSave(knowledgeData, deleteOne, { failure: '资料删除失败' });
  const rename = useSave(
    knowledgeData,
    ({ id, title }: { id: string; title: string }) => enterpriseApi.updateKnowledgeSource(id, { title }),
    {
      success: '资料已重命名',
      failure: '资料重命名失败',
    },
  );
  const moveOne = useSave(
    knowledgeData,
    ({ entry, target }: { entry: Entry; target?: KnowledgeFolder }) => {
      // Folders and items have separate endpoints but take the same destination: the open space,
      // and the target folder if there is one.
      const move = entry.type === 'folder' ? enterpriseApi.moveKnowledgeFolder : enterpriseApi.moveKnowledgeSource;
      return move(idOf(entry), { targetSpaceId: spaceId, targetFolderId: target?.id }).then(afterRemoval([entry]));
    },
    { success: '已移动', failure: '移动失败' },
  );
  const batchMove = useSave(
    knowledgeData,
    ({ entries, target }: { entries: Entry[]; target?: KnowledgeFolder }) =>
      enterpriseApi
        .batchMoveKnowledgeItems({ ...toBatch(entries), targetSpaceId: spaceId, targetFolderId: target?.id })
        .then(afterBatch(entries)),
    { success: ({ moved, failed }) => batchText('移动', moved, failed), successTone: batchTone, failure: '移动失败' },
  );
  // Both ways return the same two counts, `deleted` and `failed`, so the follow-up and the message
  // needn't know which one ran.
  const batchDelete = useSave(
    knowledgeData,
    async (entries: Entry[], { isRepeat }) =>
      afterBatch(entries)(await (isRepeat ? deleteEach(entries) : enterpriseApi.batchDeleteKnowledgeItems(toBatch(entries)))),
    {
      success: ({ deleted, failed }) => batchText('删除', deleted, failed),
      successTone: batchTone,
      failure: '批量删除失败',
    },
  );

  /** Lists carry only the beginning of a text, which must not be saved in place of the whole. */
  async function editSource({ id, spaceId: itsSpaceId }: KnowledgeSource) {
    // The dialog opens only once the full item has arrived. If loading fails, a toast tells why
    // and no dialog appears.
    try {
      setDialog({ kind: 'item', source: (await enterpriseApi.getKnowledgeSource(id, { dataSource, spaceId: itsSpaceId })).source });
    } catch (error) {
      toast.error(sentenceOf(error, '资料加载失败'));
    }
  }

  function askToRename(entry: Entry) {
    // A folder is renamed in its form dialog, while an item needs just a prompt for its title,
    // which starts with the present one.
    if (entry.type === 'folder') return setDialog({ kind: 'folder', folder: entry.folder });
    const { id, title: start } = entry.source;
    void askText({ title: '重命名资料', message: '', label: '资料标题', start, confirmText: '保存' }, title => rename.run({ id, title }));
  }

  function askToDelete(entry: Entry) {
    const name = `“${nameOf(entry)}”`;
    if (entry.type === 'folder') void confirm(deletion('删除文件夹', name, withContents), () => deleteFolder.run(entry));
    else void confirm(deletion('删除资料', name), () => deleteSource.run(entry));
  }

  return {
    editSource,
    askToRename,
    askToDelete,
    moveItemInto: (entry: Entry, target: KnowledgeFolder) => moveOne.run({ entry, target }),
    batchMove,
    askToDeleteAll: (entries: Entry[]) => confirm(deletion('批量删除', `选中的 ${entries.length} 项`), () => batchDelete.run(entries)),
    // A folder gets no separate edit command, since renaming already opens its form.
    entryCommands: (entry: Entry): Command[] => [
      { label: '重命名', onClick: () => askToRename(entry) },
      ...(entry.type === 'source' ? [{ label: '编辑', onClick: () => editSource(entry.source) }] : []),
      { label: '移动到', onClick: () => setDialog({ kind: 'move', entries: [entry] }) },
      { label: '删除', danger: true, onClick: () => askToDelete(entry) },
    ],
    // `own` is the space of the card whose menu was opened, which needn't be the space the browser
    // is in. Here the confirmation travels with the command as `ask` instead of being opened by
    // the handler.
    spaceCommands: (own: KnowledgeSpace): Command[] => [
      { label: '编辑', onClick: () => setDialog({ kind: 'space', space: own }) },
      { label: '删除', danger: true, ask: deletion('删除资料库', `“${own.name}”`, withContents), onClick: () => deleteSpace.run(own.id) },
    ],
  };
}
export type BrowserActions = ReturnType<typeof useBrowserActions>;
