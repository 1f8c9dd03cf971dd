export { default } from './BrowserPage';
