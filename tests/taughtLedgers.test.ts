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
