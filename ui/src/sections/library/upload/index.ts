export { KnowledgeUploadPanel } from './KnowledgeUploadPanel';
export { KnowledgeUploadProvider, useKnowledgeUpload, useUploadQueue } from './KnowledgeUploadProvider';
