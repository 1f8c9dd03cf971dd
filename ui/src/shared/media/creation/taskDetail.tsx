/*
 * Builds the detail page of a task: the page with its back button, a layout of head, history and
 * configuration, and the cards and reference pictures shown inside. The caller composes them and
 * passes the history cards as children. Status and creation time are read from the task itself,
 * the remaining texts come ready-made. `oldestFirst` is a separate helper that puts tasks in order
 * of time.
 */
import type { ReactNode } from 'react';
import { BackIcon, Box, Button, ButtonBase, brandColor, designTokens, oneLine, thumbnailUrl, uiColors } from '../../../kit';
import { formatShortDateTime } from '../generationRecords';
import { TitleRow } from './CreationWorkspace';
import { GenerationStatusChip, generationStatuses } from './GenerationStatusChip';
import { captionBand, column, cropped, heading, mediaBox, note, panel, row } from './look';

interface Dated {
  status: string;
  /**
   * Where it is missing, the date shows as a dash and `oldestFirst` puts the task at the front.
   */
  createdAt?: string;
}

/** A task's detail page with its back button. */
export function DetailPage({ backLabel, onBack, children }: { backLabel: string; onBack(): void; children: ReactNode }) {
  return (
    <Box sx={{ ...column, px: 2, pt: 1, pb: 2 }}>
      <Button color="inherit" startIcon={<BackIcon />} onClick={onBack} sx={{ alignSelf: 'flex-start' }}>
        {backLabel}
      </Button>
      {children}
    </Box>
  );
}

interface TaskDetailLayoutProps {
  task: Dated;
  name: string;
  actions: ReactNode;
  /**
   * Finished text for the hint beside the history's title, not a bare number.
   */
  historyCount: string;
  /** The rows of 本次配置 above the status. */
  configuration: Record<string, string>;
  /** The cards of the history. */
  children: ReactNode;
}

/**
 * On large screens the configuration takes a column of 300 pixels at the right; on smaller ones it
 * follows below the history.
 */
export function TaskDetailLayout({ task, name, actions, historyCount, configuration, children }: TaskDetailLayoutProps) {
  // The status is spread last, so it ends the list and wins over a configuration entry of the same
  // label. Labels are unique as object keys, which lets them serve as React keys below.
  const rows = Object.entries({ ...configuration, 状态: generationStatuses.label(task.status) });
  return (
    <>
      <Box sx={{ ...panel, ...row, flexWrap: 'wrap', px: 2, py: 1.5 }}>
        <Box sx={{ flex: '1 1 220px', minWidth: 0 }}>
          <Box sx={row}>
            <Box component="h2" sx={heading}>
              任务详情
            </Box>
            <GenerationStatusChip status={task.status} />
          </Box>
          <Box sx={{ ...note, ...oneLine, mt: 0.5 }}>
            {name} · 创建于 {formatShortDateTime(task.createdAt)}
          </Box>
        </Box>
        {actions}
      </Box>
      <Box sx={{ display: 'grid', gap: 2, alignItems: 'start', gridTemplateColumns: { xs: 'minmax(0, 1fr)', lg: 'minmax(0, 1fr) 300px' } }}>
        <Box sx={column}>
          <TitleRow title="生成历史" hint={historyCount} />
          {children}
        </Box>
        <Box sx={column}>
          <TitleRow title="本次配置" />
          <Box component="dl" sx={{ ...panel, m: 0, px: 2, '& > div + div': { borderTop: `1px solid ${uiColors.border}` } }}>
            {rows.map(([label, value]) => (
              <Box key={label} sx={{ ...row, justifyContent: 'space-between', py: 1.25 }}>
                <Box component="dt" sx={{ flexShrink: 0, color: uiColors.subtle }}>
                  {label}
                </Box>
                <Box component="dd" sx={{ ...oneLine, m: 0 }}>
                  {value}
                </Box>
              </Box>
            ))}
          </Box>
        </Box>
      </Box>
    </>
  );
}

/**
 * `current` marks the card twice: with border and shadow for the eye, and with `aria-current` for
 * assistive technology. The automatic margin pushes the date to the right edge.
 */
export function HistoryCard({ task, label, current, children }: { task: Dated; label: string; current: boolean; children: ReactNode }) {
  return (
    <Box
      component="article"
      aria-label={label}
      aria-current={current}
      sx={{ ...panel, ...column, p: 2, ...(current && { borderColor: brandColor.main, boxShadow: designTokens.shadowHover }) }}
    >
      <Box sx={row}>
        <Box sx={{ fontWeight: 600 }}>{label}</Box>
        <GenerationStatusChip status={task.status} />
        <Box sx={{ ...note, ml: 'auto' }}>{formatShortDateTime(task.createdAt)}</Box>
      </Box>
      {children}
    </Box>
  );
}

/** A reference picture of a task, as a button that previews it. */
export function ReferenceTile({ url, name, captioned, onClick }: { url: string; name: string; captioned?: boolean; onClick(): void }) {
  // Loads a thumbnail rather than the full picture and crops it to fill the square. The button is
  // named by its label, so it stays understandable without the caption.
  return (
    <ButtonBase aria-label={`预览${name}`} onClick={onClick} sx={{ ...mediaBox, width: 64, height: 64 }}>
      <Box component="img" src={thumbnailUrl(url, 160)} alt={name} sx={cropped} />
      {captioned && <Box sx={captionBand}>{name}</Box>}
    </ButtonBase>
  );
}

/** Tasks of the same time keep their order. */
export function oldestFirst<Task extends Dated>(tasks: Task[]): Task[] {
  // A missing or unreadable date counts as 0, the start of 1970, and so sorts before real dates.
  // Without the fallback NaN would reach the comparison and the order would be undefined.
  const timeOf = ({ createdAt }: Task) => Date.parse(createdAt ?? '') || 0;
  // Sorts a copy, because `sort` works in place and would reorder the caller's array.
  return [...tasks].sort((one, other) => timeOf(one) - timeOf(other));
}
