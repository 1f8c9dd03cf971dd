export { default } from './BrowserWorkspace';
