export { KnowledgeUploadPanel } from './KnowledgeUploadPanel';
export { KnowledgeUploadProvider, useUploadQueue } from './KnowledgeUploadProvider';
