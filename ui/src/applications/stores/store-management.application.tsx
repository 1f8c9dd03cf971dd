export { StoreManagementApp as default } from './StoreManagementApp';
