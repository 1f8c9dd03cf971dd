import type { MouseEvent } from 'react';

/** False for the second click of a double click: in a list it may hit the next entry, which has moved up, or a button that has changed. */
export const isFirstClick = ({ detail }: MouseEvent): boolean => detail < 2;
