/*
 * Exercises theme, overlays, progress circle, pagers, dialog, split and clickable card in a page
 * with real layout, since many checks read computed styles, sizes or focus. Much is asynchronous:
 * tests wait for a render or a measurement with `until` or `expect.element` before they read such
 * values directly.
 */
import { useTheme } from '@mui/material/styles';
import { afterEach, expect, test, vi } from 'vitest';
import { page, render, renderHook, until, userEvent } from '../../testing/render';
import { ConfirmDialog } from './ConfirmDialog';
import { ClickableCard } from './containers';
import { DesktopThemeProvider, overlayInset } from './DesktopThemeProvider';
import { PagerBar, Pagination } from './Pagination';
import { ResizableSplit } from './ResizableSplit';
import { Spinner } from './Spinner';
import { cleanPreviewTheme, withOverlayInset } from './theme';

afterEach(() => {
  // Needed after the tests that replace `setItem` or `setPointerCapture`, or the replacement would
  // reach later ones.
  vi.restoreAllMocks();
});

test('the theme is fixed, whatever an older installation stored and also without page storage', async () => {
  localStorage.setItem('qiwu-desktop-theme-mode-v1', 'classic');
  const hook = await renderHook(() => useTheme().shape.borderRadius);
  expect(hook.current).toBe(6);
  // The stored mode is overwritten rather than obeyed.
  await until(() => localStorage.getItem('qiwu-desktop-theme-mode-v1') === 'clean-preview');
  expect(document.documentElement.dataset.uiTheme).toBe('clean-preview');
  const root = getComputedStyle(document.documentElement);
  expect(['--qwui-font-body', '--qwui-color-textStrong', '--qwui-action'].map(name => root.getPropertyValue(name))).toEqual([
    '14px',
    '#1F2937',
    '#F56616',
  ]);
  // Writing fails as in a browser that blocks storage; the content must show nevertheless.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('', 'SecurityError');
  });
  render(<DesktopThemeProvider>看得见</DesktopThemeProvider>);
  await expect.element(page.getByText('看得见')).toBeVisible();
});

// Each row holds the hash, whether there is a title bar, and the expected offset. `#tray` and
// `#/browser-workflow-editor` start at 0 despite a title bar, the latter also with a query behind
// it.
test.each([
  ['', true, 32],
  ['#/apps?x=1', true, 32],
  ['#tray', true, 0],
  ['#/browser-workflow-editor?id=1', true, 0],
  ['', false, 0],
])('overlays of the route “%s”, title bar %s, start at %i', (hash, titleBar, inset) => {
  expect(overlayInset(hash, titleBar)).toBe(inset);
});

test('below a title bar dialogs, drawers and their backdrops leave it free', async () => {
  const theme = withOverlayInset(cleanPreviewTheme, 32);
  // The same theme and inset must give the identical object, and an inset of 0 the very theme
  // passed in, so that rendering again brings no new theme.
  expect(withOverlayInset(cleanPreviewTheme, 32)).toBe(theme);
  expect(withOverlayInset(cleanPreviewTheme, 0)).toBe(cleanPreviewTheme);
  const { ThemeProvider } = await import('@mui/material/styles');
  const { default: Drawer } = await import('@mui/material/Drawer');
  const { default: CssBaseline } = await import('@mui/material/CssBaseline');
  render(
    <ThemeProvider theme={theme}>
      <CssBaseline />
      <ConfirmDialog open message="问题" />
      <Drawer open anchor="right">
        抽屉
      </Drawer>
      <Drawer open anchor="bottom">
        底部
      </Drawer>
    </ThemeProvider>,
  );
  await expect.element(page.getByText('底部')).toBeInTheDocument();
  const style = (selector: string, index = 0) => getComputedStyle(document.querySelectorAll(selector)[index]);
  const height = window.innerHeight;
  // The inset of 32 plus MUI's margins of 32 above and below the paper.
  expect(style('.MuiDialog-paper').maxHeight).toBe(`${height - 96}px`);
  expect(style('.MuiBackdrop-root').top).toBe('32px');
  expect([style('.MuiDrawer-paper').top, style('.MuiDrawer-paper').height]).toEqual(['32px', `${height - 32}px`]);
  // A bottom drawer keeps its own height instead of being stretched up to the title bar.
  expect(document.querySelectorAll('.MuiDrawer-paper')[1].getBoundingClientRect().top).toBeGreaterThan(height / 2);
  expect(getComputedStyle(document.body).getPropertyValue('--qiwu-window-overlay-top')).toBe('32px');
});

