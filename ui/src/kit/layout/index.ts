export * from './ConfirmDialog';
export { CoverButton } from './CoverButton';
export {
  ClickableCard,
  FieldGroup,
  FilterBar,
  ListPanel,
  PageContainer,
  RowActions,
  SectionCard,
  StatCard,
  type StatCardProps,
} from './containers';
export * from './DesktopThemeProvider';
export * from './EmptyState';
export { useFloatingPlaces } from './floatingPlaces';
export { useFreeCorner } from './freeCorner';
export * from './GlobalToastHost';
export * from './ModulePage';
export * from './NavItem';
export * from './NoticeAlert';
export * from './PageHeader';
export * from './Pagination';
export * from './personnel';
export * from './RegionalLoading';
export * from './ResizableSplit';
export { ScrollArrow, scrollArrowHeight, useHiddenEnds } from './ScrollArrow';
export * from './Spinner';
export * from './StatusChip';
export * from './TabStrip';
export * from './theme';
export * from './toast';
export * from './tokens';
export * from './useElementSize';
export { ViewportDeferred } from './ViewportDeferred';
