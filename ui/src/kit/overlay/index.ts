export { ApprovalOverlayHeader, ApprovalOverlaySection } from './ApprovalOverlay';
export { type Command, CommandButton, runCommand } from './commands';
export { DialogButtons } from './DialogButtons';
export { FormDialog, type FormDialogProps, stayOpen } from './FormDialog';
export { OverlayFrame, type OverlayProps } from './OverlayFrame';
export { askText, confirm, type Question } from './questions';
export { SideDrawer } from './SideDrawer';
export { overStored, type StoredRecord } from './storedRecord';
export { useStoredForm } from './useStoredForm';
