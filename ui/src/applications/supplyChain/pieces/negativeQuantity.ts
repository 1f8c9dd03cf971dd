import { exceeds } from '../../../../../common/decimal';

/** Lines without a quantity are left out of a booking; a negative one is a mistake that must not be left out with them. */
export const negativeQuantity = (quantities: (number | null)[]) =>
  quantities.some(quantity => exceeds(0, quantity)) && (['', '数量不能为负数'] as const);
