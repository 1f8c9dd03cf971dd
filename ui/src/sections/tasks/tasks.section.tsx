import { useAppRoot } from '../../host/root';
import { ScheduledTasksPage } from './ScheduledTasksPage';

export default function TasksSection() {
  const { open, requests } = useAppRoot();
  // A notice of a run opens the section anew, on the latest runs.
  return <ScheduledTasksPage key={requests.tasks?.version} onOpenSession={sessionId => open({ section: 'wubao', sessionId })} />;
}
