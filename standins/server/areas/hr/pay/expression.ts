// Arithmetic over the names of pay fields. It is parsed and walked; nothing in it ever runs as code.

type Lookup = (name: string) => number;
type Term = (value: Lookup) => number;

export class ExpressionError extends Error {}

const functions = new Map<string, (values: number[]) => number>([
  ['min', values => Math.min(...values)],
  ['max', values => Math.max(...values)],
]);
const operators: Record<string, (left: number, right: number) => number> = {
  '+': (left, right) => left + right,
  '-': (left, right) => left - right,
  '*': (left, right) => left * right,
  '/': (left, right) => left / right,
};
const name = '\\p{L}[\\p{L}\\p{N}_]*';
export const isFieldName = (text: string) => new RegExp(`^${name}$`, 'u').test(text);

/** Numbers, percentages, names, + - × ÷, brackets, `min(…)` and `max(…)`. `names` are the fields that it reads. */
export function parseExpression(text: string): { names: string[]; evaluate: Term } {
  const plain = text.normalize('NFKC').replaceAll('×', '*').replaceAll('÷', '/');
  const tokens = [...(plain.match(new RegExp(`\\d+(\\.\\d+)?%?|${name}|\\S`, 'gu')) ?? [])];
  const names = new Set<string>();
  const take = (token: string) => tokens[0] === token && tokens.shift() !== undefined;
  const refuse = (): never => {
    throw new ExpressionError(tokens.length ? `无法理解“${tokens[0]}”` : '算式不完整');
  };

  /** Parses terms with `next`, joined from left to right by one of the operators. */
  const chain = (signs: string[], next: () => Term) => (): Term => {
    let term = next();
    while (signs.includes(tokens[0])) {
      const [left, apply, right] = [term, operators[tokens.shift()!], next()];
      term = value => apply(left(value), right(value));
    }
    return term;
  };
  const sum = chain(['+', '-'], chain(['*', '/'], factor));

  /** Parses the terms between an opening bracket and its closing bracket. */
  function bracketed(): Term[] {
    const terms = [sum()];
    while (take(',')) terms.push(sum());
    return take(')') ? terms : refuse();
  }

  function factor(): Term {
    if (take('-')) {
      const term = factor();
      return value => -term(value);
    }
    if (take('(')) {
      const term = sum();
      return take(')') ? term : refuse();
    }
    if (/^\d/.test(tokens[0] ?? '')) {
      const token = tokens.shift()!;
      return () => Number.parseFloat(token) / (token.endsWith('%') ? 100 : 1);
    }
    if (!isFieldName(tokens[0] ?? '')) return refuse();
    const word = tokens.shift()!;
    const apply = functions.get(word.toLowerCase());
    if (apply && take('(')) {
      const terms = bracketed();
      return value => apply(terms.map(term => term(value)));
    }
    names.add(word);
    return value => value(word);
  }

  const evaluate = sum();
  return tokens.length ? refuse() : { names: [...names], evaluate };
}
