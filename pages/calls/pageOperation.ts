export { runOperation as default } from '../operations';
