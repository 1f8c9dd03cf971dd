export { ScheduledTaskDialog } from './ScheduledTaskDialog';
export { scheduleText } from './taskForm';
