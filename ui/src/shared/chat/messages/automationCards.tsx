/*
 * Draws the two cards by which a user message shows web automation: a summary of a recording and a
 * skill that can be run. Both are built from the same heading and look constants and keep no
 * state. Their buttons appear only when the caller passes a callback.
 */
import { stepActionLabels } from '../../../../../common/skill/actions';
import type { BrowserRecordingCard, BrowserSkillCard } from '../../../api/chat';
import {
  Box,
  Button,
  brandColor,
  Chip,
  cleanTokens,
  fontSizes,
  IconButton,
  oneLine,
  panelRadius,
  RecordIcon,
  Tooltip,
  uiColors,
} from '../../../kit';
import { PlayIcon } from '../../thread';
import { AutomationIcon } from '../icons';

const maxActionChips = 8;
/**
 * Widened to any string key, because a recording can name an action without a label. Its chip then
 * shows the kind itself.
 */
const actionLabels: Record<string, string | undefined> = stepActionLabels;

/**
 * Rounds to whole seconds first and leaves out parts that are zero: 125000 gives "2 分 5 秒" and
 * 60000 gives "1 分". A missing duration, or one under half a second, gives an empty string, which
 * the caption line filters out.
 */
function formatDuration(durationMs = 0): string {
  const total = Math.round(durationMs / 1000);
  const [minutes, seconds] = [Math.floor(total / 60), total % 60];
  return [minutes && `${minutes} 分`, seconds && `${seconds} 秒`].filter(Boolean).join(' ');
}

/** Summarises a web recording that a message hands to the assistant. */
export function RecordingChatCard({ card, onRestart }: { card: BrowserRecordingCard; onRestart?(): void }) {
  const { siteName, siteOrigin, stepCount = 0, actionCounts = {}, summary, durationMs } = card;
  // Zero counts are dropped before the list is cut to maxActionChips, so they don't use up a
  // place. Kinds beyond the limit are not shown.
  const actions = Object.entries(actionCounts).filter(([, count]) => count > 0);
  return (
    <Box data-browser-recording-card="" sx={{ ...cardLook, display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', width: 420 }}>
      <Box sx={lineLook}>
        <RecordIcon sx={iconLook} />
        <Heading title="网页操作录制" caption={siteName || siteOrigin || '当前网页'} />
        <Chip label={`${stepCount} 步`} />
      </Box>
      {actions.length > 0 && (
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.5 }}>
          {actions.slice(0, maxActionChips).map(([kind, count]) => (
            <Chip key={kind} variant="outlined" label={`${actionLabels[kind] ?? kind} ${count}`} />
          ))}
        </Box>
      )}
      {summary && (
        <Box sx={{ p: 1, fontSize: 13, borderRadius: '6px', overflowWrap: 'anywhere', backgroundColor: uiColors.canvas }}>
          <Box sx={captionLook}>任务说明</Box>
          {summary}
        </Box>
      )}
      <Box sx={{ ...lineLook, justifyContent: 'space-between' }}>
        <Box sx={captionLook}>{[formatDuration(durationMs), siteOrigin].filter(Boolean).join(' · ') || 'AI 正在读取这份录制'}</Box>
        {onRestart && <Button onClick={onRestart}>重新录制</Button>}
      </Box>
    </Box>
  );
}

/** An automation that a message used. */
export function SkillChatCard({ card, onExecute }: { card: BrowserSkillCard; onExecute?(): void }) {
  return (
    <Box sx={{ ...cardLook, ...lineLook, width: 360 }}>
      <AutomationIcon sx={iconLook} />
      <Heading title={card.skillName} caption="网页自动化技能" />
      {onExecute && (
        <Tooltip title="执行">
          <IconButton size="small" aria-label={`执行${card.skillName}`} onClick={onExecute} sx={playLook}>
            <PlayIcon fontSize="small" />
          </IconButton>
        </Tooltip>
      )}
    </Box>
  );
}

/**
 * minWidth 0 lets the heading shrink below the width of its text. Without it a long skill name
 * would push the chip or button out of the card.
 */
function Heading({ title, caption }: { title: string; caption: string }) {
  return (
    <Box sx={{ flex: 1, minWidth: 0 }}>
      <Box sx={{ ...oneLine, fontWeight: 600 }}>{title}</Box>
      <Box sx={captionLook}>{caption}</Box>
    </Box>
  );
}

/**
 * Spread first in both cards, so that what follows can add to it. The width set there is a wish,
 * as maxWidth keeps the card inside a narrow thread.
 */
const cardLook = { gap: 1, maxWidth: '100%', p: 1.25, border: `1px solid ${uiColors.border}`, borderRadius: panelRadius } as const;
const lineLook = { display: 'flex', alignItems: 'center', gap: 1 } as const;
const captionLook = { ...oneLine, fontSize: fontSizes.caption, color: uiColors.subtle } as const;
const iconLook = {
  fontSize: 34,
  p: 0.75,
  borderRadius: '6px',
  color: brandColor.main,
  backgroundColor: cleanTokens.color.brandSoft,
} as const;
/**
 * The hover state is set to the same colour, as the icon button's own hover background would
 * otherwise replace it.
 */
const playLook = { borderRadius: '50%', color: uiColors.surface, '&, &:hover': { backgroundColor: brandColor.main } } as const;
