/*
 * Opens one supplier form in three ways: an empty dialog, a prefilled drawer, and a dialog whose
 * save is refused. A single state value picks the variant and with it the start values, the
 * commands and how problems are shown. Submitting runs a simulated save that waits and then
 * succeeds or throws.
 */
import { useState } from 'react';
import { Button, type Choice, type FieldDefinition, FormDialog, PageContainer, PageHeader, type Problems, Stack, useSave } from '..';

const levels: Choice[] = ['一级', '二级', '三级'].map(label => ({ value: label, label }));
/**
 * The form's type is derived from these values, so the cast is needed: a bare null would leave no
 * room for a number. The level must be one of the choices above.
 */
const start = { name: '', code: '', level: '一级', signed: '', amount: null as number | null, remind: true, contact: '', note: '' };
type Supplier = typeof start;

/**
 * The contact field depends on the reminder switch, which starts switched on, so the field is
 * there at first.
 */
const fields: FieldDefinition<Supplier>[] = [
  {
    key: 'name',
    label: '供应商名称',
    required: '请填写供应商名称',
    placeholder: '营业执照上的全称',
    section: '基本信息',
    sectionHint: '与营业执照一致',
    wide: true,
  },
  { key: 'code', label: '统一社会信用代码', hint: '18 位，可从营业执照上复制' },
  { key: 'level', label: '等级', type: 'select', options: levels, required: true },
  { key: 'signed', label: '签约日期', type: 'date', section: '合作' },
  { key: 'amount', label: '年度额度（元）', type: 'number' },
  { key: 'remind', label: '到期前提醒负责人', type: 'switch' },
  { key: 'contact', label: '联系人', shown: form => form.remind, required: '请填写联系人' },
  { key: 'note', label: '备注', type: 'long', placeholder: '付款习惯、开票要求等' },
];
/**
 * An empty code is accepted since the field is optional; 17 characters give the message. The entry
 * is false when there is no problem.
 */
const problemsOf = (form: Supplier): Problems<Supplier> => [
  form.code !== '' && form.code.length !== 18 && ['code', '统一社会信用代码应为 18 位'],
];

export default function FormDialogs() {
  // Undefined means closed, so the same value says whether a form is open and which one.
  const [open, setOpen] = useState<'dialog' | 'drawer' | 'refused'>();
  const save = useSave(
    'sample-suppliers',
    async (supplier: Supplier) => {
      // The wait leaves time to see the dialog while it is saving.
      await new Promise(done => setTimeout(done, 800));
      // The variant decides, not the name: in 'refused' each attempt fails after the wait.
      if (open === 'refused') throw new Error(`供应商“${supplier.name}”已经存在，请直接编辑原有的记录`);
    },
    { success: '供应商已保存', report: 'caller' },
  );
  // Only 'dialog' starts empty, shows problems at the field and has no delete command. The other
  // two are prefilled, report problems as a toast and offer a delete that asks first and then
  // merely closes the form.
  return (
    <PageContainer>
      <PageHeader title="表单对话框" description="保存成功才关闭，失败时保留填写的内容" />
      <Stack direction="row" spacing={1}>
        <Button variant="contained" onClick={() => setOpen('dialog')}>
          新增供应商
        </Button>
        <Button variant="outlined" onClick={() => setOpen('drawer')}>
          在抽屉中编辑
        </Button>
        <Button variant="outlined" onClick={() => setOpen('refused')}>
          保存会被拒绝
        </Button>
      </Stack>
      {open && (
        <FormDialog
          title={open === 'drawer' ? '编辑供应商' : '新增供应商'}
          subtitle="资料会同步到采购和付款"
          as={open === 'drawer' ? 'drawer' : 'dialog'}
          start={
            open === 'dialog'
              ? start
              : {
                  ...start,
                  name: '杭州云溪智能装备制造有限公司（原杭州云溪机电设备有限公司）',
                  contact: '欧阳明月',
                  note: '每月 25 日对账，次月 10 日前付款。',
                }
          }
          fields={fields}
          columns={2}
          problemsOf={problemsOf}
          problemsAs={open === 'dialog' ? 'field' : 'toast'}
          askBeforeDiscard={{ message: '供应商资料尚未保存，关闭后修改会丢失。' }}
          leftCommands={
            open === 'dialog' ? [] : [{ label: '删除', danger: true, ask: '确定删除“杭州云溪”吗？', onClick: () => setOpen(undefined) }]
          }
          ctrlEnter
          onSubmit={save.run}
          onClose={() => setOpen(undefined)}
        />
      )}
    </PageContainer>
  );
}
