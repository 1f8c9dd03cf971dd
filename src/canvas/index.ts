export { type Canvases, createCanvases } from './canvases';
