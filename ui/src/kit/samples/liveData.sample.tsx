/*
 * Shows three ways of working with remote data, one per tab: a searched and paged list of cards, a
 * list that grows page by page, and a panel with instant switches, a polled task and streamed
 * text. No server is involved: the notices are built in memory and short waits take the place of
 * network time. The query string picks the first tab with `tab`, and `api=down` makes the card
 * list start in its failing state.
 */
import { useRef, useState } from 'react';
import {
  Button,
  ClickableCard,
  FilterBar,
  LedgerBody,
  LinearProgress,
  LoadMoreSentinel,
  type Page,
  PersonnelContent,
  PersonnelPage,
  PersonnelPageHeader,
  PersonnelPanel,
  PersonnelTabs,
  SearchField,
  Stack,
  Switch,
  Tab,
  toast,
  useInfiniteList,
  useInstantSwitch,
  useLedger,
  useStream,
  useTaskPolling,
} from '..';

interface Notice {
  id: string;
  title: string;
  text: string;
}
/**
 * Builds 64 notices with ids from 1. Indexes divisible by 3 (0, 3, 6 and so on) get the long text,
 * so cards of different heights stand next to each other.
 */
const notices: Notice[] = Array.from({ length: 64 }, (_, index) => ({
  id: String(index + 1),
  title: `第 ${index + 1} 号通知`,
  text:
    index % 3
      ? '请在本周五之前完成年检'
      : '节假日期间车辆统一停放在公司地下车库，钥匙交由行政部保管；如需用车，请提前一个工作日提交申请并注明原因。',
}));
const wait = (ms: number) => new Promise(resolve => setTimeout(resolve, ms));
/**
 * Pages count from 1: page 2 of size 10 is `slice(10, 20)`. The last page may be short, as page 7
 * of 64 notices holds 4. `total` is the length of the whole list passed in, not of the slice, so a
 * filtered list must be passed already filtered.
 */
const pageOf = (list: Notice[], page: number, size: number): Page<Notice> => ({
  items: list.slice((page - 1) * size, page * size),
  total: list.length,
});

/** Cards with a pager; a load error is shown above them. */
function Cards() {
  const [down, setDown] = useState(new URLSearchParams(location.search).get('api') === 'down');
  const ledger = useLedger(
    'notices',
    async ({ keyword, page, pageSize }) => {
      await wait(200);
      // Page 1 still loads while the service is down, so the failure shows up on moving to a later
      // page, with rows already loaded.
      if (down && page > 1) throw new Error('通知服务正在维护，请稍后再试');
      return pageOf(
        notices.filter(notice => notice.title.includes(keyword)),
        page,
        pageSize,
      );
    },
    { keyword: '' },
    { pageSize: 10, failure: 'notice' },
  );
  return (
    <>
      <FilterBar>
        <SearchField
          value={ledger.filters.keyword}
          onSearch={keyword => ledger.search({ keyword })}
          placeholder="搜索通知"
          buttonText="查询"
        />
        <Button onClick={() => setDown(!down)}>{down ? '恢复连接' : '断开连接'}</Button>
      </FilterBar>
      <LedgerBody ledger={ledger} empty={narrowed => ({ title: narrowed ? '没有符合条件的通知' : '还没有通知' })}>
        {rows => (
          <Stack spacing={1}>
            {rows.map(notice => (
              <ClickableCard key={notice.id} onClick={() => toast.info(notice.title)}>
                <strong>{notice.title}</strong>
                <div>{notice.text}</div>
              </ClickableCard>
            ))}
          </Stack>
        )}
      </LedgerBody>
    </>
  );
}

/**
 * Extends one list as the sentinel asks for more. With 16 notices a page, the 64 notices fill
 * exactly 4 pages.
 */
function Endless() {
  const list = useInfiniteList({
    name: 'notices',
    resetKey: 'all',
    errorMessage: '加载更多通知失败',
    fetchPage: async page => {
      await wait(200);
      return pageOf(notices, page, 16);
    },
  });
  return (
    <Stack spacing={1}>
      {list.items.map(notice => (
        <PersonnelPanel key={notice.id} compact>
          {notice.title}
        </PersonnelPanel>
      ))}
      <LoadMoreSentinel hasMore={list.hasMore} loading={list.loading} failed={list.failed} onLoad={list.loadMore} />
    </Stack>
  );
}

