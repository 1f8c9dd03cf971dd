export { default as EnterpriseIcon } from '@mui/icons-material/BusinessOutlined';
