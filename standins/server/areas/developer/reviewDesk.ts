/*
 * Draws the review section of the operator page and carries out the decisions made there.
 * Developers and sharing leave pending records in the shared lists; draw turns these into rows
 * with small forms, and each form posts to one of the marketplace actions. An approved submission
 * becomes the application's listing, and a rejected one stays as it is to block the same version.
 * The actions change the shared records in place and answer with a sentence for the operator.
 */
import { company } from '../../company';
import { html, type ServerKit } from '../../kit';
import { type SharedApplication, sharedApplications } from '../apps/sharedApplications';
import { codeReleases, sampleRelease } from '../code/releases';

const listingStates = { listed: '已上架', suspended: '已被平台下架', delisted: '已下架' };

/** The platform's side on the operator page: it reviews developers and versions, and takes listings down. */
export function serveReviewDesk(kit: ServerKit) {
  const people = company(kit);
  const shared = sharedApplications(kit);
  const releases = codeReleases(kit);
  const find = (id: string) => shared.applications.find(application => application.id === id);
  // Wraps each action so that its changes are saved once it has run. If the action throws, nothing
  // is saved; refusals are therefore returned as sentences.
  const action = (path: string, run: (form: Record<string, string>) => string) =>
    kit.operator.action(`marketplace/${path}`, form => {
      const sentence = run(form);
      kit.records.save();
      return sentence;
    });

  // Reads the shared lists anew for each drawing. Work that is waiting comes first, then the
  // applications with an owner, then the approved developers.
  function draw() {
    const developers = shared.verifications
      .filter(({ status }) => status === 'pending')
      .map(({ teamId, realName, enterpriseName }) =>
        line(`开发者认证：${people.teamOf(teamId)?.name}（${realName || enterpriseName}）`, form('verification', teamId, verdict())),
      );
    const versions = shared.applications.flatMap(application => {
      // An empty array makes flatMap leave the application out, so only pending submissions get a
      // row.
      if (application.submission?.status !== 'pending') return [];
      const { displayVersion } = shared.versionOf(application, application.submission.versionId);
      return line(`上架审核：${application.name} ${displayVersion}`, form('review', application.id, verdict(true)));
    });
    const waiting = [...developers, ...versions];
    // Applications without a team have no developer to act for, so they get no row.
    const own = shared.applications.filter(({ teamId }) => teamId).map(drawApplication);
    const verified = shared.verifications
      .filter(({ status }) => status === 'approved')
      .map(({ teamId }) =>
        line(`已认证开发者：${people.teamOf(teamId)?.name}`, form('revoke', teamId, html`<button class="quiet">撤销认证</button>`)),
      );
    return html`${waiting.length === 0 && html`<p class="soft">没有等待审核的认证或版本。</p>`}<table>${waiting}${own}${verified}</table>`;
  }
  function drawApplication({ id, name, listing, shareCode }: SharedApplication) {
    const state = listing ? `${listingStates[listing.status]}，开通码 ${shareCode}` : '尚未上架';
    // The same test decides the button here and the change in the listing action. A suspended or
    // delisted application is therefore offered its return to the market.
    const turn =
      listing?.status === 'listed'
        ? html`<input name="note" placeholder="下架原因"><button class="quiet">下架</button>`
        : html`<button class="quiet">恢复上架</button>`;
    const release = form('release', id, html`<button class="quiet">替开发者发布新版本</button>`);
    // The listing form needs an existing listing, so an application that was never approved gets
    // only the release button.
    return line(`${name}（${state}）`, [release, ' ', listing && form('listing', id, turn)]);
  }
  kit.operator.section('应用广场审核', draw, { live: true });

  action('verification', ({ id, verdict, note }) => {
    // The id is a team's here and in revoke; the other actions take an application's id.
    const verification = shared.verificationOf(id);
    if (verification?.status !== 'pending') return '没有等待审核的认证';
    // Any verdict except 'reject' approves.
    Object.assign(verification, { status: verdict === 'reject' ? 'rejected' : 'approved', reviewNote: note });
    return verdict === 'reject' ? '已驳回开发者认证' : '已通过开发者认证';
  });

  action('revoke', ({ id }) => {
    const verification = shared.verificationOf(id);
    if (!verification) return '这个团队还没有认证';
    // The record is removed, not marked, so the team can send a new form and cannot submit until
    // that is approved. Listings already on the market stay as they are.
    shared.verifications.splice(shared.verifications.indexOf(verification), 1);
    return '已撤销认证，团队可以重新提交资料';
  });

  action('review', ({ id, verdict, note }) => {
    const application = find(id);
    const submission = application?.submission;
    if (!application || submission?.status !== 'pending') return '没有等待审核的版本';
    // Only the submission changes, so a version listed earlier stays on the market. The rejected
    // record is kept because submit uses it to refuse the same version.
    if (verdict === 'reject') {
      Object.assign(submission, { status: 'rejected', note });
      return `已驳回“${application.name}”`;
    }
    // Set on either approval, so a plain one also clears an earlier requirement on this version.
    shared.versionOf(application, submission.versionId).required = verdict === 'require';
    // The submission's version, category and materials become the new listing and replace the old
    // one completely. Clearing the submission lets the next version be sent in.
    Object.assign(application, { listing: { ...submission, status: 'listed' }, submission: undefined });
    return `“${application.name}”已上架`;
  });

  action('listing', ({ id, note }) => {
    const listing = find(id)?.listing;
    if (!listing) return '这个应用还没有上架过';
    // Works as a switch: listed becomes suspended, and any other state becomes listed. The form
    // for restoring has no note field, so the old reason disappears.
    Object.assign(listing, { status: listing.status === 'listed' ? 'suspended' : 'listed', note });
    return listingStates[listing.status];
  });

  // The samples have no code that their developers could publish again.
  action('release', ({ id }) => {
    const application = find(id);
    if (!application) return '应用不存在';
    const earlier = releases.filter(({ projectId }) => projectId === application.projectId);
    if (earlier.some(({ artifactUrl }) => artifactUrl)) return '这个应用有自己的代码，请在“AI编程”中发布';
    // The latest release is looked up by its active status, so earlier ones step back before the
    // new one is added.
    for (const release of earlier) if (release.status === 'active') release.status = 'archived';
    // One above both the releases and the number of versions. With one version and releases 1 and
    // 2 this gives max(1, 1, 2) + 1 = 3; without releases, two versions also give 3.
    const version = Math.max(application.versions.length, ...earlier.map(release => release.version)) + 1;
    // Only a release is added. The developer still has to make a version of it and submit that.
    releases.unshift(sampleRelease(application.projectId, version, '修复已知问题，优化使用体验'));
    return `“${application.name}”已发布 v${version}`;
  });
}

const line = (text: string, controls: unknown) => html`<tr><td>${text}</td><td>${controls}</td></tr>`;

/**
 * The path selects the action, and the hidden id tells it which team or application is meant.
 */
const form = (path: string, id: string, controls: unknown) =>
  html`<form method="post" action="/operator/marketplace/${path}"><input type="hidden" name="id" value="${id}">${controls}</form>`;

/**
 * The browser sends the value of the button that was pressed together with the note. The forced
 * upgrade is offered for versions only, as a developer's verification has nothing to upgrade.
 */
const verdict = (canRequire = false) =>
  html`<input name="note" placeholder="审核说明"><button name="verdict" value="approve">通过</button>${
    canRequire && html`<button class="quiet" name="verdict" value="require">通过并强制升级</button>`
  }<button class="quiet" name="verdict" value="reject">驳回</button>`;
