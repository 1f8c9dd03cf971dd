import type { ElementLocator, UiSnapshot } from '../locator';
import type { StepLocator } from './pageOperations';
import { isRecord, listOf, recordOf, textOf } from './values';

const asName = (text: unknown) =>
  textOf(text)
    .replace(/[\s\u200b:：*＊]+/g, ' ')
    .trim();

/** What a placeholder asks for: 请输入客户名称（如：青岚茶业） becomes 客户名称, 请输入 nothing. */
export const subjectOf = (placeholder: unknown) =>
  textOf(placeholder)
    .normalize('NFKC')
    .replace(/[([【].*?[)\]】]|(例如|比如|示例|如(?=[\s:“"\d])).*$/g, '')
    .replace(/^[\s\p{P}]*请?(输入|选择|填写|录入|上传)?(您的|你的)?|[\s\p{P}]+$/gu, '');

/** The words of a name without what it tells of a record: 付款 of 付款（余额 300.00）, 评分 of 张三 的评分 and of 评分 张三, 月工资 of 11月工资. */
export const lastingWords = (name: string) =>
  subjectOf(name)
    .replace(/^.*的(?=\p{L}{2})/u, '')
    .replace(/(\p{Script=Han}{2,})\s.*$/u, '$1')
    .replace(/\P{L}/gu, '');

/**
 * The names of the fields that share a line without labels. Old pages write one for each, before all of them or behind, and perhaps a heading for
 * the whole line.
 */
export const namesInLine = (line: string) => asName(line.replace(/^[^:：]*[:：](?!.*[:：])/s, '')).split(' ');

/** How many siblings and how much text of its surroundings a recording has. */
const [maxSiblings, maxLine] = [6, 60];
const pathOf = ({ xpath, fallbacks }: Partial<ElementLocator>) => xpath ?? recordOf<ElementLocator>(listOf(fallbacks).at(-1)).xpath ?? '';

/**
 * The name of a tick box in an older recording, which shares its line with others: its caption there is that of the box before it. Empty if the names
 * can't be told apart, undefined for any other field.
 */
function nameOfBox(field: Partial<ElementLocator> = {}, ui?: Partial<UiSnapshot> | null): string | undefined {
  const { inputType, siblings, ancestors, otherSide } = ui ?? {};
  if (otherSide !== undefined) return undefined;
  const around = listOf(siblings).map(one => recordOf(one));
  const inputs = around.filter(({ tag, w }) => tag === 'input' && w !== 0);
  const line = textOf(recordOf(listOf(ancestors)[0]).text);
  const target = around.find(({ isTarget }) => isTarget) ?? inputs[0];
  if (inputType !== 'checkbox' || inputs.length < 2 || !line || target.tag !== 'input') return undefined;
  const names = namesInLine(line);
  const isCut = around.length === maxSiblings || line.length >= maxLine;
  const isComplete = isCut ? names.length >= inputs.length : names.length === inputs.length;
  const place = target.isTarget ? inputs.indexOf(target) : Number(/\/input\[(\d+)\]$/.exec(pathOf(field))?.[1]) - 1;
  return (isComplete && names[place]) || '';
}

/** What a run is told of the name that a field had on the page. */
export function calledAs({
  locator,
  ui,
}: {
  locator?: StepLocator;
  ui?: Partial<UiSnapshot> | null;
}): Pick<StepLocator, 'caption' | 'otherSide'> {
  const ownName = nameOfBox(locator, ui);
  const caption = ownName ?? ui?.caption;
  const otherSide = ownName ? true : ui?.otherSide;
  return { ...(caption && { caption }), ...(otherSide !== undefined && { otherSide }) };
}

const isCaption = (text: string) => /\p{L}/u.test(text) && text.length <= 20;
const control = /^(button|a|input|select|textarea)$/;

/**
 * The text beside a field, read from the description of its surroundings: before it, or in the table cell before its own. Recordings have this
 * description also where they lack the caption that the recorder finds in the page.
 */
function textBeside({ siblings, ancestors }: Partial<UiSnapshot>, xpath = ''): string {
  const around = listOf(siblings).filter(isRecord);
  const place = around.findIndex(({ isTarget }) => isTarget);
  const beside = around.slice(0, Math.max(0, place)).findLast(({ tag, text }) => !control.test(textOf(tag)) && isCaption(asName(text)));
  if (beside) return asName(beside.text);
  let inside = asName(around[place]?.text);
  for (const { tag, text } of listOf(ancestors).filter(isRecord)) {
    const cell = tag === 'tr' ? Number(/.*\/t[dh]\[(\d+)\]/.exec(xpath)?.[1] ?? 1) : 0;
    if (cell === 1) return ''; // the other cells come after the field: they are its row's data and buttons
    const all = asName(cell ? textOf(text).split('\t')[cell - 2] : text);
    if (all === inside) continue;
    const caption = inside && all.includes(inside) ? all.slice(0, all.indexOf(inside)).trim() : all;
    if (caption) return isCaption(caption) && !caption.includes(' ') ? caption : ''; // several words may be several captions
    inside = all;
  }
  return '';
}

/**
 * The name that a field has on the page; empty if it has none there. Texts such as 请输入 are no names. The field that searches an open list may
 * be called like the one that has opened it.
 */
export function shownNameOf(field: Partial<ElementLocator> = {}, ui?: Partial<UiSnapshot> | null, opener?: Partial<UiSnapshot>): string {
  const { labelText, ariaLabel, placeholder } = field;
  const ownName = nameOfBox(field, ui);
  // What stands beside such a box may be its neighbour's name.
  if (ownName === '') return [labelText, ariaLabel].map(asName).find(subjectOf) ?? '';
  const names = [labelText, ownName, ui?.caption, ariaLabel, placeholder, opener?.caption].map(asName);
  return names.find(subjectOf) ?? textBeside(ui ?? {}, pathOf(field));
}
