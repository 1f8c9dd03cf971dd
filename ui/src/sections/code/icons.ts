export { default as PullIcon } from '@mui/icons-material/CloudDownloadOutlined';
export { default as PushIcon } from '@mui/icons-material/CloudUploadOutlined';
export { default as PauseIcon } from '@mui/icons-material/PauseOutlined';
export { default as PreviewIcon } from '@mui/icons-material/PlayArrowOutlined';
export { default as PublishIcon } from '@mui/icons-material/RocketLaunchOutlined';
