export { default as StoreIcon } from '@mui/icons-material/StorefrontOutlined';
