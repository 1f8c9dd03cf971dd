/*
 * Shows the table component in four uses, one for each tab: plain, as a tree, as cards on narrow
 * windows, and with thousands of rows. The contracts come from one generator that derives their
 * values from the row's index, so the same count yields the same rows on every render. The address
 * chooses the first tab and the length of the long table; after that, state decides. Commands only
 * show a toast and change no row.
 */
import { useState } from 'react';
import {
  type Column,
  codeTable,
  DataTable,
  DetailGrid,
  ModulePage,
  PersonnelSectionHeader,
  PersonnelTabs,
  SearchField,
  SectionCard,
  Tab,
  ToneChip,
  toast,
} from '..';

interface Contract {
  id: string;
  name: string;
  partner: string;
  amount: string;
  signed: string | null;
  state: string;
  note: string;
}
interface Subject {
  code: string;
  name: string;
  balance: string;
  children?: Subject[];
}

/**
 * Maps a state's code to its label and tone. The columns and the cards both look codes up here, so
 * a new code needs an entry before a contract uses it.
 */
const states = codeTable({
  draft: ['草稿', 'muted'],
  active: ['履行中', 'info'],
  expiring: ['即将到期', 'attention'],
  done: ['已完成', 'success'],
});
/**
 * The generator picks from these by index modulo 4, so a fifth code is not used until that number
 * changes too.
 */
const codes = ['draft', 'active', 'expiring', 'done'];
const longName =
  '关于二〇二六年度华东地区仓储、运输与末端配送一体化服务以及相关信息系统建设、维护和人员培训的框架合作协议（含补充条款三份）';

/**
 * Index 3, for example, gives the id HT-2026-00004, the name 广告投放合同, the first partner (3 % 3 =
 * 0), the amount 23,757.00 (3 × 7,919), no signing date (3 % 5 = 3) and the state `done`. Index 1
 * gets the very long name, to show how a cell copes with it.
 */
const contracts = (count: number): Contract[] =>
  Array.from({ length: count }, (_, index) => ({
    id: `HT-2026-${String(index + 1).padStart(5, '0')}`,
    name: index === 1 ? longName : `${['办公设备采购', '技术服务', '房屋租赁', '广告投放'][index % 4]}合同`,
    partner: ['上海云帆科技有限公司', '苏州工业园区恒力精密机械制造股份有限公司', '北京远山文化'][index % 3],
    amount: `${((index * 7_919) % 900_000).toLocaleString('zh-CN')}.00`,
    signed: index % 5 === 3 ? null : `2026-0${1 + (index % 9)}-1${index % 10}`,
    state: codes[index % 4],
    note: '双方确认后生效',
  }));

/**
 * Shared by the contract tables. A column without `align` follows the table's own `align`, which
 * only the first table on the plain tab sets.
 */
const columns: Column<Contract>[] = [
  { title: '合同编号', dataIndex: 'id', fixed: 'left', width: 140 },
  { title: '合同名称', dataIndex: 'name', align: 'left' },
  { title: '合作方', dataIndex: 'partner', ellipsis: true, align: 'left' },
  { title: '金额（元）', dataIndex: 'amount', align: 'right' },
  { title: '签订日期', dataIndex: 'signed' },
  { title: '状态', cell: contract => <ToneChip table={states} code={contract.state} dot /> },
];
/**
 * Codes are unique across all levels, because the tree uses them as row keys and remembers folded
 * branches by them. Balances add up from the inside: 4,300 and 1,200,000 make the 1,204,300 of the
 * top row.
 */
const subjects: Subject[] = [
  {
    code: '1001',
    name: '货币资金',
    balance: '1,204,300.00',
    children: [
      { code: '100101', name: '库存现金', balance: '4,300.00' },
      {
        code: '100102',
        name: '银行存款',
        balance: '1,200,000.00',
        children: [{ code: '10010201', name: '基本户', balance: '1,200,000.00' }],
      },
    ],
  },
  { code: '1122', name: '应收账款', balance: '88,000.00' },
];

/**
 * Built anew for each row, so that the archive command can be disabled with a hint unless the
 * contract is `done`, and the question before a deletion can name the contract.
 */
