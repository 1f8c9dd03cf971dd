export { AssetManagementApp as default } from './AssetManagementApp';
