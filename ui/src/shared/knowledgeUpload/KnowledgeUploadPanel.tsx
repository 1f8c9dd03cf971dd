/*
 * Draws a floating list of file uploads from the shared upload queue and keeps no queue state of
 * its own. The header sums up the queue by status, and each row shows one task with its icon,
 * progress or error. Buttons call back into the provider, whose changed queue then renders the
 * panel again. Retry is offered for failed tasks, removal for ended ones, and clearing once
 * nothing is in progress and at least one file is done.
 */
import { memo } from 'react';
import {
  Box,
  Button,
  CloseIcon,
  cleanTokens,
  codeTable,
  ErrorIcon,
  ExpandMoreIcon,
  FileIcon,
  fontSizes,
  IconButton,
  ImageIcon,
  LinearProgress,
  oneLine,
  Paper,
  RefreshIcon,
  ToneChip,
  uiColors,
  useFreeCorner,
} from '../../kit';
import { DoneIcon } from './icons';
import { useKnowledgeUpload, useUploadQueue } from './KnowledgeUploadProvider';
import { isEnded, type KnowledgeUploadTask } from './uploadQueue';

const statuses = codeTable(
  {
    waiting: ['等待中'],
    uploading: ['上传中'],
    creating: ['入库中'],
    done: ['已完成'],
    error: ['失败'],
  },
  '失败',
);

/** Floats above the page and its dialogs while the queue holds files. */
export function KnowledgeUploadPanel() {
  // The check sits outside `Panel`, so the corner hook and the layout exist only while there is
  // something to show.
  return useKnowledgeUpload().uploadQueue.length > 0 && <Panel />;
}

function Panel() {
  const { uploadQueue, expanded, setExpanded, clearCompletedUploads } = useKnowledgeUpload();
  const [piece, bottom] = useFreeCorner(16);
  // The panel lets clicks through, which also keeps the wheel from reaching the list. Above six
  // tasks the list takes pointer events again so that it can be scrolled.
  const scrolls = uploadQueue.length > 6;
  const count = (status: string) => uploadQueue.filter(task => task.status === status).length;
  const [done, failed] = [count('done'), count('error')];
  // Whatever is neither done nor failed counts as in progress, including waiting files. Five tasks
  // with two done and one failed leave two, shown as "2 个进行中 / 1 个失败".
  const going = uploadQueue.length - done - failed;

  return (
    <Paper
      ref={piece}
      component="section"
      data-floats=""
      aria-label="文件上传"
      variant="outlined"
      sx={{
        position: 'fixed',
        right: 16,
        bottom,
        width: 360,
        maxWidth: 'calc(100vw - 32px)',
        overflow: 'hidden',
        // One step above the modal layer, so an open dialog doesn't cover the progress.
        zIndex: theme => theme.zIndex.modal + 1,
        '&&&': { boxShadow: cleanTokens.shadow.overlay },
        // What lies below the panel can still be clicked.
        pointerEvents: 'none',
        '& button': { pointerEvents: 'auto' },
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5, py: 1, pl: 2, pr: 1 }}>
        <Box sx={{ flex: 1 }}>
          <Box sx={{ fontWeight: 600 }}>文件上传</Box>
          <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>
            {going > 0 ? `${going} 个进行中` : `${done} 个已完成`}
            {failed > 0 && ` / ${failed} 个失败`}
          </Box>
        </Box>
        {done > 0 && going === 0 && <Button onClick={clearCompletedUploads}>清理</Button>}
        <IconButton
          size="small"
          aria-label={expanded ? '收起上传列表' : '展开上传列表'}
          aria-expanded={expanded}
          onClick={() => setExpanded(!expanded)}
        >
          <ExpandMoreIcon sx={{ transform: expanded ? undefined : 'rotate(180deg)' }} />
        </IconButton>
      </Box>
      {expanded && (
        <Box
          component="ul"
          sx={{ m: 0, p: 0, maxHeight: 320, overflowY: 'auto', listStyle: 'none', pointerEvents: scrolls ? 'auto' : undefined }}
        >
          {uploadQueue.map(task => (
            <TaskRow key={task.id} task={task} />
          ))}
        </Box>
      )}
    </Paper>
  );
}

/**
 * With `memo`, a row is skipped while its task is the same object, so the queue has to replace a
 * task to show a change, not alter it in place.
 */
const TaskRow = memo(function TaskRow({ task }: { task: KnowledgeUploadTask }) {
  const { retryUpload, removeUploadTask } = useUploadQueue();
  return (
    <Box component="li" sx={{ py: 1, pl: 2, pr: 1, borderTop: `1px solid ${uiColors.border}` }}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, minHeight: 30 }}>
        <TaskIcon task={task} />
        <Box title={task.fileName} sx={{ ...oneLine, flex: 1 }}>
          {task.fileName}
        </Box>
        <ToneChip table={statuses} code={task.status} />
        {task.status === 'error' && (
          <IconButton size="small" aria-label={`重试：${task.fileName}`} onClick={() => retryUpload(task.id)}>
            <RefreshIcon fontSize="small" />
          </IconButton>
        )}
        {isEnded(task) && (
          <IconButton size="small" aria-label={`移除：${task.fileName}`} onClick={() => removeUploadTask(task.id)}>
            <CloseIcon fontSize="small" />
          </IconButton>
        )}
      </Box>
      {task.error && <Box sx={{ pl: 3.5, fontSize: fontSizes.caption, color: 'error.main', overflowWrap: 'anywhere' }}>{task.error}</Box>}
      {!isEnded(task) && <LinearProgress variant="determinate" value={task.progress} aria-label={task.fileName} sx={{ mt: 0.5, mr: 1 }} />}
    </Box>
  );
});

/**
 * The outcome takes precedence over the file type, so a finished image shows the done icon. A file
 * with an empty type gets the general file icon.
 */
function TaskIcon({ task: { status, file } }: { task: KnowledgeUploadTask }) {
  if (status === 'done') return <DoneIcon fontSize="small" color="success" />;
  if (status === 'error') return <ErrorIcon fontSize="small" color="error" />;
  return file.type.startsWith('image/') ? <ImageIcon fontSize="small" color="action" /> : <FileIcon fontSize="small" color="action" />;
}
