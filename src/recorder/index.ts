export { createBrowserElementPicker } from './browserElementPicker';
export { createBrowserRecorder } from './browserRecorder';
