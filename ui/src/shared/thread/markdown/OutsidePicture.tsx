import { createContext, type ReactNode, useContext, useState } from 'react';
import { outsideHost } from '../../../api';
import { Box, Button, fontSizes, panelRadius, uiColors } from '../../../kit';
import { decode } from './messageLinks';

/** The addresses that the server itself has attached to the message, as one text. Their pictures need no question. */
export const OwnAddresses = createContext('');

/** Draws a picture of the server at once, and any other one only when the user asks for it. */
export function OutsidePicture({ url, name, children }: { url: string; name?: string; children: ReactNode }) {
  const ownAddresses = useContext(OwnAddresses);
  const isOwn = [url, decode(url)].some(address => ownAddresses.includes(address));
  const [asked, setAsked] = useState('');
  const host = isOwn || asked === url ? undefined : outsideHost(url);
  if (!host) return children;
  return (
    <Box component="span" data-outside-picture="" sx={frameLook}>
      <span>{[name, host].filter(Boolean).join(' · ')}</span>
      <Button onClick={() => setAsked(url)}>显示图片</Button>
    </Box>
  );
}

const frameLook = {
  display: 'inline-flex',
  flexWrap: 'wrap',
  alignItems: 'center',
  gap: 1,
  maxWidth: '100%',
  px: 1.25,
  py: 0.5,
  border: `1px solid ${uiColors.border}`,
  borderRadius: panelRadius,
  fontSize: fontSizes.caption,
  color: uiColors.muted,
} as const;
