export { default as CapabilityIcon } from '@mui/icons-material/ApiOutlined';
export { default as VerificationIcon } from '@mui/icons-material/VerifiedUserOutlined';
