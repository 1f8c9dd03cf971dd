import { useAppRoot } from '../../host/root';
import { ScheduledTasksPage } from './ScheduledTasksPage';

export default function TasksSection() {
  const { open, requests } = useAppRoot();
  // A run's notice remounts the section, which then shows the latest runs.
  return <ScheduledTasksPage key={requests.tasks?.version} onOpenSession={sessionId => open({ section: 'wubao', sessionId })} />;
}
