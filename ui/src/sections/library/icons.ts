export { default as TextIcon } from '@mui/icons-material/ArticleOutlined';
export { default as GridIcon } from '@mui/icons-material/GridViewOutlined';
export { default as HintIcon } from '@mui/icons-material/LightbulbOutlined';
export { default as ColumnsIcon } from '@mui/icons-material/ViewColumnOutlined';
