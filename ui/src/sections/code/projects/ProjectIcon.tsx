/*
 * Draws a square avatar sized by one number; its letter is 0.44 of that, so 32 gives about 14px.
 */
import { Avatar, designTokens } from '../../../kit';

/** A project's icon, else the first character of its name. */
export function ProjectIcon({ name, iconUrl, size = 32 }: { name: string; iconUrl?: string; size?: number }) {
  const look = {
    width: size,
    height: size,
    fontSize: size * 0.44,
    color: designTokens.brand[700],
    backgroundColor: designTokens.brand[100],
  };
  // An empty `iconUrl` becomes undefined, so the letter shows. Spreading the name splits it by
  // code point, which keeps a leading emoji whole.
  return (
    <Avatar aria-hidden variant="rounded" alt="" src={iconUrl || undefined} sx={{ ...look, borderRadius: '22%' }}>
      {[...name][0]}
    </Avatar>
  );
}
