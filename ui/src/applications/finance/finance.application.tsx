export { FinanceApp as default } from './FinanceApp';
