// What the image application and the video application have in common.
export * from './CreationAppFrame';
export * from './CreationWorkspace';
export * from './GenerationStatusChip';
export * from './generationNotice';
export * from './icons';
export * from './look';
export * from './MediaPickDialog';
export * from './mediaSizes';
export * from './QualitySettingDialog';
export * from './records';
export * from './SizeSettingDialog';
export * from './settings';
export * from './TemplateCard';
export * from './taskDetail';
export * from './useActiveTasks';
