export { ApprovalWorkspace as default } from './ApprovalWorkspace';
