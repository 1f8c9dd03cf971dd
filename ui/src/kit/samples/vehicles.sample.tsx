export { VehiclesPage as default } from './vehicles/VehiclesPage';
