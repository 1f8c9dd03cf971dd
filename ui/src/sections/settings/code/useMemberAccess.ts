/*
 * Keeps the members' Code access, the organisation they are picked from and the grant requests
 * that still need a retry. A batch grant needs `loadOrganisation` first, because nobody is
 * eligible until the organisation is known. Single changes and batches both feed the server's
 * answers through `replace`, which updates the list and tells the caller about each changed entry.
 */
import { useState } from 'react';
import { type ApplicationAudienceOptions, enterpriseApi, type MemberCodeAccess } from '../../../api';
import { failingWith, reportUiError, toast, useRecord, useSave } from '../../../kit';
import { type CodeGrantRequest, grantCodeAccessBatch, isEligible } from './grantCodeAccessBatch';

const lock = 'code-member-access';
const grant = ({ userId, mode, canPublish }: CodeGrantRequest) => enterpriseApi.updateMemberCodeAccess(userId, mode, canPublish);
const listMembers = async () => (await enterpriseApi.listMemberCodeAccess()).members;

export type MemberAccess = ReturnType<typeof useMemberAccess>;

/** The Code access of the team's members. Single changes, the opening of a grant and batches exclude each other. */
export function useMemberAccess(enabled: boolean, onChanged: (entry: MemberCodeAccess) => void) {
  const list = useRecord('code-members', enabled ? 'all' : undefined, () => listMembers().catch(failingWith('成员权限加载失败')));
  const [organisation, setOrganisation] = useState<ApplicationAudienceOptions>();
  const [pending, setPending] = useState<CodeGrantRequest[]>([]);
  const members = list.value ?? [];
  // A member has to pass both tests: not yet granted but allowed by the platform, and present in
  // the loaded organisation.
  const eligible = members.filter(member => isEligible(member) && organisation?.members.some(({ userId }) => userId === member.userId));

  // Matches by `userId` and keeps the order of the list. An entry that isn't in the list isn't
  // added, though `onChanged` still hears of it.
  function replace(changed: MemberCodeAccess[]) {
    list.update(all => all.map(member => changed.find(({ userId }) => userId === member.userId) ?? member));
    changed.forEach(onChanged);
  }

  const change = useSave(
    'code-access',
    async (request: CodeGrantRequest) => {
      try {
        // The answer is laid over the known entry, so fields missing from a partial `access` keep
        // their values.
        replace([{ ...members.find(({ userId }) => userId === request.userId)!, ...(await grant(request)).access }]);
      } catch (error) {
        void list.reload(); // the change may have been saved although its response was lost
        throw error;
      }
    },
    { lock, success: (_, { mode }) => (mode === 'disabled' ? '成员 Code 权限已移除' : ''), failure: '成员权限保存失败' },
  );

  const loadOrganisation = useSave(
    [],
    async (_scope: 'all' | 'selected') => {
      // Nothing is stored until both requests succeed, so a failure of either leaves the earlier
      // organisation and list in place.
      const [options, fresh] = await Promise.all([enterpriseApi.getApplicationAudienceOptions(), listMembers()]);
      setOrganisation(options);
      list.set(fresh);
    },
    { lock, idOf: scope => scope, failure: '组织架构或成员权限加载失败，请重新点击重试' },
  );

  const batch = useSave(
    [],
    async (requests: CodeGrantRequest[]) => {
      const { saved, failed, cancelled, pending: left } = await grantCodeAccessBatch(eligible, requests, grant, reportFailure);
      replace(saved);
      // Drops the old requests of everyone in this batch, then adds those still unsaved. With a
      // and b pending, a batch of b and c in which only c fails leaves a and c.
      setPending(now => [...now.filter(old => !requests.some(({ userId }) => userId === old.userId)), ...left]);
      if (saved.length > 0) toast.success(`已为 ${saved.length} 位成员开通所选版本`);
      if (failed.length > 0) toast.error(`${failed.length} 位成员添加失败，可仅重试失败成员`);
      if (cancelled.length > 0) toast.warning(`${cancelled.length} 位成员请求已取消，可重试未完成成员`);
    },
    { lock },
  );

  return { list, members, eligible, organisation, pending, change, loadOrganisation, batch, busy: change.busy };
}

/**
 * `grantCodeAccessBatch` calls this inside its `catch`, where nothing else would stop an
 * exception.
 */
function reportFailure(error: unknown, { enterpriseId, userId }: MemberCodeAccess) {
  try {
    reportUiError(error, { feature: 'code-member-access', operation: 'batch-grant', enterpriseId, userId });
  } catch {
    // A failed error report must not stop the batch.
  }
}
