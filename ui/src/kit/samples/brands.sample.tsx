export { BrandsPage as default } from './brands/BrandsPage';
