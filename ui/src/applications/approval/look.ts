/*
 * Style objects shared by the approval screens, meant to be spread into sx, where keys written
 * after the spread override them.
 */
import { panelRadius, uiColors } from '../../kit';

export const line = `1px solid ${uiColors.border}`;
export const outlined = { border: line, borderRadius: panelRadius, backgroundColor: uiColors.surface } as const;
/**
 * The minimum of 0 lets the column become narrower than its content, so long text can be cut off
 * and doesn't widen the layout.
 */
export const column = { display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', alignContent: 'start', gap: 2 } as const;
export const row = { display: 'flex', alignItems: 'center', gap: 1 } as const;
export const spreadRow = { ...row, justifyContent: 'space-between' } as const;

/** A square with an icon in it. */
export const iconTile = (color: string, backgroundColor: string, size = 32) =>
  ({
    display: 'grid',
    placeItems: 'center',
    flexShrink: 0,
    width: size,
    height: size,
    borderRadius: panelRadius,
    color,
    backgroundColor,
  }) as const;
