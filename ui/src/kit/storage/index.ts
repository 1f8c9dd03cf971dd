export { accountStorage, openAccountStorage } from './accountStorage';
export { jsonStorage } from './jsonStorage';
