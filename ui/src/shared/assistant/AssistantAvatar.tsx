import { Box, brandColor } from '../../kit';
import assistantPicture from './assistant.svg';

export { assistantPicture };

/** The face of 梧宝; `ring` is the width of a ring in the brand's colour. */
export function AssistantAvatar({ size, ring }: { size: number; ring?: number }) {
  const border = ring ? `${ring}px solid ${brandColor.main}` : undefined;
  return (
    <Box
      component="img"
      src={assistantPicture}
      alt=""
      sx={{ display: 'block', flexShrink: 0, width: size, height: size, borderRadius: '50%', border }}
    />
  );
}
