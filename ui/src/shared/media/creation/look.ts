/*
 * Holds style objects that components spread into `sx`, where a later key overrides an earlier
 * one. Some build on others: the media box extends the centred column, and the cropped picture
 * extends the contained one. Two functions make grids from a number.
 */
import { fontSizes, panelRadius, pictureShade, uiColors } from '../../../kit';

export const row = { display: 'flex', alignItems: 'center', gap: 1 } as const;
export const column = { display: 'flex', flexDirection: 'column', gap: 1.5 } as const;
export const centred = { display: 'flex', flexDirection: 'column', alignItems: 'center', justifyContent: 'center', gap: 0.5 } as const;
export const panel = { border: `1px solid ${uiColors.border}`, borderRadius: panelRadius, backgroundColor: uiColors.surface } as const;
export const note = { fontSize: fontSizes.caption, fontWeight: 400, color: uiColors.subtle } as const;
export const heading = { m: 0, fontSize: fontSizes.subtitle, fontWeight: 600, color: uiColors.textStrong } as const;
/**
 * The hidden overflow is needed too: without it the text after the second line would still show.
 */
export const twoLines = { display: '-webkit-box', WebkitLineClamp: 2, WebkitBoxOrient: 'vertical', overflow: 'hidden' } as const;

/** Covers the nearest positioned ancestor. */
export const overlay = { position: 'absolute', inset: 0 } as const;
/** A box for a picture or video and its overlays. */
export const mediaBox = {
  ...centred,
  position: 'relative',
  flexShrink: 0,
  overflow: 'hidden',
  borderRadius: panelRadius,
  color: uiColors.subtle,
  backgroundColor: uiColors.canvas,
} as const;
/**
 * Needs a positioned ancestor such as `mediaBox`. Shows the whole picture, with bare strips where
 * the shapes differ.
 */
export const contained = { ...overlay, width: '100%', height: '100%', objectFit: 'contain' } as const;
/**
 * Fills the box instead and cuts off what overhangs.
 */
export const cropped = { ...contained, objectFit: 'cover' } as const;

/** A dark caption over the lower edge of a picture. */
export const captionBand = {
  position: 'absolute',
  inset: 'auto 0 0',
  px: 0.75,
  py: 0.25,
  overflow: 'hidden',
  textOverflow: 'ellipsis',
  whiteSpace: 'nowrap',
  fontSize: fontSizes.caption,
  color: uiColors.surface,
  backgroundColor: pictureShade,
} as const;

/**
 * Fits as many columns as the width allows: with 200, a box of 500 pixels gets two, which share
 * the full width.
 */
export const tileGrid = (minWidth: number) =>
  ({ display: 'grid', gap: 1.5, gridTemplateColumns: `repeat(auto-fill, minmax(${minWidth}px, 1fr))` }) as const;
/**
 * The zero minimum lets a column shrink below its content, so a long label cannot widen it.
 */
export const columnGrid = (columns: number) =>
  ({ display: 'grid', gap: 1, gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }) as const;
