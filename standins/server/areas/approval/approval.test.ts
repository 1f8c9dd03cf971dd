import { expect, test } from 'vitest';
import type { ApprovalMemberSelector } from '../../../../common/api/approval';
import {
  edgesFrom,
  insertFlowNode,
  normalizeApprovalTemplate,
  replaceFlowEdge,
  replaceFlowNode,
  templateProblem,
  withComparison,
} from '../../../../common/approval';
import { openServer } from '../../../../tests/support/server';
import { readUploadedSheet } from '../../sheets';
import { builtins, contentOf, field } from './builtins';

type Server = Awaited<ReturnType<typeof openServer>>;

/** Presses a button on the operator page and returns the resulting notice. */
async function operate(server: Server, path: string, form: Record<string, string>): Promise<string> {
  // The redirect is not followed, because the notice is a query parameter of its Location header.
  // A redirect without one gives an empty string.
  const { headers } = await fetch(`${server.origin}/operator/${path}`, {
    method: 'POST',
    body: new URLSearchParams(form),
    redirect: 'manual',
  });
  return new URL(headers.get('location')!, server.origin).searchParams.get('notice') ?? '';
}

test('every built-in template can be published as it is', () => {
  // A template without a problem adds nothing to the list, so a failing run prints the problems
  // themselves.
  expect(builtins.flatMap(builtin => templateProblem(contentOf(builtin)) ?? [])).toEqual([]);
});

test('requests follow the published flow, above and below its amount, and hide sensitive values from other members', async () => {
  const server = await openServer();
  const api = server.signedIn('林晓').enterprise;
  const { template } = await api.cloneApprovalBuiltin('general');
  // The condition goes directly behind the start, so the template's own supervisor step still
  // follows both branches.
  const inserted = insertFlowNode(template.flow, 'start', 'condition');
  const [large] = edgesFrom(inserted.flow, inserted.nodeId);
  const selector = { mode: 'role', roleKey: 'finance_manager' } as const;
  // Reusing the id `large.to` keeps the edges around the replaced node valid.
  const named = replaceFlowNode(inserted.flow, { id: large.to, type: 'approver', title: '财务审批', approvalMode: 'all', selector });
  // `amount` is sensitive and `purpose` is not, which lets the later checks tell partial from full
  // hiding.
  const draft = {
    ...template,
    form: {
      fields: [
        { ...field('amount', 'amount', '金额'), sensitiveVisibility: 'approver_and_admin' as const },
        field('text', 'purpose', '事由'),
      ],
    },
    flow: named,
  };
  // The new branch has no comparison on an existing form field yet, so validation refuses the
  // draft.
  await expect(api.validateApprovalTemplate(template.id, draft)).rejects.toThrow('引用的表单控件不存在');
  const submit = (amount: string) => operate(server, 'approval/submit', { templateId: template.id, archiveId: 'employee-15', amount });
  expect(await submit('1')).toContain('尚未发布');

  // The comparison is strict: 5000 takes the default branch, and 5000.01 is the first cent that
  // reaches finance.
  const flow = replaceFlowEdge(named, withComparison(large, 'amount', 'greater_than', '5000'));
  const saved = await api.saveApprovalTemplateDraft(template.id, { ...draft, flow, expectedDraftRevision: 1 });
  const published = await api.publishApprovalTemplate(template.id, saved.template.draftRevision);
  expect(published.template).toMatchObject({ publishedVersionNo: 1, templateStatus: 'active' });
  // The draft is put back to the plain template after publishing. The submissions below still
  // branch by amount, which proves that they use the published version and not the draft.
  await api.saveApprovalTemplateDraft(template.id, { ...template, expectedDraftRevision: published.template.draftRevision });
  expect(await submit('5000')).toContain('等待唐心怡（默认审批人）');
  expect(await submit('5000.01')).toContain('等待谢慧敏（财务审批）');

  // New requests are put at the front, so the first item is the one for 5000.01.
  const [{ id }] = (await api.listApprovalHistory({ templateId: template.id })).items;
  const seenBy = async (name: string) => {
    const { formValues } = (await server.signedIn(name).enterprise.getApprovalHistoryDetail(id)).instance;
    return [formValues.amount, formValues.purpose];
  };
  const hidden = '（无权查看）';
  // The three readers cover the three cases: the approver whose task is open sees both values, the
  // approver of a later step loses the sensitive one, and somebody outside the route sees neither.
  expect([await seenBy('谢慧敏'), await seenBy('唐心怡'), await seenBy('袁梦')]).toEqual([
    [5000.01, '示例申请'],
    [hidden, '示例申请'],
    [hidden, hidden],
  ]);
  // Each call decides the first open task: finance approves first, then the supervisor, whose
  // approval completes the request.
  expect(await operate(server, 'approval/decide', { id, how: 'approve' })).toContain('等待唐心怡（直属上级审批）');
  expect(await operate(server, 'approval/decide', { id, how: 'approve' })).toContain('已通过');
});

