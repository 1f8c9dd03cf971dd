/*
 * Shows the payroll formulas in a table, with commands to download a template, upload data, edit
 * and delete, and a button to create one. Two state values decide which dialog is open, and each
 * dialog clears its own value on closing. The table, the deletion and the editor's save all use
 * the cache name `payrollFormulas`, which ties the list to those changes.
 */
import { type ReactNode, useState } from 'react';
import type { HrPayrollFormula } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import {
  AddIcon,
  Box,
  Button,
  type Column,
  type Command,
  DataTable,
  ModulePage,
  readPage,
  SparkIcon,
  ToneChip,
  useLedger,
  useSave,
} from '../../../kit';
import { payrollFormulas } from './formulaForm';
import { PayrollDataUploadDialog } from './PayrollDataUploadDialog';
import { PayrollFormulaEditor } from './PayrollFormulaEditor';
import { useTemplateDownload } from './useTemplateDownload';

/**
 * Keeps the rule's own line breaks but cuts the text after three lines; the cell's `title` still
 * holds all of it.
 */
const threeLines = { display: '-webkit-box', WebkitBoxOrient: 'vertical', WebkitLineClamp: 3, overflow: 'hidden', whiteSpace: 'pre-line' };

const columns: Column<HrPayrollFormula>[] = [
  { title: '公式名称', cell: formula => <b>{formula.name}</b> },
  {
    title: '核算规则',
    // `||` also skips empty strings, so an empty description falls back to the note and an empty
    // note to the fixed text.
    cell: formula => {
      const rule = formula.naturalLanguageDescription || formula.note || '尚未填写规则说明';
      return (
        <Box title={rule} sx={threeLines}>
          {rule}
        </Box>
      );
    },
  },
  {
    title: '输入/结果字段',
    cell: ({ inputFields, resultFields }) => (
      <>
        {inputFields.length} 个输入字段<Box sx={{ color: 'text.secondary' }}>{resultFields.length} 个结果字段</Box>
      </>
    ),
  },
  { title: '适用员工', cell: formula => <ToneChip label={`${formula.assignmentCount} 名员工`} /> },
];

export function PayrollFormulaManagement({ canManage, tabs }: { canManage: boolean; tabs: ReactNode }) {
  // The list request takes no page arguments and returns all it has at once, hence the unlimited
  // page size.
  const ledger = useLedger(
    payrollFormulas,
    async () => readPage(await enterpriseApi.listHrPayrollFormulas(), 'formulas'),
    {},
    { failureText: '薪资公式加载失败', pageSize: Infinity },
  );
  // The wrapper object separates three cases: undefined means closed, an empty object a new
  // formula, and an object with `formula` an edit.
  const [editing, edit] = useState<{ formula?: HrPayrollFormula }>();
  const [uploading, upload] = useState<HrPayrollFormula>();
  const download = useTemplateDownload('Excel 模板已下载');
  const remove = useSave(payrollFormulas, (id: string) => enterpriseApi.deleteHrPayrollFormula(id), {
    success: '薪资公式已删除',
    failure: '薪资公式删除失败',
  });
  // Applies to creating, uploading, editing and deleting. Downloading a template stays available
  // without `canManage`.
  const disabled = !canManage;
  const commands = (formula: HrPayrollFormula): Command[] => [
    { label: '下载模板', onClick: () => download.run(formula) },
    { label: '上传核算', disabled, onClick: () => upload(formula) },
    { label: '编辑', disabled, onClick: () => edit({ formula }) },
    {
      label: '删除',
      disabled,
      danger: true,
      ask: {
        title: '删除薪资公式',
        message: `确定删除“${formula.name}”吗？历史核算结果会保留，员工将解除该公式关联。`,
        confirmText: '确认删除',
      },
      onClick: () => remove.run(formula.id),
    },
  ];
  const actions = (
    <>
      {tabs}
      <Button variant="contained" startIcon={<AddIcon />} disabled={disabled} onClick={() => edit({})}>
        新建公式
      </Button>
    </>
  );
  // Both dialogs are mounted only while open, so each opening starts with fresh state and carries
  // nothing over from the formula handled before.
  return (
    <ModulePage title="公式管理" description="配置公式字段、自然语言核算规则和适用员工" actions={actions}>
      <DataTable
        label="薪资公式列表"
        ledger={ledger}
        columns={columns}
        commands={commands}
        pager="pages"
        whileLoading="replace"
        empty={{ icon: <SparkIcon />, title: '还没有薪资公式', description: '创建字段并用自然语言描述核算方式，再选择适用员工' }}
      />
      {editing && <PayrollFormulaEditor formula={editing.formula} onClose={() => edit(undefined)} />}
      {uploading && <PayrollDataUploadDialog formula={uploading} onClose={() => upload(undefined)} onSuccess={() => upload(undefined)} />}
    </ModulePage>
  );
}
