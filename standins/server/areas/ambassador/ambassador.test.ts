/*
 * Follows a member's promotion code from refused to allowed and back, as the owner switches the
 * permission. The steps build on each other's state, so their order matters.
 */
import { expect, test } from 'vitest';
import { ambassadorTable } from '../../../../common/api/ambassador';
import { openServer } from '../../../../tests/support/server';

test('a member promotes only while a gold ambassador allows it, and manages nobody', async () => {
  const server = await openServer();
  const [owner, member] = ['林晓', '陈思雨'].map(name => server.signedIn(name));
  const center = member.client(ambassadorTable);
  const code = (kind = 'general') => center.getPromotionCode({ kind });
  expect(await member.enterprise.getAmbassadorMe()).toEqual({});
  await expect(code()).rejects.toThrow('未开通');

  // Counts only existing rows that were switched on; the member's new row goes into createdCount.
  expect(await owner.enterprise.updateMemberAmbassadorPermissions(true)).toMatchObject({ enabled: true, enabledCount: 1 });
  expect((await code()).code.imageDataUrl).toMatch(/^data:image\/png/);
  await expect(code('agent-invite')).rejects.toThrow('不能邀请代理');
  await expect(member.enterprise.updateMemberAmbassadorPermissions(false)).rejects.toThrow('仅金牌代理');
  const { items, hasMore } = await owner.client(ambassadorTable).listMembers({ kind: 'members' });
  expect([items.length, hasMore]).toEqual([20, true]);
  // The id exists, but it is one of the owner's recruits, so the member gets the same answer as
  // for an unknown id.
  await expect(center.updateMember(items[0].id, { remark: '', status: 'disabled' })).rejects.toThrow('成员不存在');

  await owner.enterprise.updateMemberAmbassadorPermissions(false);
  await expect(code()).rejects.toThrow('已停用');
});
