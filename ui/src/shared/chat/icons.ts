export { default as AutomationIcon } from '@mui/icons-material/BoltOutlined';
export { default as CollapsePanelIcon } from '@mui/icons-material/KeyboardDoubleArrowRightOutlined';
export { default as PinIcon } from '@mui/icons-material/PushPinOutlined';
export { default as SpeechIcon } from '@mui/icons-material/Sms';
