export * from '../../../common/api/wallet/wallet';
export { walletApi } from './clients';
