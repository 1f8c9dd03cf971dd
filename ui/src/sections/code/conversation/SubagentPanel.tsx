/*
 * Shows the sub-agents that are still at work, each with its latest progress and a button to pause
 * it, and disappears when none is left. It keeps no state: a click reports the id to the parent,
 * and the row changes when the items come back with a new status.
 */
import { Box, Button, oneLine, Spinner } from '../../../kit';
import { PauseIcon } from '../icons';
import { caption, card, row } from '../looks';
import type { CodeSubagent } from '../model/progress';

/**
 * Covers every status so that the lookup by status type-checks, although only the first two get
 * past the filter below.
 */
const statusLabels = { running: '运行中', stopping: '正在暂停', completed: '已完成', failed: '失败', cancelled: '已暂停' };

/** The sub-agents that are working beside the assistant. */
export function SubagentPanel({ items, onCancel }: { items: CodeSubagent[]; onCancel(id: string): void }) {
  // A sub-agent that is being paused stays listed with its button disabled, so the user sees the
  // request take effect and can't send it twice.
  const working = items.filter(({ status }) => status === 'running' || status === 'stopping');
  if (working.length === 0) return null;
  // The second line of a row prefers the reported progress. Until there is any, it joins type,
  // model and status and skips empty parts, so without a model only the type and the status
  // remain, with a single separator.
  return (
    <Box role="status" aria-live="polite" data-code-subagents="" sx={{ ...card, py: 1, gap: 0.5 }}>
      <Box data-code-subagent-header="" sx={caption}>
        并行子任务 · {working.length} 个进行中
      </Box>
      <Box data-code-subagent-list="" sx={{ maxHeight: 180, overflowY: 'auto' }}>
        {working.map(({ id, description, progress, type, model, status }) => (
          <Box key={id} sx={{ ...row, py: 0.5 }}>
            <Spinner placement="inline" aria-hidden />
            <Box sx={{ flex: 1, minWidth: 0 }}>
              <Box sx={{ ...oneLine, fontSize: 13 }}>{description}</Box>
              <Box sx={{ ...oneLine, ...caption }}>{progress || [type, model, statusLabels[status]].filter(Boolean).join(' · ')}</Box>
            </Box>
            <Button
              data-code-subagent-action=""
              size="small"
              variant="outlined"
              startIcon={<PauseIcon />}
              disabled={status === 'stopping'}
              onClick={() => onCancel(id)}
            >
              {status === 'stopping' ? '暂停中' : '暂停'}
            </Button>
          </Box>
        ))}
      </Box>
    </Box>
  );
}
