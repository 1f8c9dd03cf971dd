export { default as SendIcon } from '@mui/icons-material/ArrowUpwardOutlined';
export { default as EraseSubtitlesIcon } from '@mui/icons-material/SubtitlesOffOutlined';
export { default as VideoIcon } from '@mui/icons-material/VideocamOutlined';
