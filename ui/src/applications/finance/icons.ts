export { default as PayableIcon } from '@mui/icons-material/CallMadeOutlined';
export { default as ReceivableIcon } from '@mui/icons-material/CallReceivedOutlined';
export { default as AdvanceReceiptIcon } from '@mui/icons-material/MoveToInboxOutlined';
export { default as AdvancePaymentIcon } from '@mui/icons-material/OutboxOutlined';
