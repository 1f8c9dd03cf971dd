/*
 * Runs an intake from form to finished archive. `sources` lives here and is edited by the staged
 * form; a button there starts `run`, which hands the sources to `runEmployeeArchiveIntake` and
 * receives task updates through `setTasks`. `tasks` doubles as the running flag: while it is set,
 * the form is locked and the dialog is open. A run without failures passes the archive to `onRead`
 * at once, and one with failed documents waits for the user to continue.
 */
import { useState } from 'react';
import type { HrEmployeeArchivePayload } from '../../../../../../common/api/hr';
import {
  Box,
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogTitle,
  PersonnelContent,
  PersonnelPage,
  Spinner,
  sentenceOf,
  ToneChip,
  Typography,
  toast,
  useChanges,
  useUnsavedEdits,
} from '../../../../kit';
import { EmployeeArchiveStagedIntake } from './EmployeeArchiveStagedIntake';
import { initialIntakeSources } from './intakeSources';
import { type EmployeeArchiveIntakeTask, type IntakeMode, runEmployeeArchiveIntake } from './runEmployeeArchiveIntake';

/** The intake form and its progress dialog; `onRead` receives the resulting archive. */
export function IntakeView({ onRead }: { onRead(payload: HrEmployeeArchivePayload): void }) {
  const [sources, setSources] = useState(initialIntakeSources);
  useUnsavedEdits(useChanges(sources).changed, { staysOpen: true });
  /** Set while a run is in progress. */
  const [tasks, setTasks] = useState<EmployeeArchiveIntakeTask[]>();
  /** The result of a run in which a document failed, until the user has seen which. */
  const [incomplete, setIncomplete] = useState<HrEmployeeArchivePayload>();

  async function run(mode: IntakeMode) {
    if (tasks) return;
    try {
      // `setTasks` is called with the queued list before the first upload, so the dialog opens
      // immediately. Even an empty list opens it, as `[]` is truthy.
      const { payload, tasks: done, failedCount } = await runEmployeeArchiveIntake(sources, mode, setTasks);
      if (failedCount > 0) {
        toast.warning(`资料处理完成，${failedCount} 项待补充`);
        // Returning here skips the reset below: `tasks` stays set, so the dialog keeps showing the
        // failed rows and now gets its continue button.
        return setIncomplete(payload);
      }
      // No tasks means that there were only typed fields, so there is nothing to announce.
      if (done.length > 0) toast.success(mode === 'ai' ? '识别完成' : '资料已上传');
      onRead(payload);
    } catch (error) {
      // A failed document doesn't end up here, because the runner turns it into a failed task.
      toast.error(sentenceOf(error, '资料处理失败，请重试'));
    }
    // Closes the dialog and unlocks the form. After an error the sources are still there for
    // another try.
    setTasks(undefined);
  }

  return (
    <PersonnelPage data-personnel-records-intake="">
      <PersonnelContent style={{ pt: 0 }}>
        <EmployeeArchiveStagedIntake
          sources={sources}
          disabled={!!tasks}
          onChange={setSources}
          onStart={() => run('ai')}
          onManualEntry={() => run('manual')}
        />
      </PersonnelContent>
      {tasks && <ProgressDialog tasks={tasks} onContinue={incomplete && (() => onRead(incomplete))} />}
    </PersonnelPage>
  );
}

/** With `onContinue` the run has ended, and the failed documents stay on screen until the user goes on. */
function ProgressDialog({ tasks, onContinue }: { tasks: EmployeeArchiveIntakeTask[]; onContinue?(): void }) {
  // Failed tasks count as processed: one completed, one failed and one uploading show as 2/3.
  const done = tasks.filter(({ status }) => status === 'completed' || status === 'failed').length;
  return (
    <Dialog open fullWidth maxWidth="sm">
      <DialogTitle>{onContinue ? '部分资料需要手动补充' : '正在录入员工档案'}</DialogTitle>
      <DialogContent>
        <Typography color="textSecondary">
          {onContinue ? '其余资料已填入档案。' : '正在按资料顺序上传并识别。一项失败不会影响其余资料继续处理。'}
        </Typography>
        <Typography role="status" sx={{ my: 1.5, fontWeight: 600 }}>
          {done}/{tasks.length} 项已处理
        </Typography>
        {tasks.map(task => (
          <Box key={task.id} sx={{ display: 'grid', gridTemplateColumns: '48px auto 1fr', alignItems: 'center', gap: 1, minHeight: 36 }}>
            <div>
              <TaskMark task={task} />
            </div>
            <Typography>{task.label}</Typography>
            <Typography variant="caption" color={task.status === 'failed' ? 'error' : 'textSecondary'} sx={{ textAlign: 'right' }}>
              {task.status === 'uploading' ? `${task.progress}%` : task.status === 'recognizing' ? 'AI 识别中' : task.errorMessage}
            </Typography>
          </Box>
        ))}
      </DialogContent>
      {onContinue && (
        <DialogActions>
          <Button variant="contained" onClick={onContinue}>
            继续完善档案
          </Button>
        </DialogActions>
      )}
    </Dialog>
  );
}

function TaskMark({ task: { status, progress } }: { task: EmployeeArchiveIntakeTask }) {
  // Covers each status of the task type, so there is no default; a new status needs a case here.
  switch (status) {
    case 'uploading':
      return <Spinner variant="determinate" size={20} value={progress} />;
    case 'recognizing':
      return <Spinner placement="region" />;
    case 'completed':
      return <ToneChip label="完成" />;
    case 'failed':
      return <ToneChip label="失败" />;
    case 'queued':
      return <ToneChip label="等待" />;
  }
}
