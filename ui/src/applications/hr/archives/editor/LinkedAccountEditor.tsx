/*
 * Edits which member accounts belong to an employee archive and which of them is the primary one.
 * The accounts and the primary id are read from the form's payload, and changes go back through
 * `dispatch`; the only state kept here is whether the picker is open. Removing an account and
 * confirming the picker both send a complete new list, and the warning is worked out again from
 * the payload on each render.
 */
import { useState } from 'react';
import { type HrLinkedAccount, lacksPrimaryAccount } from '../../../../../../common/api/hr';
import { Button, EmptyState, MemberAccountPicker, NoticeAlert, RemoveButton } from '../../../../kit';
import { LinkedAccountCards } from '../LinkedAccountCards';
import { ArchiveFormSection } from './formPieces';
import type { ArchiveForm } from './useArchiveForm';

/**
 * Copies just these six fields, so other properties that a picked member may carry don't get into
 * the payload.
 */
const toLinkedAccount = ({ userId, displayName, loginPhone, avatarUrl, miniProgramBound, departmentNames }: HrLinkedAccount) => ({
  userId,
  displayName,
  loginPhone,
  avatarUrl,
  miniProgramBound,
  departmentNames,
});

export function LinkedAccountEditor({ form: { payload, dispatch, busy } }: { form: ArchiveForm }) {
  const { linkedAccounts, primaryLinkedAccountUserId } = payload;
  const [picking, setPicking] = useState(false);
  // Callers pass the full list that should remain, not a change to it.
  const link = (members: HrLinkedAccount[]) => dispatch({ type: 'linked-accounts-replace', members });

  // The primary button is offered only for an account that is bound to the mini program and isn't
  // primary already. An account without a name gets '' so that the label of its remove button
  // doesn't end in "undefined".
  const actionsOf = ({ userId, displayName = '', miniProgramBound }: HrLinkedAccount) => (
    <>
      {miniProgramBound && userId !== primaryLinkedAccountUserId && (
        <Button
          data-set-employee-primary-account={userId}
          disabled={busy}
          onClick={() => dispatch({ type: 'linked-account-primary', userId })}
        >
          设为主账号
        </Button>
      )}
      <RemoveButton
        label={`移除关联账号${displayName}`}
        disabled={busy}
        onClick={() => link(linkedAccounts.filter(account => account.userId !== userId))}
      />
    </>
  );

  return (
    <ArchiveFormSection
      data-linked-account-editor=""
      title="关联账号"
      description="一个员工档案可以关联多个账号，主账号负责接收和处理小程序相关操作"
      actions={
        <Button variant="outlined" disabled={busy} onClick={() => setPicking(true)}>
          选择账号
        </Button>
      }
    >
      {linkedAccounts.length === 0 ? (
        <EmptyState
          compact
          icon={null}
          title="暂未关联账号"
          description="关联后可用于小程序考勤、审批及员工身份识别"
          sx={{ minHeight: 0 }}
        />
      ) : (
        <LinkedAccountCards place="editor" accounts={linkedAccounts} primaryUserId={primaryLinkedAccountUserId} actions={actionsOf} />
      )}
      {lacksPrimaryAccount(payload) && (
        <NoticeAlert severity="warning" colorMode="semantic">
          请设置一个已绑定小程序的主账号
        </NoticeAlert>
      )}
      <MemberAccountPicker
        open={picking}
        title="选择关联账号"
        value={linkedAccounts}
        onClose={() => setPicking(false)}
        onConfirm={async members => {
          // The confirmed members take the place of the present list: with A and B linked,
          // confirming B and C drops A.
          link(members.map(toLinkedAccount));
          setPicking(false);
        }}
      />
    </ArchiveFormSection>
  );
}
