export { KnowledgeMediaPicker } from './KnowledgeMediaPicker';
export { FolderPath, FolderRow, SpaceChips } from './places';
