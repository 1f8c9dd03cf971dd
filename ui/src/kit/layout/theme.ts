/*
 * Builds one light MUI theme from the tokens when the module loads, and derives variants of it for
 * windows with a title bar drawn by the page. The theme sets palette, type sizes and component
 * styles; its baseline also puts the tokens out as CSS variables, for styles written outside MUI.
 * `withOverlayInset` adds a top offset for dialogs, drawers, menus and tooltips to a given theme
 * and caches the result, so equal arguments give the same object. `hasTitleBar` only tells whether
 * such a bar exists; the height comes from the caller.
 */
import { createTheme, type Theme } from '@mui/material/styles';
import { desktopBridge } from '../desktopBridge';
import { chipTokens, cleanTokens, fontSizes, semanticTones, successTone, uiColors } from './tokens';

/**
 * In the style overrides below, a plain radius is a number of pixels: `radius.control` is 6. In
 * `sx` the same number would be multiplied by the theme's radius.
 */
const { color, radius, shadow } = cleanTokens;

/**
 * Read once at load. The `typeof` test lets the module load where there is no `navigator`, and the
 * answer is then false.
 */
const isWindows = typeof navigator !== 'undefined' && /windows/i.test(navigator.userAgent);
/** The page draws its own title bar, and overlays start below it. */
export const hasTitleBar = desktopBridge !== undefined && isWindows;

/**
 * The token names become part of the variables: `body: 14` gives `--qwui-font-body: 14px`, and
 * `textStrong` gives `--qwui-color-textStrong`, with its capital letter. Renaming a token
 * therefore breaks styles that read its variable. The unit is added here because custom properties
 * get none by themselves.
 */
const rootProperties = Object.fromEntries([
  ...Object.entries(fontSizes).map(([name, size]) => [`--qwui-font-${name}`, `${size}px`]),
  ...Object.entries(uiColors).map(([name, value]) => [`--qwui-color-${name}`, value]),
]);

/**
 * Set only while `html` carries the theme attribute. Elsewhere `var()` uses its fallback, as the
 * border of `PersonnelPanel` does.
 */
const lookProperties = {
  '--qwui-surface': color.surface,
  '--qwui-subtle': color.surfaceSubtle,
  '--qwui-canvas': color.canvas,
  '--qwui-border': color.border,
  '--qwui-text': color.text,
  '--qwui-muted': color.textMuted,
  '--qwui-action': color.action,
  '--qwui-action-hover': color.actionHover,
  '--qwui-accent-soft': color.brandSoft,
  '--qwui-panel-shadow': 'none',
  '--qwui-title-weight': '600',
};

/**
 * Rules with this prefix apply only while `html` has the attribute. The prefix also makes them
 * stronger than one or two classes: the card rule below removes a shadow set in a card's own `sx`,
 * and also the faint one that `PersonnelContent` gives to cards.
 */
const clean = 'html[data-ui-theme="clean-preview"]';
/**
 * Hiding the scroll bars with the prefixed `*` beats a single class, which is why `sidewaysBar` in
 * the tokens doubles its own class to get its bar back. The `:not` part leaves out the controls
 * inside the footer, which needn't scroll clear of themselves. For reduced motion the durations
 * stay just above zero, because a transition of zero length never fires `transitionend`, and code
 * waiting for that event would hang.
 */
const baseline = {
  ':root': rootProperties,
  [clean]: lookProperties,
  '*, *::before, *::after': { boxSizing: 'border-box' },
  body: { backgroundColor: color.canvas, color: color.text },
  ':focus-visible': { outline: `2px solid ${color.focus}`, outlineOffset: 2 },
  // A field that gets the focus scrolls clear of the sticky footer of its form. The form is marked, because `:has` would make every change
  // of a page check all its fields and buttons.
  '[data-has-footer] :is(input, textarea, button):not([data-form-footer] *)': { scrollMarginBottom: 128 },
  [`${clean} [data-app-title]`]: { fontSize: 20, fontWeight: 600, letterSpacing: '-0.012em' },
  [`${clean} .MuiCard-root`]: { borderColor: color.border, boxShadow: 'none', backgroundImage: 'none' },
  [`${clean} .MuiPaper-outlined`]: { borderColor: color.border, boxShadow: 'none' },
  [`${clean} *`]: { scrollbarWidth: 'none' },
  '@media (prefers-reduced-motion: reduce)': {
    '*, *::before, *::after': {
      animationDuration: '0.01ms !important',
      animationIterationCount: '1 !important',
      transitionDuration: '0.01ms !important',
      scrollBehavior: 'auto !important',
    },
  },
} as const;

