export {
  type BeijingMode,
  beijingDateParts,
  currentBeijingValue,
  fromBeijingValue,
  normalizeBeijingValue,
  type TimePrecision,
  toBeijingValue,
} from './beijingTime';
export * from './codeTable';
export { copyText, copyViaTextarea } from './copyText';
export { formatChineseDateTime, formatLocalDateTime, formatShanghaiDateTime } from './dateTexts';
export { formatDecimal, formatExact, formatMoney, formatYuanFromCents, normalizeDecimal } from './decimals';
export { downloadFile, downloadFileName } from './downloadFile';
export { formatFileSize } from './formatFileSize';
export { outsideLink, resolveTodoAssetUrl } from './links';
export { joinLines, splitListInput } from './listTexts';
export { parseCalendarDate } from './parseCalendarDate';
export { type RowError, RowErrorTable } from './RowErrorTable';
export { saveContentAsFile } from './saveContentAsFile';
export { exportSheet, readSheet, toSheetName } from './sheets';
export * from './ToneChip';
export { useCopyMark } from './useCopyMark';