const commands = (contract: Contract) => [
  { label: '查看', onClick: () => toast.info(`查看 ${contract.id}`) },
  { label: '编辑', onClick: () => toast.info(`编辑 ${contract.id}`) },
  {
    label: '归档',
    disabled: contract.state !== 'done',
    hint: contract.state === 'done' ? undefined : '只有已完成的合同可以归档',
    onClick: () => toast.success('合同已归档'),
  },
  { label: '删除', danger: true, ask: `确定删除“${contract.name}”吗？`, onClick: () => toast.success('合同已删除') },
];
/**
 * Built once when the module loads, so the array keeps its identity and the table need not rebuild
 * its lines on each render. `?rows=300` gives 300 rows, a missing parameter 10,000, and an empty
 * or non-numeric one none, since `Array.from` treats a length of NaN as 0.
 */
const many = contracts(Number(new URLSearchParams(location.search).get('rows') ?? 10_000));
const empty = { title: '还没有合同', description: '新增后会显示在这里' };

export default function Tables() {
  // The address is read only for the initial state; choosing a tab does not write it back. A value
  // that matches no tab shows no table.
  const [tab, setTab] = useState(new URLSearchParams(location.search).get('tab') ?? 'plain');
  // Used by the long table alone, which filters its array in the page by the part of the id that
  // was typed, with case mattering. An empty keyword passes the original array on without a copy.
  const [keyword, setKeyword] = useState('');
  return (
    <ModulePage
      title="表格"
      description="DataTable 的各种用法"
      tabs={
        <PersonnelTabs value={tab} onChange={(_event, next) => setTab(next)} aria-label="表格的用法">
          <Tab value="plain" label="普通" />
          <Tab value="tree" label="树形" />
          <Tab value="cards" label="窄窗口为卡片" />
          <Tab value="many" label="一万行" />
        </PersonnelTabs>
      }
    >
      {tab === 'plain' && (
        <DataTable
          label="合同"
          align="left"
          dense
          rows={contracts(8)}
          columns={columns}
          commands={commands}
          empty={empty}
          dimmed={contract => contract.state === 'done'}
          onRowClick={contract => toast.info(`打开 ${contract.id}`)}
        />
      )}
      {tab === 'tree' && (
        <DataTable
          rows={subjects}
          rowKey="code"
          treeData
          columns={[
            { title: '科目', dataIndex: 'name' },
            { title: '编码', dataIndex: 'code' },
            { title: '余额', dataIndex: 'balance', align: 'right' },
          ]}
          commands={() => [{ label: '编辑', onClick() {} }]}
          commandsAs="menu"
          empty={{ title: '还没有科目' }}
        />
      )}
      {tab === 'cards' && (
        <DataTable
          rows={contracts(4)}
          columns={columns}
          empty={empty}
          underRow={contract => contract.state === 'expiring' && '还有 12 天到期，请尽快与合作方确认是否续签'}
          card={contract => (
            <SectionCard title={contract.name} extra={<ToneChip table={states} code={contract.state} />}>
              <DetailGrid
                values={[
                  ['合作方', contract.partner],
                  ['金额（元）', contract.amount],
                  ['签订日期', contract.signed],
                ]}
              />
            </SectionCard>
          )}
        />
      )}
      {tab === 'many' && (
        <DataTable
          data-many=""
          rows={keyword ? many.filter(contract => contract.id.includes(keyword)) : many}
          columns={columns}
          commands={commands}
          empty={{ title: '没有符合条件的合同' }}
          toolbar={<SearchField value={keyword} onSearch={setKeyword} apply="typing" placeholder="搜索合同编号" />}
        />
      )}
      {tab === 'plain' && (
        <>
          <PersonnelSectionHeader title="没有内容" description="空表格说明接下来可以做什么" style={{ mt: 3, mb: 1 }} />
          <DataTable rows={[]} columns={columns} empty={{ ...empty, actionLabel: '新增合同', onAction: () => toast.info('新增合同') }} />
        </>
      )}
    </ModulePage>
  );
}
