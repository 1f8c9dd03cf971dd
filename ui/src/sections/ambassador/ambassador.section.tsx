export { AmbassadorPage as default } from './AmbassadorPage';
