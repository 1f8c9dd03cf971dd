/*
 * Draws one candidate of the résumé list as a card, with facts and commands. It keeps no state:
 * the commands and the busy mark come from the caller and go straight to `CardCommands`. The
 * layout has three stages: everything stacked on narrow windows, five columns of facts from `md`,
 * and from `xl` also a 380px column for the commands.
 */
import type { ReactNode } from 'react';
import type { HrRecruitmentCandidate } from '../../../../../../common/api/hr';
import { Box, type Command, formatBeijingMinute, MemberAvatar, ToneChip, Typography, UploadIcon, uiColors } from '../../../../kit';
import { MailIcon } from '../icons';
import { CardCommands, CardTitle, clampLines, Fact, inRow, ParseStatusChip, RecordCard, stack } from '../pieces';
import { candidateSources, resumeStatuses } from '../recruitmentCodes';

/** At the right on wide windows; otherwise a line below the facts, which need the whole width. */
const commandsArea = { pt: { xs: 0.5, xl: 0 }, mb: -1, borderTop: { xs: `1px solid ${uiColors.border}`, xl: 'none' } };

export function ResumeCard({ candidate, commands, busy }: { candidate: HrRecruitmentCandidate; commands: Command[]; busy: boolean }) {
  const { candidateName, interviews, note } = candidate;
  // Used as the card's name and as its visible title, so that the two agree when the candidate has
  // no name. The avatar has its own fallback.
  const name = candidateName || '解析失败';
  // `minmax(0, …)` lets a column shrink below its content; with a plain `fr`, a long address could
  // push the others out. The shares add up to 10, so 1000px left after the gaps and the fixed 76px
  // become 400, 240, 260 and 100. The five tracks match the five blocks in order, so a further
  // block needs a track of its own. Any delivery method other than `email_return` is shown as
  // `自主上传`, and the clamped note keeps its full text in `title`.
  return (
    <RecordCard name={name}>
      <Box sx={{ ...stack, gap: { xs: 1, xl: 3 }, gridTemplateColumns: { xs: 'minmax(0, 1fr)', xl: 'minmax(0, 1fr) 380px' } }}>
        <Box
          sx={{
            display: 'grid',
            gap: 1.5,
            gridTemplateColumns: { xs: 'minmax(0, 1fr)', md: 'minmax(0, 4fr) minmax(0, 2.4fr) minmax(0, 2.6fr) 76px minmax(0, 1fr)' },
          }}
        >
          <Box sx={{ display: 'flex', gap: 1.25 }}>
            <MemberAvatar name={candidateName || '简'} url={candidate.avatarUrl} size={36} />
            <Box sx={{ minWidth: 0 }}>
              <Box sx={{ ...inRow, gap: 0.5, mb: 0.25 }}>
                <CardTitle>{name}</CardTitle>
                <ToneChip table={resumeStatuses} code={candidate.resumeStatus} />
                <ToneChip table={candidateSources} code={candidate.source} />
                <ParseStatusChip status={candidate.parseStatus} />
              </Box>
              <Fact>{candidate.jobTitle || '暂未关联岗位'}</Fact>
              <Fact>{`投递 ${formatBeijingMinute(candidate.submittedAt)}`}</Fact>
            </Box>
          </Box>
          <Facts title="联系方式">
            <Fact icon={<MailIcon />}>{candidate.email || '—'}</Fact>
            <Fact>{`电话：${candidate.phone || '—'}`}</Fact>
          </Facts>
          <Facts title="面试官信息">
            {interviews.length === 0 && <Fact>暂无安排</Fact>}
            {interviews.map(({ id, stageName, scheduledAt, interviewerName }) => (
              <Fact key={id}>{[stageName, formatBeijingMinute(scheduledAt), interviewerName].join(' · ')}</Fact>
            ))}
          </Facts>
          <Facts title="投递方式">
            {candidate.deliveryMethod === 'email_return' ? (
              <Fact icon={<MailIcon />}>邮箱回传</Fact>
            ) : (
              <Fact icon={<UploadIcon />}>自主上传</Fact>
            )}
          </Facts>
          <Facts title="备注">
            <Typography variant="caption" color="textSecondary" title={note} sx={clampLines(2)}>
              {note || '—'}
            </Typography>
          </Facts>
        </Box>
        <Box role="group" aria-label="操作" sx={commandsArea}>
          <Typography
            variant="caption"
            component="div"
            sx={{ display: { xs: 'none', xl: 'block' }, pr: 1, textAlign: 'right', color: uiColors.subtle }}
          >
            操作
          </Typography>
          <CardCommands commands={commands} busy={busy} />
        </Box>
      </Box>
    </RecordCard>
  );
}

/**
 * One titled column of the card. As a `const` it isn't hoisted with its value, but the card above
 * reads it only when rendering, after the module has been evaluated.
 */
const Facts = ({ title, children }: { title: string; children: ReactNode }) => (
  <div>
    <Typography variant="caption" component="div" sx={{ mb: 0.5, color: uiColors.subtle }}>
      {title}
    </Typography>
    {children}
  </div>
);
