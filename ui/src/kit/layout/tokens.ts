// The values behind every screen: colours, sizes, radii, shadows. Sizes are pixels.

export const brandColor = { main: '#F56616', hover: '#DF580D' } as const;
const brandScale = {
  50: '#FFF7ED',
  100: '#FFEDD5',
  200: '#FED7AA',
  500: brandColor.main,
  600: brandColor.hover,
  700: '#C2410C',
} as const;
const grayScale = {
  50: '#F9FAFB',
  100: '#F3F4F6',
  200: '#E5E7EB',
  300: '#D1D5DB',
  400: '#9CA3AF',
  500: '#6B7280',
  700: '#374151',
  900: '#111827',
} as const;
export const fontSizes = { caption: 12, body: 14, subtitle: 16, heading: 18, title: 18, metric: 22 } as const;

export const uiColors = {
  text: '#303846',
  textStrong: '#1F2937',
  muted: '#434D5B',
  subtle: grayScale[500],
  border: grayScale[200],
  surface: '#FFFFFF',
  canvas: '#F6F7F9',
} as const;

export const radii = { control: 6, panel: 8, overlay: 10 } as const;
export const panelRadius = `${radii.panel}px`;
export const chipTokens = { fontSize: 12, fontWeight: 500, lineHeight: '18px', height: 22 } as const;
/** Behind white text and icons that lie on a picture. */
export const pictureShade = 'rgba(15, 23, 42, 0.6)';
/** A text that is cut with an ellipsis where its line ends. */
export const oneLine = { minWidth: 0, overflow: 'hidden', textOverflow: 'ellipsis', whiteSpace: 'nowrap' } as const;
/** A text that is cut with an ellipsis after some lines. */
export const lineClamp = (lines: number) =>
  ({ display: '-webkit-box', WebkitBoxOrient: 'vertical', WebkitLineClamp: lines, overflow: 'hidden' }) as const;
/** A thin bar below content that is wider than its box: with an ordinary mouse it is the only way to the hidden part. */
export const sidewaysBar = {
  // All other scroll bars are hidden by the theme.
  '&&': { scrollbarWidth: 'auto' },
  '&::-webkit-scrollbar': { width: 0, height: 10 },
  '&::-webkit-scrollbar-thumb': {
    border: '2px solid transparent',
    borderRadius: '5px',
    backgroundClip: 'content-box',
    backgroundColor: '#B6BCC6',
    '&:hover': { backgroundColor: uiColors.subtle },
  },
} as const;
export const listItemTextTokens = { title: 13, meta: 12, weight: 500, selectedWeight: 600 } as const;

export const successTone = { main: '#157A58', light: '#ECF8F2', border: '#B9E5D4', contrastText: uiColors.surface } as const;
export const semanticTones = {
  success: successTone,
  warning: { main: '#B46900', light: '#FFF8E6', border: '#EED59B' },
  error: { main: '#D32F2F', light: '#FFF0F1', border: '#F1C3C7' },
  info: { main: '#1D4ED8', light: '#EFF4FF', border: '#C7D7FE' },
  neutral: { main: '#4B5563', light: '#F5F7FA', border: '#D8DEE7' },
} as const;

const toned = (tone: { main: string; light: string; border: string }) => ({
  color: tone.main,
  background: tone.light,
  border: tone.border,
});
/** Colours of status chips and badges. */
export const statusTones = {
  positive: { color: '#147D64', background: '#ECFAF5' },
  success: toned(semanticTones.success),
  warning: toned(semanticTones.warning),
  info: toned(semanticTones.info),
  neutral: toned(semanticTones.neutral),
  danger: toned(semanticTones.error),
  attention: { color: '#D35B13', background: '#FFF3E8' },
  critical: { color: brandScale[700], background: '#FFF3E8' },
  abnormal: { color: '#C2185B', background: '#FFF1F7' },
  accent: { color: '#7C3AED', background: '#F5F0FF' },
  muted: { color: '#64748B', background: '#F1F5F9' },
} satisfies Record<string, { color: string; background: string; border?: string }>;

