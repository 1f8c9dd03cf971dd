export { default as DownIcon } from '@mui/icons-material/ArrowDownwardOutlined';
export { default as UpIcon } from '@mui/icons-material/ArrowUpwardOutlined';
export { default as TeamIcon } from '@mui/icons-material/BusinessOutlined';
export { default as CodeIcon } from '@mui/icons-material/CodeOutlined';
export { default as ComputerIcon } from '@mui/icons-material/ComputerOutlined';
export { default as DragIcon } from '@mui/icons-material/DragIndicatorOutlined';
