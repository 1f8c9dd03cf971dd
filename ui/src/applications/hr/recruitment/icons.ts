export { default as MailIcon } from '@mui/icons-material/MailOutlined';
export { default as PlaceIcon } from '@mui/icons-material/PlaceOutlined';
