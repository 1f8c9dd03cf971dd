import type { ParamDefinition, Variables } from '../../../../../common/skill/spec';
import { hasPlaceholder, isRecord } from '../../../../../common/skill/values';

export type Definitions = Record<string, ParamDefinition>;

export function parseDynamicValues(text: string): { values: Variables; error?: undefined } | { values?: undefined; error: string } {
  try {
    const values: unknown = text.trim() ? JSON.parse(text) : {};
    return isRecord(values) ? { values } : { error: '动态内容必须是 JSON 对象' };
  } catch {
    return { error: 'JSON 格式有误' };
  }
}

export const toValuesText = (values: unknown) => JSON.stringify(values, null, 2);

export function nextValueName(values: Variables): string {
  let number = 1;
  while (Object.hasOwn(values, `variable${number}`)) number++;
  return `variable${number}`;
}

/**
 * Converts a typed default to its stored value. Long numbers and those with leading zeros stay strings, because converting would change
 * them.
 */
export function readDefaultValue(typed: string): unknown {
  const text = typed.trim();
  if (/^-?\d+(\.\d+)?$/.test(text)) return String(Number(text)) === text ? Number(text) : typed;
  if (!/^(true$|false$|null$|\[|\{)/.test(text)) return typed;
  try {
    return JSON.parse(text);
  } catch {
    return typed;
  }
}

/** Why a value can't take this name; empty when it can. Placeholders in steps hold only Latin letters, digits and underscores. */
export function renameProblem(values: Variables, from: string, to: string, isUsed: boolean): string {
  if (!to) return '名称不能为空';
  if (isUsed && to !== from && !/^\w+$/.test(to)) return '已有节点用到它，名称只能由字母、数字和下划线组成；中文名称请填在“说明”里';
  return to !== from && Object.hasOwn(values, to) ? '已有同名的动态内容' : '';
}

/** The record with one key renamed, keeping its position. */
export const withKeyRenamed = <Value>(record: Record<string, Value>, from: string, to: string): Record<string, Value> =>
  Object.fromEntries(Object.entries(record).map(([key, value]) => [key === from ? to : key, value]));

export const withoutKeys = <Fields extends object>(record: Fields, ...keys: string[]) =>
  Object.fromEntries(Object.entries(record).filter(([key]) => !keys.includes(key))) as Fields;

/** What a numeric field stores: a placeholder as it is, a number within the limits, else the fallback. */
export function coerceNumberOrTemplate(text: string, fallback: number, min = 0, max = Number.MAX_SAFE_INTEGER): number | string {
  if (hasPlaceholder(text)) return text;
  // Input methods give full-width digits and a Chinese full stop.
  const number = Number(text.normalize('NFKC').replaceAll('。', '.'));
  return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : fallback;
}
