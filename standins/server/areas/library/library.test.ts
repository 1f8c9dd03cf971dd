/*
 * Runs the library operations end to end through a signed-in API client on the sample library.
 * Each test calls openLibrary for its own server and client, then changes the library and checks
 * the result by searching, listing or expecting a refusal. The expected ids, titles and counts
 * come from the seed data, so changing the seeds can break these tests.
 */
import { expect, test } from 'vitest';
import { openServer } from '../../../../tests/support/server';
import { makeDocx, storeFile } from '../../storage';

const spaceId = 'space-team-qinglan';

async function openLibrary() {
  const server = await openServer();
  const api = server.signedIn('林晓').enterprise;
  // Returns the matching titles only, so a test can compare them with a plain list.
  const found = async (q: string) =>
    (await api.searchKnowledgeItems({ q, type: 'source' })).items.map(item => 'title' in item && item.title);
  return { server, api, found };
}

test('an uploaded Word document is found by a word inside it', async () => {
  const { server, api, found } = await openLibrary();
  const { url, size, type, name } = storeFile(server.kit, '审评.docx', makeDocx(['汤色嫩绿，带兰花豆香']));
  await api.createKnowledgeSourceFromFile({
    spaceId,
    title: '审评记录',
    filePath: url,
    originalFileName: name,
    fileSize: size,
    mimeType: type,
  });
  // The title does not contain the searched word, so the match has to come from the document's
  // text.
  expect(await found('兰花豆香')).toEqual(['审评记录']);
});

test('a folder is moved, deleted and restored with its contents, and never below itself', async () => {
  const { api, found } = await openLibrary();
  // The first target is the folder itself and the second is its child, and both must be refused.
  for (const targetFolderId of ['folder-products', 'folder-longjing'])
    await expect(api.moveKnowledgeFolder('folder-products', { targetSpaceId: spaceId, targetFolderId })).rejects.toThrow(
      '不能把文件夹移动到',
    );

  await api.moveKnowledgeFolder('folder-products', { targetSpaceId: 'space-brand' });
  // Only the outer folder was moved, so finding the inner one in the new space shows that contents
  // follow.
  const { sources } = await api.listKnowledgeSources({ spaceId: 'space-brand', folderId: 'folder-longjing' });
  expect(sources).toHaveLength(2);

  // The source goes first, because it can no longer be reached once its folder is deleted.
  await api.deleteKnowledgeSource(sources[1].id);
  await api.deleteKnowledgeFolder('folder-products');
  expect(await found('狮峰山')).toEqual([]);
  // The source deleted earlier is not listed, since its folder is deleted too.
  expect((await api.listDeletedKnowledgeItems()).items).toMatchObject([{ name: '产品资料', location: '品牌素材库' }]);
  await expect(api.restoreKnowledgeSource(sources[1].id)).rejects.toThrow('请先恢复');

  await api.restoreKnowledgeFolder('folder-products');
  // The picture also has this word in its title but stays hidden, because it was deleted on its
  // own.
  expect(await found('狮峰山')).toEqual(['明前龙井产品手册']);
});

test('a batch counts its failures, and an item does not fail because its folder is in the same batch', async () => {
  const { api } = await openLibrary();
  // The source lies in the second folder and that one in the first. The third is a system folder,
  // which accounts for the one failure.
  const batch = { folders: ['folder-products', 'folder-longjing', 'folder-synced'], sources: ['folder-longjing-item-1'] };
  expect(await api.batchDeleteKnowledgeItems(batch)).toEqual({ deleted: 3, failed: 1 });
});

test('members change nothing, nobody changes the public library, and another team sees nothing', async () => {
  const { server, api } = await openLibrary();
  await expect(server.signedIn('陈思雨').enterprise.deleteKnowledgeFolder('folder-products')).rejects.toThrow('管理员');
  const [publicItem] = (await api.listKnowledgeSources({ spaceId: 'space-public' })).sources;
  // The public item is not on the team's own shelf, so the answer is "not found" and not
  // "forbidden".
  await expect(api.deleteKnowledgeSource(publicItem.id)).rejects.toThrow('不存在');
  const studio = server.as(server.people.signIn('user-1', 'team-studio').token).enterprise;
  expect((await studio.listKnowledgeSources({ spaceId })).sources).toEqual([]);
});
