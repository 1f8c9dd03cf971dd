export { default as ArticleIcon } from '@mui/icons-material/ArticleOutlined';
export { default as ChosenIcon } from '@mui/icons-material/CheckCircle';
export { default as HomeIcon } from '@mui/icons-material/HomeOutlined';
export { default as VideoIcon } from '@mui/icons-material/VideocamOutlined';
