export type { CaptureTarget } from './media/mediaCaptureBridge';
export { createTools } from './tools';
