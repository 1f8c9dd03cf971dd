import { expect, test } from 'vitest';
import { feedbackTable } from '../../../../common/api/feedback';
import { openServer } from '../../../../tests/support/server';

test('a screenshot is read only by its sender, and a vote belongs to one explanation', async () => {
  const server = await openServer();
  const api = server.signedIn('陈思雨').client(feedbackTable);
  const { id } = await api.uploadImage(new File(['png'], '截图.png', { type: 'image/png' }));
  await expect(server.signedIn('林晓').client(feedbackTable).image(id)).rejects.toThrow('图片不存在');

  const description = '导出按钮没有反应';
  const { item } = await api.create({
    eventId: 'e1',
    platform: 'desktop',
    category: 'bug',
    title: description,
    description,
    diagnostics: {},
    imageIds: [id],
  });
  await fetch(`${server.origin}/operator/feedback`, { method: 'POST', body: new URLSearchParams({ id: item.id, resolution: '已修复' }) });
  await expect(api.vote(item.id, 1, 0)).rejects.toThrow('优化说明已更新');
  await api.vote(item.id, -1, 1);
  expect((await api.list()).items).toMatchObject([{ status: 'resolved', resolution: '已修复', ownVote: -1 }]);
});
