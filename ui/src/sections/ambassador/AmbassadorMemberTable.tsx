/*
 * Draws members or agents in one table whose wording and two of whose count columns depend on the
 * kind. It keeps no state: the rows come from the parent, and a click on the button of a row hands
 * that whole row to onEdit. When readonly, the column with the button is left out.
 */
import type { AmbassadorMemberKind, AmbassadorMemberRow } from '../../api/ambassador';
import {
  Box,
  type Column,
  codeTable,
  DataTable,
  formatBeijingDateTime,
  formatYuanFromCents,
  IconButton,
  MemberAvatar,
  SettingsIcon,
  ToneChip,
  Typography,
} from '../../kit';
import { growingTable } from './ambassadorLayout';

interface AmbassadorMemberTableProps {
  members: AmbassadorMemberRow[];
  kind: AmbassadorMemberKind;
  readonly?: boolean;
  onEdit(row: AmbassadorMemberRow): void;
}

/**
 * Only active is listed; a disabled member gets the second argument as its label.
 */
const states = codeTable({ active: ['启用中'] }, '已停用');

export function AmbassadorMemberTable({ members, kind, readonly = false, onEdit }: AmbassadorMemberTableProps) {
  const agents = kind === 'agents';
  const noun = agents ? '代理' : '成员';
  // The last two counts read different fields by kind. With 9 paid customers, a member shows the 9
  // in the fifth column and an agent shows it in the sixth, after the plan customers. A missing
  // count is shown as 0.
  const columns: Column<AmbassadorMemberRow>[] = [
    { title: noun, cell: row => <MemberName row={row} /> },
    { title: '加入时间', cell: row => formatBeijingDateTime(row.createdAt) },
    { title: '状态', cell: row => <ToneChip table={states} code={row.status} /> },
    { title: '注册客户', cell: row => row.registeredCount ?? 0 },
    { title: agents ? '版本客户' : '付费客户', cell: row => (agents ? row.planCustomerCount : row.paidCustomerCount) ?? 0 },
    { title: agents ? '开通客户' : '充值客户', cell: row => (agents ? row.paidCustomerCount : row.rechargeCustomerCount) ?? 0 },
    {
      title: '累计付费',
      align: 'right',
      cell: row => <Box sx={{ color: 'primary.main', fontWeight: 600 }}>{formatYuanFromCents(row.totalPaidAmountCents)}</Box>,
    },
  ];
  const manage: Column<AmbassadorMemberRow> = {
    title: '操作',
    width: 56,
    // The button has only an icon, so its label includes the name to tell the rows apart for
    // screen readers and tests.
    cell: row => (
      <IconButton size="small" aria-label={`管理${row.name}`} onClick={() => onEdit(row)}>
        <SettingsIcon fontSize="small" />
      </IconButton>
    ),
  };
  return (
    <DataTable
      label={noun}
      rows={members}
      scroll={growingTable}
      columns={readonly ? columns : [...columns, manage]}
      empty={{ title: `暂无${noun}` }}
    />
  );
}

function MemberName({ row }: { row: AmbassadorMemberRow }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
      <MemberAvatar name={row.name} url={row.avatarUrl} />
      <div>
        {row.name}
        {row.remark && (
          <Typography component="div" variant="caption" color="textSecondary">
            备注：{row.remark}
          </Typography>
        )}
      </div>
    </Box>
  );
}
