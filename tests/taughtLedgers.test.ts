// Ordinary office work, taught with real input on ledgers made with the usual component libraries. The server's records judge the run.
import { expect, test } from 'vitest';
import { compileRecording } from '../standins/server/areas/browser/compileRecording';
import { type Clerk, clerkAt } from './support/ledgers/clerk';
import { createOffice } from './support/ledgers/office';
import { type Person, setUpTeaching } from './support/taughtPages';

const office = createOffice();
const { teach, replay } = setUpTeaching(office.answer);

interface Task {
  name: string;
  work(clerk: Clerk, library: string): Promise<unknown>;
  /** What the server has accepted after the demonstration. */
  accepted: string[];
  /** What has changed before the run. */
  meanwhile?(): void;
  /** What the server has accepted after the run, if that differs. */
  acceptedInRun?: string[];
  /** Starts with the question about each click on. */
  annotates?: boolean;
}

const libraries = ['element-plus', 'ant-design', 'layui'];

const tasks: Task[] = [
  {
    name: 'a new order with every kind of field, while there are other customers',
    async work({ press, choose, enter, fill, type, read }, library) {
      await press('新建');
      await read('新建出库单');
      await enter('客户');
      type('云溪');
      await press('云溪茶庄');
      await choose('仓库', '二号仓');
      await choose('地区', '浙江');
      if (library === 'layui') await enter('地区', 230); // it has a list for each level
      await press('宁波');
      await enter('出库日期');
      await press('18');
      // Only a 2 is typed, yet 12 is accepted: the digit lands behind the 1 that the field starts
      // with.
      await enter('数量', 80);
      type('2');
      await press('送货');
      await enter('加急');
      await fill('备注', '尽快');
      await press('保存');
      await read('CK20260013');
    },
    accepted: [`新建 云溪茶庄 二号仓 浙江/宁波 ${new Date().toLocaleDateString('sv').slice(0, 8)}18 12 加急 送货 尽快`],
    // In the run, typing 云溪 fits this customer too, so the step must go by the full name 云溪茶庄 and
    // not by being the one match.
    meanwhile: () => office.addCustomer('云溪茶行'),
  },
  {
    name: 'an order is approved, while its customer has sent another one',
    async work({ press, read }) {
      await press('通过', 'CK20260003');
      await read('确定通过吗？');
      await press('确定');
      await read('操作成功');
    },
    accepted: ['通过 CK20260003'],
    meanwhile: () => office.addOrder('CK20260013', '云溪茶具'),
  },
  {
    name: 'a switch that is on already stays on',
    async work({ flip, read }) {
      await flip('CK20260002');
      await read('操作成功');
    },
    accepted: ['启用 CK20260002'],
    // Another flip would turn the switch off again, so the run must notice its state and send
    // nothing.
    meanwhile: () => office.enable('CK20260002'),
    acceptedInRun: [],
  },
  {
    name: 'all orders of a page are approved, but for those that are done',
    annotates: true,
    async work({ press, nameStep, answer, read }) {
      await press('通过', 'CK20260003');
      await nameStep('点击');
      // The demonstration approves just CK20260003. This answer widens the step to the page, so
      // the run approves 1, 3 and 4 and passes over CK20260002.
      await answer('按顺序处理当前页面全部');
      await read('确定通过吗？');
      await press('确定');
      await nameStep('点击');
      await read('操作成功');
    },
    accepted: ['通过 CK20260003'],
    acceptedInRun: ['通过 CK20260001', '通过 CK20260003', '通过 CK20260004'],
  },
];
/**
 * Four tasks with three libraries give twelve cases.
 */
const cases = tasks.flatMap(task => libraries.map(library => ({ library, ...task })));

// The default applies only when acceptedInRun is undefined. The empty list of the switch task
// stays as it is and means that nothing may be accepted.
test.each(cases)('$library: $name', async ({ library, annotates, work, accepted, meanwhile, acceptedInRun = accepted }) => {
  office.restart();
  const demonstrate = async (person: Person) => {
    const clerk = clerkAt(person);
    await clerk.read('CK20260001');
    await work(clerk, library);
    await expect.poll(office.accepted).toEqual(accepted);
  };
  const recording = await teach(`/${library}`, demonstrate, { annotates });
  // The restart clears what the demonstration has sent, so that the last check sees the run alone.
  // The change of meanwhile has to come after it, or the run would not meet that change.
  office.restart();
  meanwhile?.();
  const { result } = await replay(compileRecording(recording));
  await expect.poll(office.accepted).toEqual(acceptedInRun);
  // Filtering for failed steps makes a failing test print them, where a bare flag would tell
  // nothing.
  expect(result.runTrace.filter(({ ok }) => !ok)).toEqual([]);
});
