/*
 * Holds the style fragments that this application's components spread into their `sx` props, built
 * on the kit's colours and sizes.
 */
import { fontSizes, panelRadius, uiColors } from '../../kit';

export const line = `1px solid ${uiColors.border}`;
export const card = { border: line, borderRadius: panelRadius, backgroundColor: uiColors.surface } as const;
export const row = { display: 'flex', alignItems: 'center', gap: 1, minWidth: 0 } as const;
/**
 * With a minimum of 0 the track can become narrower than its content, so a long line doesn't widen
 * the grid.
 */
export const column = { display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', alignContent: 'start', gap: 2 } as const;
export const caption = { fontSize: fontSizes.caption, color: uiColors.muted } as const;
/** A native button that looks like the text around it. */
export const bareButton = {
  p: 0,
  border: 0,
  background: 'none',
  font: 'inherit',
  color: 'inherit',
  textAlign: 'left',
  cursor: 'pointer',
} as const;
