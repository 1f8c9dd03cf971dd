/*
 * Saves three videos of which the second fails at first, then presses the same button again in the
 * dialog that stayed open. The final listing shows whether the retry went on from the failure or
 * began anew.
 */
import { expect, test, vi } from 'vitest';
import { enterpriseApi } from '../../api';
import { eventually, page, see } from '../../testing/render';
import { renderSignedIn } from '../../testing/signedIn';
import { AddToLibraryDialog } from './AddToLibraryDialog';

test('a retry continues with the video that failed', async () => {
  // The blobs have no type, so the video/mp4 expected below can't come from them.
  const videos = ['甲', '乙', '丙'].map(name => ({ name: `${name}.mp4`, url: URL.createObjectURL(new Blob([name])) }));
  const onClose = vi.fn();
  await renderSignedIn(<AddToLibraryDialog videos={videos} onClose={onClose} />, { as: 'member' });
  // Taken before the spy is set, so it is the real function and not the spy itself.
  const create = enterpriseApi.createKnowledgeSourceFromFile;
  // 甲 is saved and 乙 is refused; later calls reach the real function again.
  vi.spyOn(enterpriseApi, 'createKnowledgeSourceFromFile')
    .mockImplementationOnce(create)
    .mockRejectedValueOnce(Object.assign(new Error('容量不足'), { status: 400 }));
  await page.getByRole('button', { name: /门店运营/ }).click();
  const save = page.getByRole('button', { name: '加入当前位置' });
  await save.click();
  await see('容量不足');
  await save.click();
  await eventually(() => expect(onClose).toHaveBeenCalled());
  const { sources } = await enterpriseApi.listKnowledgeSources({ folderId: 'folder-stores', sourceType: 'file' });
  // Each title appears once: a retry from the start would have listed 甲 twice.
  expect(sources.map(({ title, mimeType }) => `${title} ${mimeType}`)).toEqual(['丙 video/mp4', '乙 video/mp4', '甲 video/mp4']);
});
