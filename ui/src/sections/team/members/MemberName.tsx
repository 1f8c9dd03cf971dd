/*
 * Shows a member's avatar and display name in a row, with the name limited to 180 pixels and
 * repeated in full as a tooltip, followed by any children such as a badge.
 */
import type { ReactNode } from 'react';
import { Box, MemberAvatar, oneLine } from '../../../kit';

export function MemberName({ member, children }: { member: { displayName: string; avatarUrl?: string }; children?: ReactNode }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, fontWeight: 500 }}>
      <MemberAvatar name={member.displayName || '员'} url={member.avatarUrl} size={28} />
      <Box component="span" title={member.displayName} sx={{ ...oneLine, maxWidth: 180 }}>
        {member.displayName}
      </Box>
      {children}
    </Box>
  );
}
