export { default as BankCardIcon } from '@mui/icons-material/CreditCardOutlined';
