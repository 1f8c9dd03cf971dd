export { default as ApprovalIcon } from '@mui/icons-material/ApprovalOutlined';
export { default as DesktopIcon } from '@mui/icons-material/DesktopWindowsOutlined';
export { default as DiscoverIcon } from '@mui/icons-material/ExploreOutlined';
export { default as UnverifiedIcon } from '@mui/icons-material/GppMaybeOutlined';
export { default as VerifiedPersonIcon } from '@mui/icons-material/HowToRegOutlined';
export { default as VerifiedIcon } from '@mui/icons-material/VerifiedOutlined';
export { default as OfficialIcon } from '@mui/icons-material/WorkspacePremiumOutlined';
