import Box, { type BoxProps } from '@mui/material/Box';
import type { ReactNode } from 'react';
import { Spinner } from '../layout/Spinner';
import { chipTokens, radii, statusTones } from '../layout/tokens';
import type { CodeTable, Tone } from './codeTable';
import { toneOfState } from './stateTones';

interface ToneChipProps extends Omit<BoxProps, 'children' | 'color'> {
  table?: CodeTable;
  code?: string | null;
  /** Replaces the label from the code table. */
  label?: ReactNode;
  tone?: Tone;
  /** A dot in front of the text. */
  dot?: boolean;
  /** Shows that something is in progress. */
  busy?: boolean;
}

/** A status as a small chip, in the colour of its word unless a tone is given; nothing when there is no text. */
export function ToneChip({
  table,
  code,
  label = table?.label(code),
  tone = table?.tone(code) ?? (typeof label === 'string' ? toneOfState(label) : 'neutral'),
  dot,
  busy,
  sx,
  ...rest
}: ToneChipProps) {
  if (label === undefined || label === null || label === '') return null;
  const look: { color: string; background: string; border?: string; dot?: string } = typeof tone === 'string' ? statusTones[tone] : tone;
  return (
    <Box
      component="span"
      data-tone={typeof tone === 'string' ? tone : undefined}
      {...rest}
      sx={[
        {
          display: 'inline-flex',
          alignItems: 'center',
          gap: '5px',
          maxWidth: '100%',
          height: chipTokens.height,
          px: '7px',
          borderRadius: `${radii.control}px`,
          border: `1px solid ${look.border ?? 'transparent'}`,
          backgroundColor: look.background,
          color: look.color,
          fontSize: chipTokens.fontSize,
          fontWeight: chipTokens.fontWeight,
          lineHeight: chipTokens.lineHeight,
          whiteSpace: 'nowrap',
          verticalAlign: 'middle',
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    >
      {busy ? (
        <Spinner placement="inline" color="inherit" aria-hidden />
      ) : (
        dot && (
          <span
            aria-hidden
            style={{ width: 6, height: 6, borderRadius: '50%', flexShrink: 0, backgroundColor: look.dot ?? 'currentColor' }}
          />
        )
      )}
      {/* Plain elements: long tables render hundreds of chips while they scroll. */}
      <span style={{ overflow: 'hidden', textOverflow: 'ellipsis' }}>{label}</span>
    </Box>
  );
}
