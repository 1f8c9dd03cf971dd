export { EnterpriseArchiveApp as default } from './EnterpriseArchiveApp';
