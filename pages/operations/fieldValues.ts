// Compares what a field shows with what was typed into it: pages write the same value in their own way.
import { amountDigits, shownAmountDigits } from '../../common/skill/amounts';
import { inOneNotation, timeIn, toFieldDate } from '../../common/skill/notation';

/** The same value in the form that the field accepts, if it has a form of its own. */
export function inFieldFormat(field: Element, text: string): string | undefined {
  if (!(field instanceof HTMLInputElement)) return undefined;
  return (field.type === 'number' ? amountDigits(text) : undefined) ?? toFieldDate(field.type, text);
}

/** A page may add zeros before a number, but those of a telephone number or code belong to it. A single digit is often padded, as in a month. */
const isSameNumber = (shown: string, typed: string) =>
  shown === typed || shown.replace(/^(-?)0+(?=\d)/, '$1') === typed.replace(/^(-?)0(?=\d(?!\d))/, '$1');

/** A text without its separators, and after how many characters they stood: `11-1` is `111`, cut after 2. It also ends with a cut. */
interface Bare {
  text: string;
  cuts: ReadonlySet<number>;
}
const separator = /[-\s/,:()年月日]/;
const sign = /[^\p{L}\p{N}]/u;
const currency = /[¥$€£]/;
const digit = /\d/;

function without(separators: RegExp, text: string): Bare {
  const characters = [...text];
  const cuts = new Set<number>();
  let kept = '';
  for (const [at, character] of characters.entries()) {
    const [before = '', after = ''] = [characters[at - 1], characters[at + 1]];
    const isMinus = character === '-' && (at === 0 || currency.test(before));
    const isPoint = character === '.' && digit.test(before);
    if (!separators.test(character) || ((isMinus || isPoint) && digit.test(after))) kept += character;
    else cuts.add(kept.length);
  }
  return { text: kept, cuts: cuts.add(kept.length) };
}

/** Whether separators were added to a text or removed from it, but not moved: 11-1 isn't 1-11. `start` is its place in what is shown. */
function isCutAlike(shown: Bare, typed: Bare, start = 0): boolean {
  const inside = ({ cuts }: Bare, from = 0) => [...cuts].map(cut => cut - from).filter(cut => cut > 0 && cut < typed.text.length);
  const [ofShown, ofTyped] = [inside(shown, start), inside(typed)];
  return ofShown.every(cut => ofTyped.includes(cut)) || ofTyped.every(cut => ofShown.includes(cut));
}

/** Blanks, separators, a currency sign and trailing zeros don't make another value. */
export function isSameValue(shown: string, typed: string): boolean {
  const [one, other] = [shown, typed].map(inOneNotation);
  if (one === other) return true;
  const [amount, wanted] = [one, other].map(shownAmountDigits);
  if (amount !== undefined && wanted !== undefined) return isSameNumber(amount, wanted);
  const [bare, wantedBare] = [one, other].map(text => without(separator, text));
  return bare.text !== '' && bare.text === wantedBare.text && isCutAlike(bare, wantedBare);
}

/** Fields often show no seconds, or only the date. */
function asPreciseAs(shown: string, typed: string): string {
  const time = timeIn(shown);
  if (!time) return typed.replace(/(?<=\d) \d\d:\d\d(:\d\d)?$/, '');
  return time.groups?.seconds ? typed : typed.replace(/(?<=\d\d:\d\d):\d\d$/, '');
}

/** The numbers in a text, such as 1,500.00 in `¥1,500.00元/月`. */
const numbersIn = (text: string) => text.match(/(?:(?<=^|[¥$€£])-)?(?<![\d.])\d[\d,]*(?:\.\d+)?(?![\d.])/g) ?? [];

function placesOf(part: string, text: string): number[] {
  const places: number[] = [];
  for (let at = text.indexOf(part); at >= 0; at = text.indexOf(part, at + 1)) places.push(at);
  return places;
}

/** Whether a text says what was typed and more, such as a unit or the day of the week. A part of one of its numbers is another value. */
function holds(shown: Bare, typed: Bare): boolean {
  const isInNumber = (place: number) => place > 0 && !shown.cuts.has(place) && /^[-\d.]{2}$/.test(shown.text.slice(place - 1, place + 1));
  return placesOf(typed.text, shown.text).some(
    start => !isInNumber(start) && !isInNumber(start + typed.text.length) && isCutAlike(shown, typed, start),
  );
}

/** Whether a page has only written a typed value in its own way, for example with a unit: another amount, date, time or word is another value. */
export function isFormatOf(shown: string, typed: string): boolean {
  if (shown === '' || typed === '') return typed === '';
  if (isSameValue(shown, typed)) return true;
  const [text, wanted] = [shown, typed].map(inOneNotation);
  const amount = amountDigits(wanted);
  if (amount !== undefined && numbersIn(text).some(number => isSameNumber(amountDigits(number) ?? '', amount))) return true;
  const [whole, part] = [text, asPreciseAs(text, wanted)].map(one => without(sign, one));
  return part.text === '' ? whole.text === '' : holds(whole, part);
}