/**
 * Filled chips take their colours from `semanticTones`, not from the palette, so a warning chip
 * has other shades than a warning button. Chips in `primary` and `secondary` have no entry below
 * and keep MUI's look.
 */
const filledChip = (tone: { main: string; light: string; border: string }) => ({
  color: tone.main,
  backgroundColor: tone.light,
  border: `1px solid ${tone.border}`,
});
/**
 * Hides an icon box at any depth, but a bare icon only as a direct child, so an icon within a chip
 * inside an option stays visible.
 */
const noIcons = { '& .MuiListItemIcon-root, & > .MuiSvgIcon-root': { display: 'none' } };

/** A label above its field is as large as a caption. */
const raisedLabelScale = fontSizes.caption / fontSizes.body;

const weight600 = { fontWeight: 600 } as const;
/**
 * MUI looks shadows up by elevation, 0 to 24, so the list needs exactly 25 entries. Level 0 has
 * none, 1 to 7 get the floating shadow, and 8 to 24 the overlay one.
 */
const raised = ['none', ...Array<string>(24).fill(shadow.floating)].map((value, level) =>
  level >= 8 ? shadow.overlay : value,
) as Theme['shadows'];

/**
 * Where several `variants` match, the later one wins, so their order counts. Font names with a
 * space get quotes, but `sans-serif` must stay bare or it would be taken for the name of a font. A
 * raised label shrinks from 14 to 12 pixels, a scale of about 0.857. Its `maxWidth` is divided by
 * that scale, so that after shrinking it spans the field less 24 pixels. The `legend`, which cuts
 * the gap in the outline, has to keep the same 12 pixels or the gap won't fit the label.
 */
