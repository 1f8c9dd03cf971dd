/*
 * Draws one skill as a card with its labels, description and usage, and offers the actions on it.
 * The main button depends on whether the skill can run, the menu on where the skill comes from and
 * what the user may do with it. Neither carries out the work: both report an action to the parent,
 * which reflects progress through the busy and packaging flags.
 */
import { useState } from 'react';
import type { BrowserSkillSchedule } from '../../../../../common/bridge/browser';
import type { BrowserSkill } from '../../../api/browser';
import {
  Box,
  Button,
  Chip,
  IconButton,
  Menu,
  MenuItem,
  MoreIcon,
  oneLine,
  Spinner,
  Stack,
  StatusChip,
  Switch,
  Typography,
} from '../../../kit';
import { Note, panelFrame } from '../editor/panels';
import { PlayIcon } from '../icons';
import { formatSkillTime, isRunnableSkill, scheduleSummaryText, siteText, skillSharedLabel, skillSourceLabel } from './skillTexts';

export type SkillAction = 'run' | 'edit' | 'aiEdit' | 'toggle' | 'share' | 'copy' | 'schedule' | 'delete';

interface SkillCardProps {
  skill: BrowserSkill;
  /**
   * Left out for a skill without a schedule. The chip also needs it to be enabled, so a paused
   * schedule doesn't show.
   */
  schedule?: BrowserSkillSchedule;
  /**
   * In the menu this adds deletion for skills that aren't personal. It doesn't replace the right
   * to manage the skill itself, which is checked first.
   */
  canManageAll: boolean;
  /** One of its actions is running. */
  busy: boolean;
  /** A package is being generated for any skill. */
  packaging: boolean;
  onAction(action: SkillAction): void;
}

export function SkillCard(props: SkillCardProps) {
  const { skill, schedule, canManageAll } = props;
  const { name, source, category, description, siteOrigin, runCount, memberName, scope, updatedAt } = skill;
  // Entries may be falsy and are skipped when drawn; the category counts for platform skills
  // alone. The label doubles as the React key, so labels on one card should differ.
  const chips = [skillSourceLabel(skill, canManageAll), skillSharedLabel(skill), source === 'platform' && category];
  // With no runs the second entry is false and filter(Boolean) removes it along with its
  // separator; 5 runs give the site, " · " and the count.
  const place = [siteText(siteOrigin), runCount > 0 && `已执行 ${runCount} 次`];
  // The menu is for the skill's creator and for platform skills. Without a creator name, a global
  // skill is credited to the platform and any other to the user.
  return (
    <Stack component="article" aria-label={name} spacing={1} sx={{ ...panelFrame, minWidth: 0, p: 2 }}>
      <Stack direction="row" spacing={0.5} sx={{ alignItems: 'center' }}>
        <Typography variant="subtitle1" component="h3" title={name} sx={{ ...oneLine, flex: 1 }}>
          {name}
        </Typography>
        <MainAction {...props} />
        {(skill.isCreator || source === 'platform') && <ManageMenu {...props} />}
      </Stack>
      <Stack direction="row" spacing={0.75} sx={{ flexWrap: 'wrap' }}>
        {chips.map(label => label && <StatusChip key={label} label={label} />)}
        {schedule?.enabled && <Chip color="info" title={scheduleSummaryText(schedule)} label={`定时 · ${scheduleSummaryText(schedule)}`} />}
      </Stack>
      <Typography color="textSecondary" sx={{ flex: 1, overflowWrap: 'anywhere' }}>
        {description || '暂无描述'}
      </Typography>
      <Box>
        <Note>{place.filter(Boolean).join(' · ')}</Note>
        <Note>{`创建人 ${memberName || (scope === 'global' ? '平台' : '我')} · 更新于 ${formatSkillTime(updatedAt)}`}</Note>
      </Box>
    </Stack>
  );
}

/**
 * The order of the cases matters: a runnable skill gets the run button for everyone, even when
 * isEnabled is off, which changes just the tooltip. A skill that can't run yet leads its creator
 * to the editor and leaves others a disabled button.
 */
function MainAction({ skill, busy, onAction }: SkillCardProps) {
  if (isRunnableSkill(skill))
    return (
      <Button
        variant="outlined"
        startIcon={<PlayIcon />}
        aria-label={`执行技能「${skill.name}」`}
        title={skill.isEnabled ? '执行自动化' : '手动执行；当前未允许梧宝和定时任务调用'}
        onClick={() => onAction('run')}
      >
        执行
      </Button>
    );
  if (skill.isCreator && skill.canManage !== false)
    return (
      <Button variant="outlined" disabled={busy} onClick={() => onAction('edit')}>
        去配置
      </Button>
    );
  // The explanation sits on a span because a disabled button takes no pointer events and wouldn't
  // show its own title.
  return (
    <span title="该技能尚未配置流程，请联系创建者完善">
      <Button variant="outlined" disabled>
        未配置
      </Button>
    </span>
  );
}

function ManageMenu({ skill, canManageAll, busy, packaging, onAction }: SkillCardProps) {
  // Serves as both the anchor and the open flag: the menu exists while an element is stored.
  const [menuAt, setMenuAt] = useState<HTMLElement>();
  const isOwn = skill.source !== 'platform';
  // A missing canManage counts as allowed. A platform skill is never managed here and gets the
  // schedule entry alone; an own skill with canManage false gets the copy entry alone.
  const manages = isOwn && skill.canManage !== false;
  const isEnabled = skill.isEnabled !== false;
  // Every entry goes through here, so the menu closes with the choice and isn't left over whatever
  // the action opens.
  const choose = (action: SkillAction) => {
    setMenuAt(undefined);
    onAction(action);
  };
  const look = { justifyContent: 'space-between', gap: 2 };
  const item = (action: SkillAction, label: string, disabled = false) => (
    <MenuItem disabled={disabled} onClick={() => choose(action)} sx={{ ...look, color: action === 'delete' ? 'error.main' : undefined }}>
      {label}
    </MenuItem>
  );
  // The switch is inert and just mirrors isEnabled; the whole entry takes the click and carries
  // the checkbox role. While busy, a spinner takes its place and the entry is disabled, so a
  // second toggle can't start on top of the first.
  return (
    <>
      <IconButton
        size="small"
        aria-label={`管理技能「${skill.name}」`}
        aria-haspopup="menu"
        onClick={event => setMenuAt(event.currentTarget)}
      >
        <MoreIcon fontSize="small" />
      </IconButton>
      {menuAt && (
        <Menu open anchorEl={menuAt} onClose={() => setMenuAt(undefined)}>
          {manages && (
            <MenuItem role="menuitemcheckbox" aria-checked={isEnabled} disabled={busy} onClick={() => choose('toggle')} sx={look}>
              允许梧宝使用
              {busy ? <Spinner placement="inline" /> : <Switch inert size="small" checked={isEnabled} />}
            </MenuItem>
          )}
          {manages && skill.scope !== 'global' && item('share', '共享技能给他人')}
          {isOwn && item('copy', packaging ? '生成中…' : '复制技能给他人', packaging)}
          {manages && item('aiEdit', '让AI帮你修改')}
          {manages && item('edit', '手动修改技能')}
          {(manages || !isOwn) && item('schedule', '定时自动执行')}
          {manages && (skill.scope === 'personal' || canManageAll) && item('delete', '删除')}
        </Menu>
      )}
    </>
  );
}
