import { useAppRoot } from '../../host/root';
import { Box } from '../../kit';
import { ScheduledTasksPage } from './ScheduledTasksPage';

export default function TasksSection() {
  const { open, requests } = useAppRoot();
  // A notice of a run opens the section anew, on the latest runs.
  return (
    <Box sx={{ height: '100%', px: 1, pt: 1.5 }}>
      <ScheduledTasksPage key={requests.tasks?.version} onOpenSession={sessionId => open({ section: 'wubao', sessionId })} />
    </Box>
  );
}
