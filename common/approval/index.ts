// The rules of approval templates and leave types, which the designer and the server share.
export * from './catalogue';
export * from './fields';
export * from './flow';
export * from './flowEditing';
export * from './leaveType';
export * from './leaveTypeCheck';
export * from './memberSelector';
export * from './recordTexts';
export * from './template';
