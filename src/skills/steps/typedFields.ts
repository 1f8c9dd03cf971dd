import type { WebContents } from 'electron';
import type { RetypedField, SkillRun } from '../skillRun';
import { waitMs } from '../waitTimes';

/** Fields in the same frame are compared together. */
const frameOf = ({ locator }: RetypedField) => (locator?.inFrame ? (locator.frameUrl ?? '') : '');

async function overwritten(run: SkillRun, page: WebContents, fields: RetypedField[]): Promise<RetypedField[]> {
  const changed: RetypedField[] = [];
  for (const frame of new Set(fields.map(frameOf))) {
    const group = fields.filter(field => frameOf(field) === frame);
    const answer = await run.operate(page, { kind: 'changedFields', locator: group[0].locator, fields: group });
    if (answer.status === 'ok') changed.push(...answer.changed.map(place => group[place]));
  }
  return changed;
}

/**
 * Compares what was typed since the last click once more, because pages that load their own data late overwrite it. Types it again, and
 * returns an error message if the page then overwrites it a second time. Call before anything that may submit the fields.
 */
export async function keepTypedFields(run: SkillRun, page: WebContents): Promise<string> {
  const fields = run.typedFields;
  run.typedFields = [];
  if (fields.length === 0) return '';
  const changed = await overwritten(run, page, fields);
  if (changed.length === 0) return '';
  for (const { locator, item, value } of changed)
    await run.operate(page, { kind: 'act', action: 'input', locator, item, value, isRecorded: true });
  await run.waitDuration(waitMs.afterRetyping);
  const [lost] = await overwritten(run, page, changed);
  return lost ? `「${lost.intent}」填写的内容被网页改掉了，已停止，避免提交错误的内容` : '';
}