/** The same values, named by their role. */
export const cleanTokens = {
  color: {
    canvas: uiColors.canvas,
    surface: uiColors.surface,
    surfaceSubtle: '#FAFBFC',
    border: uiColors.border,
    borderStrong: grayScale[300],
    text: uiColors.text,
    textMuted: uiColors.muted,
    textSubtle: uiColors.muted,
    brand: brandColor.main,
    action: brandColor.main,
    actionHover: brandColor.hover,
    brandHover: brandColor.hover,
    focus: brandColor.hover,
    brandSoft: brandScale[50],
  },
  radius: { control: radii.control, card: radii.panel, overlay: radii.overlay },
  space: { compact: 16, page: 24 },
  shadow: { overlay: '0 16px 40px rgba(15, 23, 42, 0.12)', floating: '0 8px 24px rgba(15, 23, 42, 0.08)' },
} as const;

/** Sizes and colours of list pages and of the navigation column. */
export const workspaceTokens = {
  navWidth: 240,
  navItemHeight: 40,
  navContentGap: 2.5,
  toolbarButtonHeight: 32,
  rowButtonHeight: 28,
  listHeadHeight: 44,
  filterFieldWidth: { select: 168, search: 240, wide: 208 },
  shellRadius: '8px',
  listRadius: '8px',
  shellShadow: 'none',
  navActiveBg: '#FFF0E5',
  actionHoverBg: '#FFF0E5',
  navActiveHoverBg: '#FFE8D6',
  navActiveText: brandColor.main,
  actionText: brandColor.main,
  shellBg: uiColors.surface,
  navBg: uiColors.surface,
  listBg: uiColors.surface,
  listHeadBg: uiColors.canvas,
  rowHoverBg: uiColors.canvas,
  filterBg: uiColors.canvas,
  shellBorder: uiColors.border,
  headerDivider: uiColors.border,
  navGroupDivider: uiColors.border,
  listBorder: uiColors.border,
  listHeadBorder: uiColors.border,
  rowBorder: uiColors.border,
  filterBorder: uiColors.border,
  navGroupText: uiColors.muted,
  navItemIcon: uiColors.muted,
  listHeadText: uiColors.muted,
  stickyShadow: 'rgba(15, 23, 42, 0.35)',
} as const;

export const navIconColors = { idle: uiColors.subtle, selected: brandColor.main, disabled: uiColors.subtle } as const;

/** Neutral outlined buttons in toolbars and forms. */
export const toolbarButtonStyle = {
  height: 32,
  minHeight: 32,
  px: '12px',
  py: 0,
  fontSize: fontSizes.body,
  fontWeight: 500,
  lineHeight: 1.4,
  borderRadius: `${radii.control}px`,
  color: uiColors.muted,
  borderColor: uiColors.border,
  backgroundColor: uiColors.surface,
  boxShadow: 'none',
  flexShrink: 0,
  whiteSpace: 'nowrap',
  '&:hover': { backgroundColor: uiColors.canvas, borderColor: uiColors.subtle },
} as const;

export const drawerWidths = { wide: 960, detail: 720, standard: 480 } as const;

export const designTokens = {
  brand: brandScale,
  gray: grayScale,
  cardBorder: uiColors.border,
  shadowSm: '0 1px 2px rgba(15, 23, 42, 0.04)',
  shadowCard: '0 12px 34px rgba(15, 23, 42, 0.045)',
  shadowHover: '0 10px 28px rgba(249, 115, 22, 0.10)',
  shadowPop: '0 12px 32px rgba(15, 23, 42, 0.12)',
  workspace: workspaceTokens,
} as const;

/** What the kit's own cards and page container share; radius and padding are in theme units. */
export const cardTokens = {
  border: `1px solid ${uiColors.border}`,
  radius: 3,
  hoverShadow: designTokens.shadowHover,
  softShadow: '0 8px 22px rgba(15, 23, 42, 0.06)',
  pagePadding: 3,
  workspace: workspaceTokens,
} as const;
