export { default as LateIcon } from '@mui/icons-material/AlarmOutlined';
export { default as MissingIcon } from '@mui/icons-material/EventBusyOutlined';
export { default as ClockedIcon } from '@mui/icons-material/FingerprintOutlined';
