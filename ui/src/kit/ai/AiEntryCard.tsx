/*
 * Draws a bordered row with an icon, texts and a button that starts a reading. It keeps no state:
 * the caller says when it is busy and passes in the messages shown under the text. The text column
 * asks for 240 pixels, and the button wraps to the next line where they don't fit side by side.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { SparkIcon } from '../icons';
import { cleanTokens, radii, Spinner } from '../layout';
import { IconTile } from '../overlay/OverlayHeader';

/** A card that offers to have files read by the AI. */
export function AiEntryCard({
  area,
  title,
  text,
  button,
  busy = false,
  onOpen,
  children,
  ...markers
}: {
  /** The application's name, as a marker by which the card can be found. */
  area?: string;
  title: string;
  text: string;
  button: string;
  /**
   * Disables the button and puts a spinner before its text, which does not change.
   */
  busy?: boolean;
  onOpen(): void;
  /** Messages from the last reading. */
  children?: ReactNode;
  /**
   * Further data attributes for the outer element. They are spread after data-business-ai-entry,
   * so one with that name would win over area.
   */
  [marker: `data-${string}`]: string;
}) {
  return (
    <Box
      data-business-ai-entry={area}
      {...markers}
      sx={{
        display: 'flex',
        flexWrap: 'wrap',
        alignItems: 'center',
        gap: 1.5,
        px: 2,
        py: 1.5,
        border: `1px solid ${cleanTokens.color.border}`,
        borderRadius: `${radii.panel}px`,
        backgroundColor: cleanTokens.color.surface,
      }}
    >
      <IconTile>
        <SparkIcon />
      </IconTile>
      <Box sx={{ flex: '1 1 240px', minWidth: 0 }}>
        <Typography sx={{ fontWeight: 600 }}>{title}</Typography>
        <Typography variant="caption" color="textSecondary" component="div">
          {text}
        </Typography>
        {children}
      </Box>
      <Button variant="outlined" disabled={busy} onClick={onOpen}>
        {busy && <Spinner placement="inline" color="inherit" sx={{ mr: 1 }} />}
        {button}
      </Button>
    </Box>
  );
}
