export { default as StarIcon } from '@mui/icons-material/StarRounded';
export { default as SyncIcon } from '@mui/icons-material/SyncOutlined';
