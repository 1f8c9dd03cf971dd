/*
 * Runs three steps on a small local site and checks which screenshots and page structures are
 * kept, and what they contain. The steps are a click that succeeds, a tab command and a click
 * whose target doesn't exist, so one run yields both good and failed steps. The first test varies
 * the snapshot options; the second opens the saved files of the last step and checks their names,
 * permissions and content.
 */
import { readFileSync, statSync } from 'node:fs';
import { gunzipSync } from 'node:zlib';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { DomSnapshotFile, StepSnapshot } from '../../../common/skill/run';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { type Site, startSite } from '../../../tests/support/site';
import type { SkillRunOptions } from '../skillRun';
import { setUpRunner } from '../testing/run';

let site: Site;
beforeAll(async () => {
  site = await startSite({
    '/': `<input id="pin" value="旧密码" data-token="t1"><textarea>旧备注</textarea><script>var inScript</script>
      <button onclick="pin.value = '新密码'">保存</button><iframe src="/inner?token=t2"></iframe>`,
    '/inner': '<p>里面</p>',
  });
});
afterAll(() => site.close());
const setup = setUpRunner();

/**
 * The tab step may fail here, so its policy lets the run go on to the last step, whose failure the
 * tests need.
 */
const steps: BrowserSkillStep[] = [
  { id: 'save', action: 'click', locator: { text: '保存' } },
  { id: 'there', action: 'tab', command: 'list', failurePolicy: 'continue' },
  { id: 'lost/1', action: 'click', locator: { text: '没有' }, waitForMs: 1000 },
];
test.each<[string, SkillRunOptions, string[][]]>([
  ['only of failures, by default', {}, [[], [], ['failure']]],
  ['of what matters', { snapshotPolicy: 'critical', domSnapshotPolicy: 'off' }, [['before', 'after'], [], ['before', 'failure']]],
  ['none', { captureSnapshots: false, domSnapshotPolicy: 'off' }, [[], [], []]],
])('screenshots are taken: %s', async (_what, options, phases) => {
  const { run } = await setup.open(site.origin);
  const { runTrace } = await run(steps, options);
  const isFailedTab = runTrace[1].ok === false; // that step's failure is captured too
  const wanted = isFailedTab && options.captureSnapshots !== false ? phases.map((one, at) => (at === 1 ? ['failure'] : one)) : phases;
  expect(runTrace.map(({ snapshots }) => snapshots?.map(({ phase }) => phase))).toEqual(wanted);
});

test('a failure saves the page, without the typed values', async () => {
  const { run, events } = await setup.open(site.origin);
  const { runTrace } = await run(steps);
  const { snapshots = [], domSnapshots = [] } = runTrace[2];
  const [picture]: StepSnapshot[] = snapshots;
  expect(picture).toMatchObject({
    stepId: 'lost/1',
    width: 1280,
    url: `${site.origin}/`,
    error: '未能完成「点击「没有」」：页面上没有找到「没有」',
  });
  // The slash in the step's id has become an underscore, so it can't act as a folder separator.
  expect(picture.localPath).toMatch(/\d{4}-lost_1-failure\.jpg$/);
  // A JPEG file begins with the bytes ff d8.
  expect(readFileSync(picture.localPath).subarray(0, 2).toString('hex')).toBe('ffd8');
  // The mask drops the file type bits of the mode and leaves the permissions.
  expect(statSync(picture.localPath).mode & 0o777).toBe(0o600);
  expect(events.find(({ stage, stepId }) => stage === 'step-snapshot' && stepId === 'lost/1')).toMatchObject({
    snapshot: { id: picture.id },
  });

  expect(domSnapshots).toMatchObject([{ phase: 'failure', frameCount: 2 }]);
  const { frames }: DomSnapshotFile = JSON.parse(gunzipSync(readFileSync(domSnapshots[0].localPath)).toString());
  expect(frames).toMatchObject([
    { url: `${site.origin}/`, html: expect.stringMatching(/^<!doctype html><html>.*保存/s) },
    { url: `${site.origin}/inner?token=%5BREDACTED%5D`, html: expect.stringContaining('里面') },
  ]);
  // 旧密码, 旧备注, t1 and inScript come from the input's value attribute, the textarea, the data
  // attribute and the script.
  expect(frames[0].html).not.toMatch(/密码<|旧密码|旧备注|t1|inScript/);
});
