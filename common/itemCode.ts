import { pinyin } from 'pinyin-pro';

/** Words that are only units of measure. */
const itemCodeUnitWords = new Set(
  '袋 包 盒 瓶 罐 桶 箱 提 条 支 根 片 只 个 枚 串 杯 碗 份 套 组 打 卷 块 斤 两 克 千克 公斤 毫升 升 袋装 包装 盒装 瓶装 罐装 桶装 箱装 条装 支装 片装 块装'.split(
    ' ',
  ),
);

/** A readable code from the initials of brand and group and the parts of the name; empty if none can be generated. */
export function generateItemCode(
  itemName: string,
  codeRule: { allowManualCode?: boolean } | undefined,
  names: { brandName?: string; groupName?: string },
): string {
  if (codeRule && codeRule.allowManualCode !== true) return '';
  const [brand, group, name] = [names.brandName, names.groupName, itemName].map(text => (text ?? '').trim().replace(/\s+/g, ' '));
  if (!group || !name) return '';
  const head = [...segmentsOf(brand), ...segmentsOf(without(group, brand))].join('');
  return [head, ...segmentsOf(without(without(name, group), brand))].filter(Boolean).join('-').slice(0, 128).replace(/-$/, '');
}

/** Tidies a typed code: one form of each bracket and dash, and no white space. */
export const normalizeManualItemCode = (text: string): string =>
  text
    .replace(/[（【〔［｛]/g, '(')
    .replace(/[）】〕］｝]/g, ')')
    .replace(/[—–－﹣+＋﹢*＊×]/g, '-')
    .replaceAll('／', '/')
    .replaceAll('＿', '_')
    .replace(/\s/g, '');

function without(text: string, part: string): string {
  const pattern = new RegExp(part.replace(/[.*+?^${}()|[\]\\]/g, '\\$&'), 'i');
  let rest = text;
  while (part && pattern.test(rest)) rest = rest.replace(pattern, '');
  return rest;
}

function segmentsOf(text: string): string[] {
  const segments = [''];
  let afterNumber = false;
  for (const [run, digits, latin] of text.matchAll(/(\d+)|([a-z]+)|[\u4e00-\u9fa5]+/gi)) {
    if (digits) {
      segments.push(digits.length <= 15 ? String(Number(digits)) : digits);
      afterNumber = true;
    } else if (latin) segments[segments.length - 1] += latin.toUpperCase();
    else if (!afterNumber) segments[segments.length - 1] += initialsOf(run);
    else if (!itemCodeUnitWords.has(run)) {
      segments.push(initialsOf(run));
      afterNumber = false;
    }
  }
  return segments.filter(Boolean);
}

const initialsOf = (chinese: string) =>
  pinyin(chinese, { pattern: 'first', toneType: 'none', type: 'array' })
    .join('')
    .replace(/[^a-z]/gi, '')
    .toUpperCase();
