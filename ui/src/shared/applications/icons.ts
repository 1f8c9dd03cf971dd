export { default as FinanceIcon } from '@mui/icons-material/AccountBalanceWalletOutlined';
export { default as CodeApplicationIcon } from '@mui/icons-material/CodeOutlined';
export { default as StockIcon } from '@mui/icons-material/Inventory2Outlined';
export { default as VideoIcon } from '@mui/icons-material/MovieOutlined';
export { default as StoreIcon } from '@mui/icons-material/StorefrontOutlined';
