/*
 * Holds shared style objects built on the kit's theme values. card spreads column first and then
 * sets its own gap, so it gets 1 instead of 1.5; the reverse order would undo that.
 */
import { fontSizes, panelRadius, uiColors } from '../../kit';

export const hairline = `1px solid ${uiColors.border}`;
export const row = { display: 'flex', alignItems: 'center', gap: 1, minWidth: 0 } as const;
export const column = { display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', alignContent: 'start', gap: 1.5 } as const;
export const card = { ...column, gap: 1, p: 1.5, border: hairline, borderRadius: panelRadius } as const;
export const caption = { fontSize: fontSizes.caption, color: uiColors.subtle } as const;
export const heading = { m: 0, fontSize: fontSizes.body, fontWeight: 600, color: uiColors.textStrong } as const;