test('the progress circle has two sizes, unless it shows a known progress', async () => {
  const { box } = render(
    <>
      <Spinner size={16} />
      <Spinner size={24} />
      <Spinner size="1em" />
      <Spinner />
      <Spinner placement="inline" size={40} />
      <Spinner variant="determinate" value={50} size={30} />
    </>,
  );
  await until(() => box.querySelectorAll('[role=progressbar]').length === 6);
  // In the order above: 16 and `1em` count as inline, 24 and no size as region, `placement` beats
  // the size of 40, and known progress keeps its 30.
  expect([...box.querySelectorAll<HTMLElement>('[role=progressbar]')].map(circle => circle.style.width)).toEqual([
    '12px',
    '20px',
    '12px',
    '20px',
    '12px',
    '30px',
  ]);
});

test('pagers keep their page in range and count from 1', async () => {
  const onChange = vi.fn();
  render(
    <>
      <Pagination count={0} aria-label="一" />
      <Pagination count={3} page={9} aria-label="二" />
      <PagerBar page={3} pageSize={10} total={45} onChange={onChange} />
      <PagerBar page={1} pageSize={10} total={0} onChange={onChange} />
    </>,
  );
  // Page 9 of 3 is drawn as page 3.
  await expect.element(page.getByRole('navigation', { name: '二' }).getByRole('button', { name: '当前，第 3 页' })).toBeVisible();
  // Both empty pagers still show a page 1.
  expect(page.getByRole('button', { name: '当前，第 1 页' }).elements()).toHaveLength(2);
  // Only the third pager reaches page 4: 45 entries at 10 each make 5 pages.
  await page.getByRole('button', { name: '第 4 页' }).click();
  expect(onChange.mock.calls).toEqual([[4]]);
});

test.each([
  ['default', 0],
  ['notice', 1],
] as const)('with a hidden cancel button a click outside a dialog of the look “%s” cancels %i times', async (appearance, times) => {
  const cancel = vi.fn();
  render(<ConfirmDialog open hideCancel appearance={appearance} message="知道了吗" onCancel={cancel} />);
  await expect.element(page.getByText('知道了吗')).toBeVisible();
  expect(page.getByRole('button').elements()).toHaveLength(1);
  // MUI takes a click as one on the backdrop only if the mouse also went down there, so both
  // events are sent.
  document.querySelector<HTMLElement>('.MuiDialog-container')!.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  document.querySelector<HTMLElement>('.MuiDialog-container')!.click();
  expect(cancel).toHaveBeenCalledTimes(times);
});

test('the separator of a split moves by keys and drags within both panes’ minimum widths, and returns when there is space again', async () => {
  const shown = render(<ResizableSplit left="左" right="右" initialLeftWidth={400} />);
  shown.box.style.cssText = 'display: flex; width: 800px; height: 100px';
  const separator = page.getByRole('separator');
  const width = () => Number(separator.element().getAttribute('aria-valuenow'));
  await expect.element(separator).toBeInTheDocument();
  await until(() => width() === 400);
  const element = separator.element() as HTMLElement;
  element.focus();
  await userEvent.keyboard('{ArrowRight}');
  expect(width()).toBe(416);
  shown.box.style.width = '600px';
  // 311 is the room left beside the right pane; the chosen 416 is kept and returns at 800, where
  // up to 511 fits.
  await until(() => width() === 600 - 280 - 9);
  shown.box.style.width = '800px';
  await until(() => width() === 416);
  const pointer = (type: string, clientX: number, pointerId = 1) =>
    element.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId, clientX, button: 0 }));
  // The browser knows no active pointer for a made-up event, so the real method would throw.
  vi.spyOn(element, 'setPointerCapture').mockImplementation(() => {});
  pointer('pointerdown', 416);
  // The move handler sees the drag only after a render, which this style reveals.
  await until(() => getComputedStyle(element.parentElement!).userSelect === 'none');
  // Pointer 2 didn't start the drag, so its move is ignored; the next one, 100 to the left of the
  // start, gives 316.
  pointer('pointermove', 700, 2);
  pointer('pointermove', 316);
  await until(() => width() === 316);
  // 416 - 500 - 416 = -500, which is raised to the minimum of 180.
  pointer('pointermove', -500);
  await until(() => width() === 180);
  pointer('pointerup', -500);
});

test('a clickable card opens by Enter and space, but not from a field inside it', async () => {
  const open = vi.fn();
  const { box } = render(
    <ClickableCard onClick={open} data-card="">
      <input aria-label="备注" />
    </ClickableCard>,
  );
  // These keys bubble from the field to the card, whose handler ignores events that started
  // elsewhere.
  await userEvent.type(page.getByLabelText('备注'), ' {Enter}');
  expect(open).not.toHaveBeenCalled();
  box.querySelector<HTMLElement>('[data-card]')!.focus();
  // One call for each of the two keys.
  await userEvent.keyboard('{Enter} ');
  expect(open).toHaveBeenCalledTimes(2);
});
