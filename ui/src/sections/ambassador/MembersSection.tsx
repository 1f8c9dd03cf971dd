/*
 * Lists members or agents page by page and edits one of them in a dialog. A click in the table
 * stores the row as state, and the dialog is mounted only while there is one, so its form starts
 * from that row.
 */
import { useState } from 'react';
import { type AmbassadorMemberKind, type AmbassadorMemberRow, ambassadorApi } from '../../api/ambassador';
import { type FieldDefinition, FormDialog, useInfiniteList, useSave } from '../../kit';
import { AmbassadorMemberTable } from './AmbassadorMemberTable';
import { AmbassadorCard, EndlessRows, type ScrollRoot } from './ambassadorLayout';

/**
 * The list and the save use the same name, which links a saved change to the rows on screen.
 */
const listName = 'ambassador-members';

export function MembersSection({ kind, readonly, scrollRoot }: { kind: AmbassadorMemberKind; readonly: boolean; scrollRoot: ScrollRoot }) {
  const noun = kind === 'agents' ? '代理' : '成员';
  const [editing, setEditing] = useState<AmbassadorMemberRow>();
  // The page draws this component in the same place for both kinds, so a switch between them keeps
  // the instance. The reset key is what makes the list start over.
  const list = useInfiniteList({
    name: listName,
    resetKey: kind,
    errorMessage: `${noun}加载失败`,
    fetchPage: page => ambassadorApi.listMembers({ kind, page }),
  });
  return (
    <AmbassadorCard title={`我的${noun}`} subtitle={`每位${noun}带来的客户与付费`}>
      <EndlessRows list={list} emptyText={`暂无${noun}`} scrollRoot={scrollRoot}>
        <AmbassadorMemberTable members={list.items} kind={kind} readonly={readonly} onEdit={setEditing} />
      </EndlessRows>
      {editing && <MemberDialog row={editing} onClose={() => setEditing(undefined)} />}
    </AmbassadorCard>
  );
}

interface MemberForm {
  remark: string;
  active: boolean;
}

const fields: FieldDefinition<MemberForm>[] = [
  { key: 'remark', label: '备注', maxLength: 30 },
  { key: 'active', label: '允许推广', type: 'switch' },
];

function MemberDialog({ row, onClose }: { row: AmbassadorMemberRow; onClose(): void }) {
  // The form's switch becomes a status: on is saved as active, off as disabled. A remark of blanks
  // alone is saved as an empty text.
  const save = useSave(
    listName,
    ({ remark, active }: MemberForm) =>
      ambassadorApi.updateMember(row.id, { remark: remark.trim(), status: active ? 'active' : 'disabled' }),
    { success: '已保存', failure: '保存失败' },
  );
  const start = { remark: row.remark ?? '', active: row.status === 'active' };
  return (
    <FormDialog width="small" columns={1} title={`管理${row.name}`} start={start} fields={fields} onSubmit={save.run} onClose={onClose} />
  );
}
