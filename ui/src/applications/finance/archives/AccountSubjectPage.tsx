/*
 * Shows the account subjects as a tree and lets the user add, edit and delete them, including
 * adding a child directly from a row. Subjects are linked by code: a child carries the parentCode
 * of its parent. The rows of the ledger serve both the table and the choice of parents in the
 * dialog. Saving and deleting go through the shared archive parts.
 */
import { useState } from 'react';
import { type AccountSubject, financeApi, readFinanceList } from '../../../api';
import { type Column, useLedger, withoutBranch } from '../../../kit';
import { FinanceTable } from '../FinanceTable';
import { FormAutocomplete, FormInput, FormSelect } from '../FormModal';
import { subjectChoices } from '../financeData';
import { type Archive, ArchiveDialog, ArchiveToolbar, type Editing, emptyArchive, useRowCommands } from './archiveParts';
import { SUBJECT_DIRECTIONS } from './archiveTables';

/**
 * Its list call does not ask for a tree; the query of the table below adds that flag itself.
 */
const archive: Archive = {
  name: 'account-subjects',
  create: (values, key) => financeApi.createSubject(values, key),
  update: (id, values) => financeApi.updateSubject(id, values),
  list: query => financeApi.listSubjects(query),
  remove: id => financeApi.deleteSubject(id),
};

const columns: Column<AccountSubject>[] = [
  { title: '科目编码', dataIndex: 'code' },
  { title: '科目名称', dataIndex: 'name' },
  { title: '方向', cell: subject => SUBJECT_DIRECTIONS.label(subject.direction) },
  { title: '备注', dataIndex: 'remark' },
];

const emptyHint = '会计科目决定每笔账归到哪个账上。先把常用的收入、成本、费用科目建上，记账时就能直接选。';

export function AccountSubjectPage() {
  // The flag is the string 'true', not a boolean. Search text goes along in the query, so the rows
  // are those that the request returned for it.
  const ledger = useLedger(
    archive.name,
    query => financeApi.listSubjects({ ...query, tree: 'true' }).then(readFinanceList),
    { search: '' },
    { failure: 'notice' },
  );
  const [editing, edit] = useState<Editing>();
  const commands = useRowCommands(archive, edit);
  // A new top-level subject starts from an empty object. The 加子科目 command starts from a parentCode
  // alone; without an id the dialog creates a record instead of updating the parent.
  const actions = { search: ledger.filters.search, onSearch: (search: string) => ledger.filter({ search }), onAdd: () => edit({}) };
  return (
    <>
      <FinanceTable<AccountSubject>
        treeData
        label="会计科目"
        scroll={{ x: 1000 }}
        ledger={ledger}
        columns={columns}
        commands={subject => [{ label: '加子科目', onClick: () => edit({ parentCode: subject.code }) }, ...commands(subject)]}
        empty={emptyArchive('会计科目', emptyHint, actions, '换个科目编码或名称再试试。')}
        toolbar={<ArchiveToolbar {...actions} placeholder="搜索编码 / 名称" add="新增科目" />}
      />
      {editing && <SubjectDialog start={editing} subjects={ledger.rows} onClose={() => edit(undefined)} />}
    </>
  );
}

/**
 * The subjects are the ledger's current rows, so the parents on offer follow the search in force
 * on the page.
 */
function SubjectDialog({ start, subjects, onClose }: { start: Editing; subjects: AccountSubject[]; onClose(): void }) {
  const isNew = start.id === undefined;
  // When editing, the subject and everything below it are left out, as choosing one of them as
  // parent would close a loop in the tree. For example, editing 1002 with a child 100201 offers
  // neither of the two. A new subject has no branch yet, so all rows are offered.
  const parents = isNew
    ? subjects
    : withoutBranch(
        subjects,
        String(start.code),
        subject => subject.code,
        subject => subject.parentCode,
      );
  // Used for new records alone; a parentCode in the start values tells a child from a top-level
  // subject.
  const newTitle = start.parentCode ? '新增子科目' : '新增科目';
  return (
    <ArchiveDialog archive={archive} title={isNew ? newTitle : '编辑科目'} start={start} onClose={onClose}>
      <FormInput label="科目编码" name="code" required />
      <FormInput label="科目名称" name="name" required />
      <FormSelect label="方向" name="direction" placeholder="通用" options={SUBJECT_DIRECTIONS.options} />
      <FormAutocomplete label="上级科目编码" name="parentCode" placeholder="请选择上级科目" options={subjectChoices(parents)} />
      <FormInput label="备注" name="remark" />
    </ArchiveDialog>
  );
}
