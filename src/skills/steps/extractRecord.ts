/*
 * Reads named fields one after another by the rules of `extract`, and puts the record into one
 * variable and onto a list in another. A required field that isn't found makes the step fail, but
 * the record still goes into the first variable. It joins the list and the output file only if
 * nothing is missing or the step accepts partial records.
 */
import { listOf } from '../../../common/looseValues';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { fileErrorOf } from '../../fileErrors';
import { collectIntoFile, extractWritesFile, rememberCollectedValue } from '../records/collections';
import type { SkillRun } from '../skillRun';
import { entryOf } from './entry';
import { readingOf, waitForExtractValue } from './extract';
import type { PageStepHandler } from './handler';

interface Field extends Pick<BrowserSkillStep, 'locator' | 'attribute' | 'regex' | 'regexFlags' | 'group' | 'waitForMs'> {
  name: string;
  /** Defaults to true. */
  required?: boolean;
}

/** Reads one record of named fields. */
export const extractRecord: PageStepHandler = async (step, run) => {
  const entry = entryOf(step);
  const fields = fieldsOf(step);
  if (fields.length === 0) return entry({ ok: false, error: '还没有配置采集字段' });

  const record: Record<string, string> = {};
  const missing: string[] = [];
  for (const field of fields) {
    const reading = readingOf(field as unknown as BrowserSkillStep, false);
    const answer = await waitForExtractValue(step, run, reading, field.waitForMs ?? step.waitForMs);
    // A lost page ends the step before any variable is changed. Other failures are gathered, so
    // that one message names them all.
    if (answer.status === 'no-page') return entry({ ok: false, reason: answer.status, error: answer.error });
    record[field.name] = answer.status === 'ok' ? String(answer.value ?? '') : '';
    // A field found empty is an `ok` answer and isn't missing. One that isn't found is excused
    // only by an explicit `required: false`, and stands in the record as an empty string.
    if (answer.status === 'ok' || field.required === false) continue;
    missing.push(`${field.name}：${('error' in answer && answer.error) || '未找到字段'}`);
  }

  const into = step.into || 'currentRecord';
  const collectInto = step.collectInto || 'collectedRecords';
  const collected = listOf(run.vars[collectInto]);
  run.vars[into] = record;
  // Set even if the record is then left out, so that later steps find the variable defined.
  run.vars[collectInto] = collected;
  const errors = missing.length > 0 ? [`结构化采集失败：${missing.join('；')}`] : [];
  if (missing.length === 0 || step.appendPartial === true) {
    run.vars[collectInto] = [...collected, record];
    try {
      await saveStructuredExtractRecord(step, run, record);
    } catch (error) {
      if (run.signal.aborted) throw error;
      errors.push(`已读取结构化数据，但写入结果文件失败：${fileErrorOf(error)}`);
    }
  }
  // Fields with the same name share one key, so this counts distinct names.
  const fieldCount = Object.keys(record).length;
  return entry({ ok: errors.length === 0, into, collectInto, fieldCount, record, error: errors.join('；') });
};

const fieldsOf = ({ fields }: BrowserSkillStep): Field[] =>
  (Array.isArray(fields) ? fields : [])
    .filter(field => field && typeof field === 'object')
    .map(field => ({ ...field, name: String(field.name ?? '').trim() }))
    .filter(({ name }) => name);

async function saveStructuredExtractRecord(step: BrowserSkillStep, run: SkillRun, record: Record<string, string>) {
  rememberCollectedValue(step, run, record);
  if (!extractWritesFile(step)) return;
  // Columns follow the order of the configured fields, and a repeated name gets one column: a, b,
  // a gives a, b.
  const headers = [...new Set(fieldsOf(step).map(({ name }) => name))];
  const format = step.outputFormat === 'json' ? 'json' : 'csv';
  await collectIntoFile(step, run, String(step.outputKey || step.id || 'structured-records'), record, { format, headers, record: true });
}