export const cleanPreviewTheme = createTheme({
  focusVisible: { outlineColor: color.focus, outlineWidth: 2, outlineOffset: 2 },
  motion: { reducedMotion: 'system' },
  palette: {
    mode: 'light',
    primary: { main: color.action, dark: color.actionHover, light: color.brandSoft, contrastText: color.surface },
    secondary: { main: color.text },
    success: successTone,
    // Darker than the `semanticTones` of chips and notices.
    warning: { main: '#B45309', light: '#FEF3C7' },
    error: { main: '#B91C1C', light: '#FEE2E2' },
    info: { main: color.focus, light: color.brandSoft },
    background: { default: color.canvas, paper: color.surface },
    text: { primary: color.text, secondary: color.textMuted },
    divider: color.border,
  },
  shape: { borderRadius: radius.control },
  shadows: raised,
  typography: {
    fontFamily: ['Inter', '-apple-system', 'BlinkMacSystemFont', 'Segoe UI', 'PingFang SC', 'Microsoft YaHei', 'sans-serif']
      .map(name => (/^[\w-]+$/.test(name) ? name : `"${name}"`))
      .join(', '),
    fontSize: fontSizes.body,
    h1: { ...weight600, fontSize: 18, lineHeight: 1.3, letterSpacing: '-0.012em' },
    h2: { ...weight600, fontSize: 16, lineHeight: 1.35, letterSpacing: '-0.006em' },
    h3: { ...weight600, fontSize: 18, lineHeight: 1.35 },
    h4: { ...weight600, fontSize: 18, lineHeight: 1.35, letterSpacing: '-0.01em' },
    h5: { ...weight600, fontSize: 16, lineHeight: 1.4, letterSpacing: '-0.01em' },
    h6: { ...weight600, fontSize: 16, lineHeight: 1.4, letterSpacing: '-0.005em' },
    subtitle1: { ...weight600, fontSize: fontSizes.subtitle },
    subtitle2: { ...weight600, fontSize: fontSizes.body },
    button: { ...weight600, fontSize: fontSizes.body, textTransform: 'none' },
    body1: { fontSize: fontSizes.body, lineHeight: 1.65 },
    body2: { fontSize: fontSizes.body, lineHeight: 1.6 },
    caption: { fontSize: fontSizes.caption, lineHeight: 1.5 },
  },
  components: {
    MuiCssBaseline: { styleOverrides: baseline },
    MuiButtonBase: { defaultProps: { disableRipple: true } },
    MuiPaper: { styleOverrides: { rounded: { borderRadius: radius.overlay }, root: { backgroundImage: 'none' } } },
    MuiCard: {
      defaultProps: { elevation: 0 },
      styleOverrides: { root: { border: `1px solid ${color.border}`, borderRadius: radius.card, boxShadow: 'none' } },
    },
    MuiCardContent: { styleOverrides: { root: { padding: 16, '&:last-child': { paddingBottom: 16 } } } },
    MuiButton: {
      defaultProps: { size: 'small', disableElevation: true },
      styleOverrides: {
        root: {
          minHeight: 32,
          fontSize: fontSizes.body,
          fontWeight: 600,
          borderRadius: radius.control,
          whiteSpace: 'nowrap',
          flexShrink: 0,
          transitionDuration: '160ms',
          '&.Mui-disabled': { color: uiColors.subtle, backgroundColor: color.surfaceSubtle, borderColor: color.border },
          variants: [
            { props: { size: 'large' }, style: { minHeight: 40 } },
            {
              props: { variant: 'contained', color: 'primary' },
              style: { backgroundColor: color.action, '&:hover': { backgroundColor: color.actionHover } },
            },
            {
              props: { variant: 'outlined', color: 'primary' },
              style: {
                color: color.action,
                borderColor: color.borderStrong,
                '&:hover': { backgroundColor: color.brandSoft, borderColor: color.borderStrong },
              },
            },
            {
              props: { variant: 'outlined', color: 'inherit' },
              style: { color: color.text, borderColor: color.borderStrong, '&:hover': { backgroundColor: color.canvas } },
            },
            // A disabled button has the colour of a dialog's footer, so it needs an outline to be seen there.
            {
              props: { variant: 'contained' },
              style: { paddingLeft: 14, paddingRight: 14, '&.Mui-disabled': { boxShadow: `inset 0 0 0 1px ${color.border}` } },
            },
            { props: { variant: 'outlined' }, style: { paddingLeft: 12, paddingRight: 12 } },
          ],
        },
      },
    },
    // Otherwise the second row of a wrapping stack is indented.
    MuiStack: { defaultProps: { useFlexGap: true } },
    MuiIconButton: { styleOverrides: { root: { borderRadius: radius.control, '&:hover': { backgroundColor: color.surfaceSubtle } } } },
    MuiTextField: { defaultProps: { size: 'small' } },
    MuiFormControl: { defaultProps: { size: 'small' } },
    MuiInputLabel: {
      styleOverrides: {
        root: {
          fontSize: fontSizes.body,
          '&.MuiInputLabel-outlined.MuiInputLabel-shrink': {
            transform: `translate(14px, -9px) scale(${raisedLabelScale})`,
            maxWidth: `calc((100% - 24px) / ${raisedLabelScale})`,
          },
          '&.MuiInputLabel-standard.MuiInputLabel-shrink': { transform: `translate(0, -2px) scale(${raisedLabelScale})` },
        },
      },
    },
    MuiFormHelperText: { styleOverrides: { root: { fontSize: fontSizes.caption } } },
    MuiOutlinedInput: {
      styleOverrides: {
        root: {
          borderRadius: radius.control,
          backgroundColor: color.surface,
          fontSize: fontSizes.body,
          '& .MuiOutlinedInput-notchedOutline': { borderColor: color.border, '& legend': { fontSize: fontSizes.caption } },
          '&:hover:not(.Mui-disabled):not(.Mui-error) .MuiOutlinedInput-notchedOutline': { borderColor: color.borderStrong },
          '&.Mui-disabled': { backgroundColor: color.surfaceSubtle, '& .MuiOutlinedInput-notchedOutline': { borderColor: color.border } },
          '&.Mui-focused:not(.Mui-error) .MuiOutlinedInput-notchedOutline': { borderColor: color.focus, borderWidth: 1 },
        },
        input: { '&::placeholder': { color: uiColors.subtle, opacity: 1 } },
      },
    },
    MuiToggleButtonGroup: {
      defaultProps: { color: 'primary', size: 'small' },
      styleOverrides: { root: { backgroundColor: color.surface } },
    },
    MuiToggleButton: {
      styleOverrides: {
        root: { fontSize: fontSizes.body, fontWeight: 500, whiteSpace: 'nowrap', '&.Mui-selected': { fontWeight: 600 } },
        sizeSmall: { padding: '3px 10px', lineHeight: '24px' },
      },
    },
    // The knob of a switch that is off is white, like the page.
    MuiSwitch: { styleOverrides: { thumb: { border: `1px solid ${uiColors.subtle}`, '.Mui-checked &': { borderColor: 'transparent' } } } },
    MuiTabs: { styleOverrides: { root: { minHeight: 36 }, indicator: { height: 2 } } },
    MuiTab: {
      styleOverrides: {
        root: { minHeight: 36, minWidth: 0, fontSize: fontSizes.caption, fontWeight: 500, '&.Mui-selected': { fontWeight: 600 } },
      },
    },
    MuiChip: {
      styleOverrides: {
        root: {
          height: chipTokens.height,
          borderRadius: radius.control,
          fontSize: chipTokens.fontSize,
          fontWeight: chipTokens.fontWeight,
          variants: [
            {
              props: { variant: 'outlined', color: 'default' },
              style: { color: color.textMuted, backgroundColor: color.surfaceSubtle, borderColor: color.border },
            },
            { props: { variant: 'filled', color: 'default' }, style: filledChip(semanticTones.neutral) },
            { props: { variant: 'filled', color: 'success' }, style: filledChip(semanticTones.success) },
            { props: { variant: 'filled', color: 'warning' }, style: filledChip(semanticTones.warning) },
            { props: { variant: 'filled', color: 'error' }, style: filledChip(semanticTones.error) },
            { props: { variant: 'filled', color: 'info' }, style: filledChip(semanticTones.info) },
          ],
        },
        label: { paddingLeft: 6, paddingRight: 6 },
        icon: { fontSize: 16, marginLeft: 5, marginRight: -2 },
        deleteIcon: { fontSize: 16, marginLeft: -2, marginRight: 4 },
      },
    },
    MuiTableCell: {
      styleOverrides: {
        root: { borderBottomColor: color.border },
        head: {
          height: 40,
          fontSize: fontSizes.caption,
          fontWeight: 600,
          color: color.textMuted,
          backgroundColor: color.surfaceSubtle,
          whiteSpace: 'nowrap',
        },
        body: { fontSize: fontSizes.caption },
      },
    },
    MuiModal: { styleOverrides: { root: { WebkitAppRegion: 'no-drag' } } },
    MuiDialog: { styleOverrides: { paper: { borderRadius: radius.overlay, boxShadow: shadow.overlay } } },
    MuiDialogTitle: { styleOverrides: { root: { fontSize: fontSizes.subtitle, fontWeight: 600 } } },
    MuiDialogActions: {
      defaultProps: { disableSpacing: true },
      styleOverrides: {
        root: {
          borderTop: `1px solid ${color.border}`,
          backgroundColor: color.surfaceSubtle,
          gap: 8,
          flexWrap: 'wrap',
          padding: '12px 16px',
        },
      },
    },
    MuiDrawer: { styleOverrides: { paper: { borderColor: color.border, backgroundImage: 'none', borderRadius: 0 } } },
    MuiMenu: { styleOverrides: { paper: { borderRadius: radius.control, boxShadow: shadow.floating }, list: { padding: 6 } } },
    MuiMenuItem: {
      styleOverrides: {
        root: {
          height: 36,
          minHeight: 36,
          fontSize: fontSizes.body,
          borderRadius: radius.control,
          justifyContent: 'center',
          ...noIcons,
          '&.Mui-selected, &.Mui-selected:hover': { backgroundColor: color.brandSoft },
        },
      },
    },
    MuiAutocomplete: {
      styleOverrides: { option: { fontSize: fontSizes.body, '&.MuiAutocomplete-option': { justifyContent: 'center' }, ...noIcons } },
    },
    MuiTooltip: {
      // A hint under a toolbar lies over the text that the user clicks next.
      defaultProps: { disableInteractive: true },
      styleOverrides: { tooltip: { backgroundColor: color.text, fontSize: fontSizes.caption, borderRadius: radius.control } },
    },
    MuiTablePagination: {
      styleOverrides: {
        root: { color: color.textMuted, borderTop: `1px solid ${color.border}` },
        toolbar: { minHeight: 48 },
        selectLabel: { fontSize: fontSizes.caption },
        displayedRows: { fontSize: fontSizes.caption, fontVariantNumeric: 'tabular-nums' },
      },
    },
    MuiPaginationItem: {
      styleOverrides: {
        root: {
          borderRadius: radius.control,
          fontSize: fontSizes.caption,
          borderColor: color.border,
          '&.Mui-selected, &.Mui-selected:hover, &.Mui-selected.Mui-focusVisible': {
            backgroundColor: color.brandSoft,
            borderColor: color.action,
            color: color.action,
            fontWeight: 600,
          },
        },
      },
    },
  },
});

