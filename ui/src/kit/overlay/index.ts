export { ApprovalOverlayHeader, ApprovalOverlaySection } from './ApprovalOverlay';
export { type Command, CommandButton, runCommand } from './commands';
export { DialogButtons } from './DialogButtons';
export { FormDialog, type FormDialogProps, stayOpen } from './FormDialog';
export { OverlayFrame, type OverlayProps } from './OverlayFrame';
export { OverlayHome } from './OverlayHome';
export { askText, confirm, type Question } from './questions';
export { SideDrawer } from './SideDrawer';
export { canStayOpen, confirmLeaving, EditsPlace, reloadPage, useUnsavedEdits } from './unsavedEdits';
