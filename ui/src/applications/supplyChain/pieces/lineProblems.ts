import { exceeds } from '../../../../../common/decimal';

/** The problem of the first wrong line, to which the form then scrolls. */
export function lineProblem<Line extends { key: string }>(lines: Line[], isWrong: (line: Line) => boolean, text: string) {
  const wrong = lines.find(isWrong);
  return !!wrong && (['', text, wrong.key] as const);
}

/** Lines without a quantity are left out of a booking; a negative one is a mistake that must not be left out with them. */
export const negativeQuantity = <Line extends { key: string }>(lines: Line[], quantityOf: (line: Line) => number | null) =>
  lineProblem(lines, line => exceeds(0, quantityOf(line)), '数量不能为负数');
