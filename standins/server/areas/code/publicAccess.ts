/*
 * Tracks whether a project's application may be opened publicly, with at most one review record
 * for each project. Project managers submit or cancel a request, the operator approves or rejects
 * it, and a new version sends an approved one back to pending. The answer to clients combines this
 * record with the project's releases, so approval and publication are reported separately. Other
 * areas can ask for the status or trigger a new review through the returned methods.
 */
import { type CodeAppPublicAccess, codeTable } from '../../../../common/api/code';
import { type Call, html, Refusal, type ServerKit } from '../../kit';
import { codeProjects } from './projects';
import { codeReleases } from './releases';

interface Review {
  projectId: string;
  /**
   * Copied when the record is first made, so the operator page keeps showing this name if the
   * project is renamed later.
   */
  name: string;
  status: NonNullable<CodeAppPublicAccess['review']>['status'];
  /** The platform has revoked access that it had approved. */
  blocked?: boolean;
  /**
   * The operator's note on a rejection. A new request, a cancellation or an approval clears it.
   */
  reason?: string;
}

/**
 * Callers edit these records in place and then save, so a change is seen by every later lookup in
 * the list.
 */
const reviewsIn = ({ records }: ServerKit) => records.list<Review>('codePublicAccess');

/** Whether people may open the application in an ordinary browser. */
export const isPublic = (kit: ServerKit, projectId: string) =>
  reviewsIn(kit).some(review => review.projectId === projectId && review.status === 'approved');

/** The platform's review of applications that are to be opened in an ordinary browser. */
export function servePublicAccess(kit: ServerKit) {
  const { records, operator } = kit;
  const { ofCaller } = codeProjects(kit);
  const reviews = reviewsIn(kit);
  const reviewOf = (projectId: string) => reviews.find(review => review.projectId === projectId);

  function accessOf(projectId: string): CodeAppPublicAccess {
    const review = reviewOf(projectId);
    const releases = codeReleases(kit).filter(release => release.projectId === projectId);
    // Only an active release counts as published. One that is still publishing is reported on its
    // own and gives no address.
    const live = releases.find(({ status }) => status === 'active');
    return {
      allowed: review?.status === 'approved',
      publishing: releases.some(({ status }) => status === 'publishing'),
      review: review && { status: review.status },
      mode: review?.blocked ? 'blocked' : 'review',
      reason: review?.reason,
      published: live !== undefined,
      deploymentUrl: live?.sitePort ? `http://127.0.0.1:${live.sitePort}/` : '',
    };
  }

  function change(call: Pick<Call, 'token' | 'params'>, status: Review['status']) {
    const { project, role } = ofCaller(call);
    if (role === 'collaborator') throw new Refusal(403, '访问范围由应用所有者或管理员修改', 'FORBIDDEN');
    // Only a submission needs a published version; a request can be cancelled without one.
    if (status === 'pending' && !accessOf(project.id).published) throw new Refusal(409, '请先发布应用', 'NOT_PUBLISHED');
    const known = reviewOf(project.id);
    // The blocked flag is deliberately not reset here. After a revoked approval, a new request is
    // pending but its mode stays 'blocked' until the operator approves it.
    if (known) Object.assign(known, { status, reason: undefined });
    else reviews.push({ projectId: project.id, name: project.name, status });
    records.save();
    return { access: accessOf(project.id) };
  }

  kit.serve(codeTable, {
    getCodeAppPublicAccess(call) {
      const { project, role } = ofCaller(call);
      return { access: accessOf(project.id), canManage: role !== 'collaborator' };
    },
    submitCodeAppPublicAccess: call => change(call, 'pending'),
    cancelCodeAppPublicAccess: call => change(call, 'cancelled'),
  });

  operator.section('公开访问审核', () => {
    const forms = reviews
      .filter(({ status }) => status === 'pending' || status === 'approved')
      .map(
        ({ projectId, name, status }) => html`<form method="post" action="/operator/code-public-access">
          <input type="hidden" name="id" value="${projectId}">${name} <input name="note" placeholder="原因">
          ${status === 'pending' && html`<button name="status" value="approved">通过</button>`}
          <button class="quiet" name="status" value="rejected">${status === 'pending' ? '驳回' : '关闭公开'}</button></form>`,
      );
    return html`${forms.length ? forms : '没有申请公开的应用。'}`;
  });
  operator.action('code-public-access', ({ id, status, note }) => {
    const review = reviewOf(id);
    if (!review) return '申请不存在';
    // Any status but 'approved' counts as a rejection. Rejecting an approved application marks it
    // as blocked, while rejecting a first request leaves it unblocked, so clients can tell a
    // revoked approval from a refused one.
    if (status === 'approved') Object.assign(review, { status, blocked: false, reason: undefined });
    else Object.assign(review, { status: 'rejected', blocked: review.blocked || review.status === 'approved', reason: note || undefined });
    records.save();
    return `“${review.name}”${status === 'approved' ? '已公开' : '不再公开'}`;
  });

  return {
    statusOf: (projectId: string) => reviewOf(projectId)?.status ?? 'not_applied',

    /** Every new version of a public application, including a rollback, is reviewed again. */
    reviewAgain(projectId: string) {
      const review = reviewOf(projectId);
      // Requests that are pending, rejected or cancelled keep their status. An approved one stops
      // being public at once, because isPublic accepts only 'approved'.
      if (review?.status === 'approved') review.status = 'pending';
    },
  };
}
