// Ordinary office work, taught with real input on ledgers made with the usual component libraries. The server's records judge the run.
import { expect, test } from 'vitest';
import { compileRecording } from '../standins/server/areas/browser/compileRecording';
import { type Clerk, clerkAt } from './support/ledgers/clerk';
import { createOffice } from './support/ledgers/office';
import { setUpTeaching } from './support/taughtPages';

const office = createOffice();
const { teach, replay } = setUpTeaching(office.answer);

interface Task {
  name: string;
  work(clerk: Clerk): Promise<unknown>;
  /** What the server has accepted at the end. */
  accepted: string[];
}

const tasks: Task[] = [
  {
    name: 'a new order with every kind of field',
    async work({ press, choose, enter, fill, type, read }) {
      await press('新建');
      await read('新建出库单');
      await enter('客户');
      type('云溪');
      await press('云溪茶庄');
      await choose('仓库', '二号仓');
      await press('送货');
      await enter('加急');
      await fill('备注', '尽快');
      await press('保存');
      await read('CK20260013');
    },
    accepted: ['新建 云溪茶庄 二号仓   1 加急 送货 尽快'],
  },
  {
    name: 'an order is approved',
    async work({ press, read }) {
      await press('通过', 'CK20260003');
      await press('确定');
      await read('操作成功');
    },
    accepted: ['通过 CK20260003'],
  },
  {
    name: 'a switch in a row',
    async work({ flip, read }) {
      await flip('CK20260002');
      await read('操作成功');
    },
    accepted: ['启用 CK20260002'],
  },
  {
    name: 'a note in a drawer',
    async work({ press, fill, read }) {
      await press('2');
      await press('详情', 'CK20260007');
      await press('跟进记录');
      await fill('跟进内容', '已联系');
      await press('添加');
      await read('操作成功');
    },
    accepted: ['跟进 CK20260007 已联系'],
  },
];
const cases = ['element-plus', 'ant-design', 'layui'].flatMap(library => tasks.map(task => ({ library, ...task })));

test.each(cases)('$library: $name', async ({ library, work, accepted }) => {
  office.restart();
  const recording = await teach(`/${library}`, async person => {
    const clerk = clerkAt(person);
    await clerk.read('CK20260001');
    await work(clerk);
    await expect.poll(office.accepted).toEqual(accepted);
  });
  office.restart();
  const { result } = await replay(compileRecording(recording));
  expect(office.accepted()).toEqual(accepted);
  expect(result.runTrace.filter(({ ok }) => !ok)).toEqual([]);
});
