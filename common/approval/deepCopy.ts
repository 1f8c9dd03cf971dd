/** A copy of plain JSON data that shares nothing with the original. */
export const deepCopy = <Value extends object>(value: Value): Value => JSON.parse(JSON.stringify(value));
