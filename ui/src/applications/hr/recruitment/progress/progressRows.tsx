/*
 * Draws the parts of one recruitment progress row: the name, the e-mail address, the status, the
 * interview rounds with their toggle, and the card that joins them. Nothing here holds state or
 * calls the server; rows come in as props and clicks go out through callbacks. The card is handed
 * its toggle, rounds and commands ready-made, so whoever renders it decides whether the rounds are
 * open. Missing texts are replaced at the point of display and the row itself stays as it was.
 */
import type { ReactNode } from 'react';
import type { HrRecruitmentInterview, HrRecruitmentProgress as Row } from '../../../../../../common/api/hr';
import {
  Box,
  Button,
  type Command,
  ExpandMoreIcon,
  formatBeijingMinute,
  IconButton,
  MemberAvatar,
  ToneChip,
  Typography,
  uiColors,
} from '../../../../kit';
import { CardCommands, CardTitle, commandText, Fact, inRow, RecordCard } from '../pieces';
import { candidateStatuses, interviewResults } from '../recruitmentCodes';

/**
 * An empty name falls back as well as a missing one, because || tests for falsy values.
 */
export const nameOf = (row: Row) => row.candidateName || '未命名候选人';

export function RoundsToggle({ expanded, onToggle }: { expanded: boolean; onToggle(): void }) {
  // The button shows only an icon, so this text serves as both its tooltip and its accessible
  // name, and names the action that the next click performs.
  const label = expanded ? '收起面试轮次' : '展开面试轮次';
  return (
    <IconButton size="small" title={label} aria-label={label} aria-expanded={expanded} onClick={onToggle} sx={{ p: 0.25 }}>
      <ExpandMoreIcon fontSize="small" sx={{ transform: expanded ? undefined : 'rotate(-90deg)' }} />
    </IconButton>
  );
}

/** Takes a second line, from the @, where the table has no room. */
export function EmailAddress({ address, maxWidth }: { address?: string; maxWidth: number | Record<string, number> }) {
  const [name, ...domain] = (address || '—').split(/(?<=@)/);
  return (
    <Box sx={{ maxWidth, overflowWrap: 'break-word' }}>
      {name}
      <wbr />
      {domain}
    </Box>
  );
}

/**
 * The time shows only while the candidate waits for the interview; in a later status it stays
 * hidden even if the row still has one.
 */
export function CandidateStatus({ row: { candidateStatus, interviewScheduledAt } }: { row: Row }) {
  return (
    <div>
      <ToneChip table={candidateStatuses} code={candidateStatus} />
      {candidateStatus === 'invited_pending_interview' && interviewScheduledAt && (
        <Typography variant="caption" component="div" color="textSecondary" sx={{ maxWidth: { xs: 104, xl: 190 }, whiteSpace: 'normal' }}>
          面试时间：
          <Box component="span" sx={{ display: 'inline-block', whiteSpace: 'nowrap' }}>
            {formatBeijingMinute(interviewScheduledAt)}
          </Box>
        </Typography>
      )}
    </div>
  );
}

/** `nobody` stands in place of a missing interviewer. */
export function InterviewRounds({ row, nobody, onEdit }: { row: Row; nobody: string; onEdit?(round: HrRecruitmentInterview): void }) {
  // Returns a bare array, so a row without interviews renders nothing. The inherited background is
  // passed down to the edit button, which sticks to the right edge and needs a colour of its own
  // to cover the text scrolling under it. Without onEdit the rounds are read-only.
  return row.interviews.map(round => (
    <Box
      key={round.id}
      data-recruitment-interview-round={round.id}
      sx={{ ...inRow, columnGap: 2.5, pt: 1, textAlign: 'left', backgroundColor: 'inherit' }}
    >
      <Labelled label="面试标题">{round.stageName}</Labelled>
      <Labelled label="面试时间">{formatBeijingMinute(round.scheduledAt)}</Labelled>
      <Labelled label="面试官">{round.interviewerName || nobody}</Labelled>
      <Labelled label="面试结论">
        <ToneChip table={interviewResults} code={round.resultStatus} />
      </Labelled>
      <Box title={round.conclusion} sx={{ flex: '1 1 96px', width: 96 }}>
        <Labelled label="文字评价">{round.conclusion || '—'}</Labelled>
      </Box>
      {onEdit && (
        <Button
          aria-label={`编辑${round.stageName}`}
          onClick={() => onEdit(round)}
          color="inherit"
          sx={{ ...commandText, ...inSight, minWidth: 0, px: 1 }}
        >
          {' '}
          编辑
        </Button>
      )}
    </Box>
  ));
}

/** Keeps a command at the right edge of a table that is wider than its window. */
const inSight = { position: 'sticky', right: 0, backgroundColor: 'inherit' } as const;

const Labelled = ({ label, children }: { label: string; children: ReactNode }) => (
  <Box sx={{ maxWidth: '100%' }}>
    <Typography variant="caption" component="div" sx={{ color: uiColors.subtle }}>
      {label}
    </Typography>
    <Typography noWrap variant="caption" component="div" sx={{ lineHeight: '24px' }}>
      {children}
    </Typography>
  </Box>
);

/** A row of the board on narrow windows. */
export function ProgressCandidateCard({
  row,
  toggle,
  rounds,
  commands,
}: {
  row: Row;
  /**
   * Both nodes are placed as given, the toggle beside the status and the rounds above the
   * commands.
   */
  toggle: ReactNode;
  rounds: ReactNode;
  commands: Command[];
}) {
  return (
    <RecordCard name={nameOf(row)} data-recruitment-progress-candidate-card={row.id}>
      <Box sx={inRow}>
        <MemberAvatar name={row.candidateName || '候'} size={36} />
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <CardTitle>{nameOf(row)}</CardTitle>
          <Fact>{row.jobName || '未关联岗位'}</Fact>
        </Box>
        <CandidateStatus row={row} />
        {toggle}
      </Box>
      <Fact>{`联系电话：${row.candidatePhone || '—'}`}</Fact>
      <Fact>{`邮箱：${row.candidateEmail || '—'}`}</Fact>
      {rounds}
      <CardCommands commands={commands} />
    </RecordCard>
  );
}
