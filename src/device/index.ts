export { createDeviceBridge } from './deviceBridge';
