export { type BrowserElementPicker, createBrowserElementPicker } from './browserElementPicker';
export { type BrowserRecorder, createBrowserRecorder } from './browserRecorder';
