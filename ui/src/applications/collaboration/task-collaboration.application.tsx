export { TaskCollaborationApp as default } from './TaskCollaborationApp';
