export { SupplyChainApp as default } from './SupplyChainApp';
