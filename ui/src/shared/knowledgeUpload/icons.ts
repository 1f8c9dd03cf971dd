export { default as DoneIcon } from '@mui/icons-material/CheckCircleOutlined';