const settings = ['到期前三天提醒我', '年检前一个月提醒我', '这一项总是保存失败'];

function Live() {
  const [stored, setStored] = useState<Record<string, boolean>>({});
  // `stored` plays the server's part: it changes only after the wait has succeeded. The switch
  // asks `shown` for its position and passes the stored value, or false for a setting that was
  // never saved.
  const switches = useInstantSwitch(
    'settings',
    async (id, on) => {
      await wait(300);
      // Throws before `setStored`, so the third setting never reaches the stored values.
      if (id === settings[2]) throw new Error('服务器拒绝了这项设置');
      setStored(now => ({ ...now, [id]: on }));
    },
    { success: '设置已保存' },
  );
  // The ref keeps the time of the first render; a plain variable would restart the export on each
  // render.
  const started = useRef(Date.now());
  // Progress is derived from elapsed time at 1 percent per 50 ms: after 2500 ms it is 50, and
  // after about 5 seconds the cap holds it at 100. At 100 `isActive` turns false, which marks the
  // task as finished.
  const { tasks } = useTaskPolling(
    async () => [{ id: 'export', percent: Math.min(100, Math.round((Date.now() - started.current) / 50)) }],
    { resetKey: 'export', everyMs: 500, isActive: task => task.percent < 100, onFinished: () => toast.success('导出完成') },
  );
  const [text, setText] = useState('');
  const stream = useStream(
    async (input: string, onMessage: (piece: string) => void, signal) => {
      for (const piece of input) {
        // Checked before each character, so after a stop the wait under way still ends but no
        // further piece is sent.
        if (signal.aborted) break;
        onMessage(piece);
        await wait(60);
      }
    },
    (piece: string) => setText(now => now + piece),
    '生成失败',
  );
  // The text is emptied first because pieces are appended to whatever is there; otherwise a second
  // run would continue behind the first.
  const write = () => {
    setText('');
    void stream.run('车辆使用情况良好，本月没有超期未归还的车辆，建议安排两辆车进行保养。');
  };
  return (
    <Stack spacing={2}>
      <PersonnelPanel>
        {settings.map(name => (
          <Stack key={name} direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between' }}>
            {name}
            <Switch
              checked={switches.shown(name, stored[name] ?? false)}
              disabled={switches.busy(name)}
              onChange={event => switches.turn(name, event.target.checked)}
              slotProps={{ input: { 'aria-label': name } }}
            />
          </Stack>
        ))}
      </PersonnelPanel>
      <PersonnelPanel>
        正在导出
        {tasks.map(task => (
          <LinearProgress key={task.id} variant="determinate" value={task.percent} aria-label="导出进度" sx={{ mt: 1 }} />
        ))}
      </PersonnelPanel>
      <PersonnelPanel>
        <p>{text || '点击按钮生成说明'}</p>
        {stream.running ? <Button onClick={stream.stop}>停止</Button> : <Button onClick={write}>生成说明</Button>}
      </PersonnelPanel>
    </Stack>
  );
}

/**
 * The elements are created once, but only the chosen one is rendered. Changing the tab unmounts
 * the previous one, so its local state, such as the saved switches or the streamed text, starts
 * afresh on return.
 */
const tabs = { cards: <Cards />, endless: <Endless />, live: <Live /> };

export default function LiveData() {
  // The address is read for the first render only; later tab changes stay in state and do not
  // alter it.
  const [tab, setTab] = useState((new URLSearchParams(location.search).get('tab') ?? 'cards') as keyof typeof tabs);
  return (
    <PersonnelPage>
      <PersonnelPageHeader
        title="数据"
        description="读取、保存和跟踪服务器上的内容"
        tabs={
          <PersonnelTabs value={tab} onChange={(_event, next) => setTab(next)} aria-label="数据的用法">
            <Tab value="cards" label="卡片列表" />
            <Tab value="endless" label="不断延长的列表" />
            <Tab value="live" label="开关、任务和流" />
          </PersonnelTabs>
        }
      />
      <PersonnelContent>{tabs[tab]}</PersonnelContent>
    </PersonnelPage>
  );
}
