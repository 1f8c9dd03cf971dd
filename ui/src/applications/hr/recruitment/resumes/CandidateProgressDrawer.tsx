/*
 * Shows one candidate's header, event timeline and interviews in a drawer. It loads nothing
 * itself: events and interviews appear in the order in which `candidate` holds them, so any
 * sorting has to happen before. An empty list is announced by a line of text.
 */
import type { HrCandidateEvent, HrRecruitmentCandidateDetail } from '../../../../../../common/api/hr';
import { Box, brandColor, formatBeijingMinute, MemberAvatar, OverlayFrame, ToneChip, Typography, uiColors } from '../../../../kit';
import { CardTitle, EditorSection, Fact, inRow, RecordCard } from '../pieces';
import { interviewResults, resumeStatuses } from '../recruitmentCodes';

/**
 * The actor's name and id are each left out when empty. With name `A` and id `7` the caption ends
 * in ` · A（7）`; with neither, only the time remains.
 */
const eventCaption = ({ occurredAt, actorName, actorId }: HrCandidateEvent) =>
  `${formatBeijingMinute(occurredAt)}${actorName ? ` · ${actorName}` : ''}${actorId ? `（${actorId}）` : ''}`;

/**
 * The left borders of successive items join into the timeline, so the space between entries has to
 * be padding: a margin would leave gaps in the line. The dot is placed from the inner edge of the
 * 1px border: 8px wide and starting at -4.5, it has its centre at -0.5, the middle of the line.
 */
const timelineEntry = {
  position: 'relative',
  pl: 2,
  pb: 1.5,
  listStyle: 'none',
  overflowWrap: 'anywhere',
  borderLeft: `1px solid ${uiColors.border}`,
  '&::before': {
    content: '""',
    position: 'absolute',
    left: -4.5,
    top: 7,
    width: 8,
    height: 8,
    borderRadius: '50%',
    backgroundColor: brandColor.main,
  },
};

/**
 * Fallbacks differ by place: an empty name gives `简` in the avatar but `解析失败` as the title, and an
 * empty note drops its line altogether.
 */
export function CandidateProgressDrawer({ candidate, onClose }: { candidate: HrRecruitmentCandidateDetail; onClose(): void }) {
  const { candidateName, note, events, interviews } = candidate;
  return (
    <OverlayFrame as="drawer" width={560} title="招聘进度" closeLabel="关闭招聘进度" onClose={onClose}>
      <Box sx={{ display: 'flex', gap: 1.5, mb: 3 }}>
        <MemberAvatar name={candidateName || '简'} url={candidate.avatarUrl} size={48} />
        <Box sx={{ minWidth: 0 }}>
          <Box sx={inRow}>
            <CardTitle>{candidateName || '解析失败'}</CardTitle>
            <ToneChip table={resumeStatuses} code={candidate.resumeStatus} />
          </Box>
          <Fact>{candidate.jobTitle || '暂未关联岗位'}</Fact>
          {note && <Typography sx={{ mt: 1, overflowWrap: 'anywhere' }}>备注：{note}</Typography>}
        </Box>
      </Box>
      <EditorSection title="进度时间线">
        {events.length === 0 && <Fact>暂无招聘进度记录</Fact>}
        <Box component="ol" sx={{ m: 0, pl: 0.5 }}>
          {events.map(event => (
            <Box component="li" key={event.id} sx={timelineEntry}>
              <Typography sx={{ fontWeight: 600 }}>{event.title}</Typography>
              <Fact>{eventCaption(event)}</Fact>
              {event.description && <Typography>{event.description}</Typography>}
            </Box>
          ))}
        </Box>
      </EditorSection>
      <EditorSection title="面试安排">
        {interviews.length === 0 && <Fact>暂无面试安排</Fact>}
        {interviews.map(interview => (
          <RecordCard key={interview.id} name={interview.stageName}>
            <Box sx={inRow}>
              <CardTitle>{interview.stageName}</CardTitle>
              <ToneChip table={interviewResults} code={interview.interviewStatus} />
            </Box>
            <Fact>{formatBeijingMinute(interview.scheduledAt)}</Fact>
            <Fact>{`${interview.interviewerName} · ID：${interview.interviewerId}`}</Fact>
          </RecordCard>
        ))}
      </EditorSection>
    </OverlayFrame>
  );
}
