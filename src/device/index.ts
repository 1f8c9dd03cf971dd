export { createDeviceBridge, type DeviceBridge } from './deviceBridge';
export { buildDeviceName, osLabel } from './deviceInfo';