test('of two saves on one revision the first wins, and an older flow keeps its meaning', async () => {
  const server = await openServer();
  const [owner, admin, member] = ['林晓', '周远', '陈思雨'].map(name => server.signedIn(name).enterprise);
  const opened = normalizeApprovalTemplate((await owner.getApprovalTemplateDraft('template-materials')).template);
  // Both savers claim revision 1, as if they had opened the draft at the same moment.
  const save = (api: typeof owner, name: string) => api.saveApprovalTemplateDraft(opened.id, { ...opened, name, expectedDraftRevision: 1 });
  await expect(save(member, '成员改的')).rejects.toThrow('只有团队负责人和管理员');
  const { template } = await save(owner, '先保存的');
  // The owner's save has moved the revision on, so revision 1 is stale for saving and equally for
  // publishing.
  await expect(save(admin, '后保存的')).rejects.toThrow('已被其他人修改');
  await expect(admin.publishApprovalTemplate(opened.id, 1)).rejects.toThrow('已被其他人修改');
  await owner.publishApprovalTemplate(opened.id, template.draftRevision);
  expect(await operate(server, 'approval/submit', { templateId: opened.id, archiveId: 'employee-21' })).toContain('等待马小军（部门主管）');
  // The request carries the name from the published content, so the refused save has left no
  // trace.
  expect((await owner.listApprovalHistory()).items[0].templateName).toBe('先保存的');
});

test('a stuck request is reassigned once, continues, and is exported with the chosen columns', async () => {
  const server = await openServer();
  const api = server.signedIn('林晓').enterprise;
  const { items, total } = await api.listApprovalExceptions();
  const [{ id, instanceNo, instanceVersion, exceptionCode }] = items;
  expect([total, exceptionCode]).toEqual([2, 'approver_resigned']);
  // `expectedVersion` ties the reassignment to the state that was listed above.
  const request = { replacementArchiveId: 'employee-9', reason: '田野已离职', expectedVersion: instanceVersion };
  // A refused replacement leaves the request unchanged, so the same version still works on the
  // next line.
  await expect(api.reassignApprovalException(id, { ...request, replacementArchiveId: 'employee-35' })).rejects.toThrow('在职员工');
  await api.reassignApprovalException(id, request);
  // The successful reassignment recorded an action, which raised the version; repeating the
  // identical request is therefore refused.
  await expect(api.reassignApprovalException(id, request)).rejects.toThrow('已发生变化');
  expect(await operate(server, 'approval/decide', { id, how: 'approve' })).toContain('已通过');

  const filters = { templateId: 'template-materials', status: 'approved' };
  // The keys are deliberately not in the usual column order, since the sheet has to follow the
  // order of the request.
  const { job } = await api.createApprovalExport({ filters, fields: ['form.amount', 'instanceStatus', 'instanceNo'], locale: 'zh-CN' });
  // A download is refused until the job has succeeded, so the job is finished by hand here.
  await operate(server, 'jobs/end', { id: job.id, how: 'finish' });
  expect(await readUploadedSheet(await api.downloadApprovalExport(job.id))).toEqual([
    ['预算金额', '审批状态', '审批单号'],
    ['1650', '已通过', instanceNo],
  ]);
  // Another member's export is reported as missing, not as forbidden, so its existence is not
  // revealed.
  await expect(server.signedIn('陈思雨').enterprise.downloadApprovalExport(job.id)).rejects.toThrow('导出任务不存在');
});

// The last two columns are the status after the departure and the approvals then needed. With
// `all`, employee-27 keeps an open task and the replacement gets another, hence 2. With `any`,
// employee-27 alone is enough, hence 1 without a reassignment. When employee-9 was the sole
// approver, the replacement's approval is the 1.
test.each([
  ['a step that needs everybody is stuck', 'all', ['employee-9', 'employee-27'], 'exception', 2],
  ['a step for which the others are enough goes on', 'any', ['employee-9', 'employee-27'], 'pending', 1],
  ['a step without anybody else is stuck', 'any', ['employee-9'], 'exception', 1],
] as const)(
  'when an approver leaves, %s, and nobody waits for them any more',
  async (_what, approvalMode, archiveIds, status, approvals) => {
    const server = await openServer();
    const api = server.signedIn('林晓').enterprise;
    const { template } = await api.cloneApprovalBuiltin('general');
    const approver = template.flow.nodes.find(node => node.type === 'approver')!;
    const selector: ApprovalMemberSelector = { mode: 'specified', archiveIds: [...archiveIds] };
    const flow = replaceFlowNode(template.flow, { ...approver, approvalMode, selector });
    const saved = await api.saveApprovalTemplateDraft(template.id, { ...template, flow, expectedDraftRevision: 1 });
    await api.publishApprovalTemplate(template.id, saved.template.draftRevision);
    await operate(server, 'approval/submit', { templateId: template.id, archiveId: 'employee-15' });
    const request = async () => (await api.listApprovalHistory({ templateId: template.id })).items[0];

    const { archive } = await api.getHrEmployeeArchive('employee-9');
    // The whole archive is sent back with the departure in it; that update is what should release
    // the open task.
    Object.assign(archive.employment, { employmentStatus: 'resigned', resignationDate: '2025-03-31' });
    await api.updateHrEmployeeArchive(archive.id, archive);
    const { id, instanceStatus } = await request();
    expect(instanceStatus).toBe(status);
    // The large page size keeps the request from being pushed off the first page by the stuck
    // requests in the seed data.
    const stuck = (await api.listApprovalExceptions({ pageSize: 100 })).items.find(item => item.id === id);
    expect(stuck?.exceptionCode).toBe(status === 'exception' ? 'approver_resigned' : undefined);
    if (stuck)
      await api.reassignApprovalException(id, {
        replacementArchiveId: 'employee-10',
        reason: '吴小满已离职',
        expectedVersion: stuck.instanceVersion,
      });
    // Each approval before the last must leave the request waiting, so the count is checked
    // exactly and not just as an upper limit.
    for (let count = 1; count < approvals; count++)
      expect(await operate(server, 'approval/decide', { id, how: 'approve' })).toContain('等待');
    expect(await operate(server, 'approval/decide', { id, how: 'approve' })).toContain('已通过');
  },
);
