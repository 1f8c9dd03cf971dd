export { type BrowserRecorder, createBrowserRecorder } from './browserRecorder';
