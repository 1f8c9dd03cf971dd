export * from './archiveTree';
export type { Column } from './columns';
export * from './DataTable';
export * from './DetailGrid';
export { type BodyProps, type EmptyTexts, LedgerBody } from './LedgerBody';
export * from './MasterDetail';
export * from './OverflowMenuButton';
export * from './PrevNextPager';
export * from './SearchField';