/**
 * Keyed weakly by the base theme, so its variants can be freed along with it. Within one theme,
 * each inset asked for stays cached.
 */
const insetThemes = new WeakMap<Theme, Map<number, Theme>>();

/** A theme whose overlays start `inset` pixels below the top of the window. */
export function withOverlayInset(theme: Theme, inset: number): Theme {
  // Without an inset the caller gets its own theme back, unchanged and uncached.
  if (inset === 0) return theme;
  const known = insetThemes.get(theme) ?? new Map<number, Theme>();
  insetThemes.set(theme, known);
  // Building a theme is costly, and a new object makes every component that reads the theme render
  // again. Asking twice for 40 builds once; asking for 40 and then 48 builds two.
  const derived = known.get(inset) ?? addOverlayInset(theme, inset);
  known.set(inset, derived);
  return derived;
}

function addOverlayInset(theme: Theme, inset: number): Theme {
  // Together with `top: inset` this ends exactly at the lower edge of the window: 40 + (100vh -
  // 40) = 100vh.
  const belowTitleBar = `calc(100vh - ${inset}px)`;
  const padding = { top: inset, right: 16, bottom: 16, left: 16 };
  // `preventOverflow` pushes a popper back inside the padding, and `flip` turns it to the other
  // side of its anchor when it doesn't fit there. Both need the same padding to agree on where the
  // window ends. A component that passes its own `popperOptions` replaces these defaults.
  const popperOptions = {
    modifiers: [
      { name: 'preventOverflow', options: { padding } },
      { name: 'flip', options: { padding } },
    ],
  };
  // The second argument is merged deeply into the theme, so a dialog keeps its radius and gains a
  // height; arrays, such as `variants`, are replaced as a whole. A backdrop is fixed to the window
  // and needs its own `top`. Popovers are left out of the modal's offset because their paper is
  // placed by window coordinates; `marginThreshold` holds them off instead. It applies at the top
  // and the bottom, hence twice the inset: with 40 in a window of 800, a menu is at most 720 high.
  // The 64 is the dialog's own margin, 32 on each side.
  return createTheme(theme, {
    components: {
      MuiCssBaseline: {
        styleOverrides: {
          body: { '--qiwu-window-overlay-top': `${inset}px` },
          '.lc-modal-mask, .lc-drawer-mask': { top: `${inset}px` },
        },
      },
      MuiModal: {
        styleOverrides: { root: { '&:not(.MuiPopover-root)': { top: inset }, '& > .MuiBackdrop-root': { top: inset } } },
      },
      MuiDrawer: {
        styleOverrides: {
          paper: {
            top: inset,
            maxHeight: belowTitleBar,
            variants: [
              {
                // A function, because two anchors share the style and a drawer without one counts
                // as `left`. These drawers fill the height below the bar. A top drawer only gets
                // the limit, and a bottom one has `top` reset, or it would hang from the bar.
                props: ({ anchor = 'left' }: { anchor?: string }) => anchor === 'left' || anchor === 'right',
                style: { height: belowTitleBar },
              },
              { props: { anchor: 'bottom' }, style: { top: 'auto' } },
            ],
          },
        },
      },
      MuiDialog: {
        styleOverrides: {
          paper: { variants: [{ props: { fullScreen: false }, style: { maxHeight: `calc(100vh - ${inset + 64}px)` } }] },
        },
      },
      MuiPopover: { defaultProps: { marginThreshold: inset }, styleOverrides: { paper: { maxHeight: `calc(100vh - ${inset * 2}px)` } } },
      MuiPopper: { defaultProps: { popperOptions } },
      MuiTooltip: { defaultProps: { slotProps: { popper: { popperOptions } } } },
    },
  });
}
