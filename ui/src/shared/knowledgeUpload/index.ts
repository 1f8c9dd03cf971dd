export { maxFileBytes } from './fileRules';
export { KnowledgeUploadPanel } from './KnowledgeUploadPanel';
export { KnowledgeUploadProvider, useUploadQueue } from './KnowledgeUploadProvider';
