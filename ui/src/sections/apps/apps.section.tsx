export { default } from './ApplicationsPage';
