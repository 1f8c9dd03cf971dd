/*
 * Runs the marketplace tool against a fake server that answers queries, records what is submitted
 * and notes the time limit of each request. The cases follow a listing from the first query,
 * through the answers that stop a submission, to the confirmed submission and its failures. The
 * tool's run is called directly, so its own checks are tested rather than those of the input
 * schema. The last test examines how the address of the introduction page is derived, without the
 * tool.
 */
import { expect, test } from 'vitest';
import { inspectMarketplaceMedia } from './codeMarketplacePreflight';
import { marketplaceTool } from './marketplaceTool';

const general = { key: 'general', name: '综合应用' };
const image = (url: string) => ({ url, caption: url });
/**
 * An application with one saved image and an icon. Its presence makes the tool ask whether to keep
 * or replace, while the default application {} has nothing saved.
 */
const old = { marketplaceSubmissionApplication: { introductionImages: [image('old')], iconUrl: 'icon' } };

/** Calls the tool on a server that holds this application, and returns what was submitted. */
async function call(input: Record<string, unknown>, application: object = {}, submit: () => object = () => ({ status: 'pending' })) {
  const submissions: unknown[] = [];
  const deadlines: unknown[] = [];
  const settings = { apiBase: 'a', deviceToken: 'd', projectId: 'p' };
  const answer = marketplaceTool.run(input, {
    settings,
    // The order of the branches matters: releases come first, then the query, and whatever is left
    // counts as a submission. A submission is recorded before submit() runs, which may throw.
    async askServer(resource: string, { body, limitMs }: { body?: { action: string }; limitMs: number }) {
      deadlines.push([resource, limitMs]);
      if (resource === 'releases') return { releases: [] };
      // The two categories cover both sides of the filter: one has no status and counts as
      // enabled, the other is disabled and must disappear from the answer.
      if (body?.action === 'query') return { categories: [general, { key: 'off', name: '停用', status: 'disabled' }], application };
      submissions.push(body);
      return submit();
    },
  } as unknown as Parameters<typeof marketplaceTool.run>[1]);
  return { answer: await answer, submissions, deadlines };
}

test.each([
  [{}, 'choose_core_materials'],
  [old, 'ask_keep_or_replace'],
])('a query offers only enabled categories and says what comes next', async (application, nextAction) => {
  const { answer, submissions } = await call({ action: 'query' }, application);
  expect(answer).toMatchObject({
    categories: [general],
    categorySelection: { options: [general] },
    materialPreparation: { nextAction, imageOrder: { coverIndex: 0, displayOrder: 'submission_array' } },
  });
  expect(submissions).toEqual([]);
});

const images = [image('1'), image('2')];
const skip = { mediaDecision: 'skip' };
// Each row stops at a different check in run. For example, the first gives 综合应用 as categoryKey,
// which equals a name but not the key "general". In the fourth, new images are supplied, yet the
// saved one still requires a decision from the user.
test.each<[string, object, object, object]>([
  ['a name given instead of a key', { categoryKey: general.name }, {}, { status: 'invalid_category', categories: [general] }],
  ['nothing is there', {}, {}, { status: 'needs_user_input', missing: ['introductionPage', 'introductionImages'] }],
  ['no page, but also no image', skip, {}, { status: 'needs_user_input' }],
  ['saved images wait for a decision', { ...skip, introductionImages: images }, old, { existingImages: [image('old')] }],
  ['replaced by nothing', { ...skip, imageDecision: 'replace' }, old, { status: 'needs_images' }],
  [
    'new images are confirmed in their order',
    { ...skip, imageDecision: 'replace', introductionImages: images },
    old,
    { status: 'needs_material_confirmation', materials: { iconUrl: 'icon', introductionImages: images, experienceUrl: '' } },
  ],
])('nothing is submitted while %s', async (_case, input, application, expected) => {
  const { answer, submissions } = await call({ action: 'submit', ...input }, application);
  expect(answer).toMatchObject({ success: false, ...expected });
  // The answer alone would not prove this: a tool could submit first and then report a problem.
  expect(submissions).toEqual([]);
});

test('confirmed materials are submitted once, and a broken connection is not treated as a refusal', async () => {
  const input = { action: 'submit', categoryKey: 'general', ...skip, materialsConfirmed: true, sourceReleaseId: 'r' };
  // The images 1 and 2 are passed along with "keep", so the expected submission shows that the
  // saved image wins. The empty experienceUrl is accepted and left out of what is submitted.
  const kept = await call({ ...input, imageDecision: 'keep', introductionImages: images, experienceUrl: '' }, old);
  expect(kept.answer).toEqual({ status: 'pending' });
  expect(kept.submissions).toEqual([{ ...input, imageDecision: 'keep', introductionImages: [image('old')] }]);
  // The submission comes last, after a fresh query and the release list, and gets the longest
  // limit.
  expect(kept.deadlines).toEqual([
    ['marketplace', 60_000],
    ['releases', 15_000],
    ['marketplace', 180_000],
  ]);
  const ready = { ...input, introductionImages: images };
  const refuse = (error: Error) => () => {
    throw error;
  };
  // A TypeError is what fetch throws when the connection fails, so the outcome is unknown. The 409
  // below is an answer from the server, and its own message must reach the model unchanged.
  await expect(call(ready, {}, refuse(new TypeError('fetch failed')))).rejects.toThrow('结果尚未确认');
  await expect(call(ready, {}, refuse(Object.assign(new Error('版本重复'), { status: 409 })))).rejects.toThrow('版本重复');
  // No introduction page was found for this application, so any address that isn't empty differs
  // from the detected one and is refused.
  await expect(call({ ...ready, experienceUrl: 'https://else.where' })).rejects.toThrow('不允许指定其他链接');
  await expect(call({ action: 'withdraw' })).rejects.toThrow('请选择查询或提交审核');
});

// The first row keeps the base path, drops the query and appends the file name. The others yield
// no page: a preview host, even in capitals, an address without https, and text that isn't an
// address.
test.each([
  ['https://site.example/base/?v=1', 'https://site.example/base/introduction.html'],
  ['https://x.PREVIEW.site.example/', ''],
  ['http://site.example/', ''],
  ['nonsense', ''],
])('the introduction page of %s is %j', async (deploymentUrl, introductionUrl) => {
  const application = { latestVersion: { sourceReleaseId: 'r' }, ...old };
  // The first release is a decoy. The page has to come from the release whose id equals
  // sourceReleaseId, not from the first in the list.
  const releases = [
    { id: 'other', deploymentUrl: 'https://other.example' },
    { id: 'r', deploymentUrl },
  ];
  // The last argument always answers true, so an empty result is due to the address itself.
  const media = await inspectMarketplaceMedia(application, releases, async () => true);
  expect(media).toMatchObject({
    introductionUrl,
    introductionPageDetected: !!introductionUrl,
    missing: introductionUrl ? [] : ['introductionPage'],
  });
});
