export { KnowledgeMediaPicker, type KnowledgeMediaPickerProps } from './KnowledgeMediaPicker';
export type { PickerMediaType } from './pickerItems';
export { FolderPath, FolderRow, SpaceChips } from './places';
