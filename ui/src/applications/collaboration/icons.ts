export { default as ParentIcon } from '@mui/icons-material/AccountTreeOutlined';
export { default as SendIcon } from '@mui/icons-material/ArrowUpwardOutlined';
export { default as AttachIcon } from '@mui/icons-material/AttachFileOutlined';
export { default as TypeIcon } from '@mui/icons-material/CategoryOutlined';
export { default as DoneIcon } from '@mui/icons-material/CheckCircle';
export { default as FlagIcon } from '@mui/icons-material/FlagOutlined';
export { default as RepeatIcon } from '@mui/icons-material/RepeatOutlined';
export { default as VideoIcon } from '@mui/icons-material/VideocamOutlined';
