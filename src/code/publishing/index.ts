export { packageNodeProject } from './codePackaging';
export { collectProjectFiles } from './projectFiles';
