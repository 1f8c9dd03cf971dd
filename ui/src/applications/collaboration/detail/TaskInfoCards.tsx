/*
 * Fills the side column of the task detail with two cards, the description and the basic facts.
 * User and group ids are resolved to names through the team context and the given groups, with a
 * fallback text where a lookup finds nothing. Which schedule rows appear depends on the task type.
 * A long description is cut to three lines and gets a toggle, decided by measuring the rendered
 * text.
 */
import { type ComponentType, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import type { CollaborationGroup, CollaborationTask } from '../../../api';
import {
  Box,
  Button,
  CalendarIcon,
  Chip,
  ClockIcon,
  Divider,
  FolderIcon,
  MemberAvatar,
  MemberIcon,
  MembersIcon,
  ToneChip,
  Typography,
  uiColors,
} from '../../../kit';
import { MarkdownMessage } from '../../../shared/thread';
import { groupNameOf } from '../groups/TaskGroupPicker';
import { FlagIcon, ParentIcon, RepeatIcon, TypeIcon } from '../icons';
import { caption, card, column, row } from '../look';
import { formatTaskDay, formatTaskTime, recurrenceText, taskPriorities, taskTypes } from '../taskTexts';
import { PersonBadge, useTeam } from '../team';

export function TaskInfoCards({
  task,
  parent,
  groups,
}: {
  task: CollaborationTask;
  parent?: CollaborationTask;
  groups: CollaborationGroup[];
}) {
  const { people } = useTeam();
  const collaborators = task.collaboratorUserIds.map(id => {
    // The defaults cover an id that is not among the people, such as when the member list failed
    // to load: the chip then reads 成员 and has no picture.
    const { displayName = '成员', avatarUrl } = people.get(id) ?? {};
    return <Chip key={id} size="small" avatar={<MemberAvatar size={18} name={displayName} url={avatarUrl} />} label={displayName} />;
  });
  // A group id without a match in `groups` still gets a chip, with a generic label, so the number
  // of chips equals the number of ids.
  const groupChips = task.groupIds.map(id => <Chip key={id} size="small" label={groupNameOf(groups, id) ?? '分组'} />);
  // Only these two priorities get a tone of their own; the rest stay neutral so that they don't
  // compete for attention.
  const isPressing = task.priority === 'urgent' || task.priority === 'high';
  return (
    <Box data-task-detail-aside="" sx={{ ...column, gap: 1.5, overflowY: { md: 'auto' } }}>
      <InfoCard title="任务描述">
        {task.description.trim() ? <CollapsibleMarkdown content={task.description} /> : <Box sx={caption}>暂无任务描述</Box>}
      </InfoCard>
      <InfoCard title="基础信息">
        <DetailInfoRow Icon={MemberIcon} label="创建人" value={<PersonBadge userId={task.createdByUserId} fallback="未知" />} />
        <DetailInfoRow Icon={ClockIcon} label="创建时间" value={formatTaskTime(task.createdAt)} />
        <DetailInfoRow Icon={MemberIcon} label="负责人" value={<PersonBadge userId={task.assigneeUserId} fallback="未分配" />} />
        <DetailInfoRow Icon={TypeIcon} label="任务类型" value={taskTypes.label(task.taskType)} />
        {scheduleRows(task).map(([Icon, label, value]) => (
          <DetailInfoRow key={label} Icon={Icon} label={label} value={value} />
        ))}
        <Divider />
        <DetailInfoRow Icon={MembersIcon} label="协作人" value={collaborators.length > 0 ? collaborators : '无'} />
        <Divider />
        <DetailInfoRow Icon={ParentIcon} label="上级任务" value={parent?.title ?? '无'} />
        <DetailInfoRow Icon={FolderIcon} label="指定分组" value={groupChips.length > 0 ? groupChips : '未分组'} />
        <Divider />
        <DetailInfoRow
          Icon={FlagIcon}
          label="优先级"
          value={
            <ToneChip
              label={`${taskPriorities.label(task.priority)}优先级`}
              tone={isPressing ? taskPriorities.tone(task.priority) : 'neutral'}
            />
          }
        />
      </InfoCard>
    </Box>
  );
}

/**
 * Returns the rows as tuples of icon, label and value. The caller uses the label as React key, so
 * labels must differ within one result, while icons may repeat.
 */
function scheduleRows({
  taskType,
  startAt,
  dueAt,
  recurrenceRule: rule,
}: CollaborationTask): [Icon: ComponentType, label: string, value: string][] {
  if (taskType === 'long_term') return [[CalendarIcon, '时间安排', '长期推进，不设截止时间']];
  // The rule may be missing, hence the optional access: no rule and a rule without `until` both
  // read as having no end.
  if (taskType === 'recurring')
    return [
      [RepeatIcon, '循环规则', recurrenceText(rule)],
      [CalendarIcon, '结束时间', rule?.until ? formatTaskDay(rule.until) : '不设结束时间'],
    ];
  // Every remaining type gets a start and a due day.
  return [
    [CalendarIcon, '开始时间', formatTaskDay(startAt)],
    [CalendarIcon, '截止时间', formatTaskDay(dueAt)],
  ];
}

function InfoCard({ title, children }: { title: string; children: ReactNode }) {
  return (
    <Box component="section" data-task-detail-card="" sx={{ ...card, ...column, gap: 1.25, p: 2 }}>
      <Typography component="h3" sx={{ fontWeight: 600 }}>
        {title}
      </Typography>
      {children}
    </Box>
  );
}

/**
 * The label column has a fixed basis of 92px, so values line up across rows. Values may be a text,
 * a badge or a list of chips, which wrap within their own cell.
 */
function DetailInfoRow({ Icon, label, value }: { Icon: ComponentType; label: string; value: ReactNode }) {
  return (
    <Box sx={{ ...row, fontSize: 13, '& > svg': { fontSize: 16, color: uiColors.subtle } }}>
      <Icon />
      <Box sx={{ flex: '0 0 92px', color: uiColors.muted }}>{label}</Box>
      <Box sx={{ ...row, flexWrap: 'wrap', gap: 0.5, overflowWrap: 'anywhere' }}>{value}</Box>
    </Box>
  );
}

/**
 * Used both as props of the rendered Markdown and in the height below, so that the cut follows any
 * change of font size or line height.
 */
const description = { fontSize: 12.5, lineHeight: 1.65 };
/**
 * In pixels: 12.5 × 1.65 × 3 = 61.875.
 */
const threeLines = description.fontSize * description.lineHeight * 3;

/** Three lines of a text, with a toggle when there is more. */
function CollapsibleMarkdown({ content }: { content: string }) {
  const [expanded, setExpanded] = useState(false);
  // Starts as false, so a short text never shows the toggle, even briefly.
  const [isLong, setIsLong] = useState(false);
  const text = useRef<HTMLDivElement>(null);
  // A layout effect starts observing before the browser paints. It needs no dependencies: new
  // content or a late image changes the height of the same element, and the observer reports that.
  useLayoutEffect(() => {
    // Measures the inner element, which the clipping box around it does not limit, so expanding or
    // collapsing leaves the result alone. The 2px of slack absorb small differences in height:
    // 63px stays below the limit of 63.875, while four plain lines at 82.5px bring up the toggle.
    const observer = new ResizeObserver(([{ contentRect }]) => setIsLong(contentRect.height > threeLines + 2));
    observer.observe(text.current!);
    return () => observer.disconnect();
  }, []);
  return (
    <div>
      <Box sx={{ overflow: 'hidden', maxHeight: expanded ? undefined : threeLines }}>
        <div ref={text}>
          <MarkdownMessage content={content} {...description} preserveSoftBreaks imageMaxWidth="100%" imageMaxHeight={220} />
        </div>
      </Box>
      {isLong && (
        <Button size="small" aria-expanded={expanded} onClick={() => setExpanded(!expanded)} sx={{ minWidth: 0, px: 0 }}>
          {expanded ? '收起' : '展开'}
        </Button>
      )}
    </div>
  );
}
