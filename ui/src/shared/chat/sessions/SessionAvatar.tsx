/*
 * Draws the 40px square tile that stands for a session in the list. A session that isn't a group
 * gets a speech icon; a group gets a grid of its members' pictures, or a single character when
 * there are no pictures to show.
 */
import type { AssistantSession } from '../../../api/chat';
import { Avatar, Box, brandColor, cleanTokens, designTokens, MemberIcon, panelRadius, uiColors } from '../../../kit';
import { SpeechIcon } from '../icons';

const tileLook = {
  display: 'grid',
  placeContent: 'center',
  flexShrink: 0,
  width: 40,
  height: 40,
  overflow: 'hidden',
  borderRadius: panelRadius,
} as const;

function ChatSessionIcon() {
  return (
    <Box sx={{ ...tileLook, color: uiColors.surface, backgroundColor: brandColor.main }}>
      <SpeechIcon fontSize="small" />
    </Box>
  );
}

/** A group shows up to nine of its members in a grid. */
export function SessionAvatar({ session, avatars }: { session: AssistantSession; avatars: string[] }) {
  if (!session.isGroup) return <ChatSessionIcon />;
  const shown = avatars.slice(0, 9);
  if (shown.length === 0)
    return <Box sx={{ ...tileLook, fontWeight: 600, color: brandColor.hover, backgroundColor: cleanTokens.color.brandSoft }}>群</Box>;
  // Both values keep the grid inside the 40px tile, counting the 1px gaps: one picture takes 38px,
  // four take 2 × 18 + 1 = 37px and nine take 3 × 12 + 2 = 38px across. Five pictures already use
  // three columns, with two in the second row.
  const [columns, size] = shown.length === 1 ? [1, 38] : shown.length <= 4 ? [2, 18] : [3, 12];
  return (
    <Box sx={{ ...tileLook, gridTemplateColumns: `repeat(${columns}, ${size}px)`, gap: '1px', backgroundColor: designTokens.gray[100] }}>
      {shown.map((url, index) => (
        <Avatar
          key={index}
          variant="square"
          role="img"
          aria-label="群成员头像"
          src={url || undefined}
          alt=""
          sx={{ width: size, height: size }}
        >
          <MemberIcon sx={{ fontSize: Math.max(10, size * 0.62) }} />
        </Avatar>
      ))}
    </Box>
  );
}
