export { type ComputerUseBridge, createComputerUseBridge, type DesktopFacilities } from './computerUse/computerUseBridge';
export { createInput } from './computerUse/input';
export { marketplacePreparation } from './marketplacePreparation';
export { type CaptureTarget, createMediaCaptureBridge, type MediaCaptureBridge } from './media/mediaCaptureBridge';
