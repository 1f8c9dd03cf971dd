export { default as CapabilityIcon } from '@mui/icons-material/ApiOutlined';
export { default as DelistedIcon } from '@mui/icons-material/ArchiveOutlined';
export { default as RejectedIcon } from '@mui/icons-material/CancelOutlined';
export { default as ListedIcon } from '@mui/icons-material/CheckCircleOutlined';
export { default as ReviewingIcon } from '@mui/icons-material/HourglassEmptyOutlined';
export { default as AllIcon } from '@mui/icons-material/ListAltOutlined';
export { default as VerificationIcon } from '@mui/icons-material/VerifiedUserOutlined';
