/*
 * Tests the tray's behaviour without a real tray or window: telling clicks apart, placing the
 * popover, sizing it, and the handshake that shows it. Emitters and plain objects replace
 * Electron's icon, window and page, and a fake clock drives the delays. The placing tests call
 * pure functions, while the sizing and showing tests record what reaches the fake window and
 * compare that record at the end.
 */
import { EventEmitter } from 'node:events';
import type { BrowserWindow } from 'electron';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { followTrayClicks } from './trayClicks';
import { createTrayPopover } from './trayPopover';
import { trayPopoverPlace, usualTrayPlace } from './trayPopoverPlace';
import { resizeTrayPopoverWindow, type SizedWindow } from './trayPopoverSizing';

// The clock must start far from zero: `followTrayClicks` begins with a last right click at 0, so
// at time 100 a first left click would fall within its 300 ms and be ignored.
beforeEach(() => void vi.useFakeTimers({ now: 1_000_000 }));
afterEach(() => void vi.useRealTimers());

// Numbers between the events are milliseconds. A left click waits 80 ms, so a right click after 50
// cancels it; a left click 400 ms after a right click is past the 300 ms limit and counts by
// itself.
test.each([
  ['click', ['desktop']],
  ['right-click, click', ['popover']],
  ['click, 50, right-click', ['popover']],
  ['click, double-click', ['desktop']],
  ['right-click, 400, click', ['popover', 'desktop']],
])('%s opens %s', (events, expected) => {
  const opened: string[] = [];
  const icon = new EventEmitter();
  followTrayClicks(icon, { openDesktop: () => opened.push('desktop'), openPopover: () => opened.push('popover') });
  for (const event of events.split(', ')) {
    // An event name converts to NaN, which is falsy, and is therefore emitted.
    if (Number(event)) vi.advanceTimersByTime(Number(event));
    else icon.emit(event);
  }
  // Lets a left click that is still waiting open the desktop before the comparison.
  vi.advanceTimersByTime(1_000);
  expect(opened).toEqual(expected);
});

const screen = { x: 0, y: 0, width: 1920, height: 1040 };
// In the first case the centred x is 1840 + 12 - 164 = 1688, limited to 1920 - 328 - 4 = 1588.
// Below the icon, 1068 + 330 exceeds 1040, so y becomes 1040 - 330 - 4 = 706. An all-zero icon is
// pushed to the 4 pixel margin.
test.each([
  ['above a taskbar at the bottom', { x: 1840, y: 1040, width: 24, height: 24 }, 330, screen, { x: 1588, y: 706 }],
  ['below a menu bar', { x: 900, y: 0, width: 24, height: 24 }, 330, { ...screen, y: 24, height: 1056 }, { x: 748, y: 28 }],
  ['in the corner when the tray position is unknown', { x: 0, y: 0, width: 0, height: 0 }, 330, screen, { x: 4, y: 4 }],
])('the popover is placed %s', (_where, icon, height, area, expected) => {
  expect(trayPopoverPlace(icon, { width: 328, height }, area)).toEqual(expected);
});

// The assumed icon is a point at x 1919. With the panel at the bottom its y is 1039, giving 1039 -
// 330 - 4 = 705; at the top it is 32, giving 32 + 4 = 36.
test.each([
  ['at the bottom', { x: 0, y: 0, width: 1920, height: 1040 }, { x: 1588, y: 705 }],
  ['at the top', { x: 0, y: 32, width: 1920, height: 1048 }, { x: 1588, y: 36 }],
])('on Linux with a panel %s the popover opens at its right end', (_where, workArea, expected) => {
  const icon = usualTrayPlace({ bounds: { x: 0, y: 0, width: 1920, height: 1080 }, workArea });
  expect(trayPopoverPlace(icon, { width: 328, height: 330 }, workArea)).toEqual(expected);
});

describe('sizing', () => {
  /** A window that keeps its size while it is not resizable, as on Windows and Linux. */
  function fixedWindow({ failing = false, platform = 'win32' } = {}) {
    const state = { size: [328, 480], resizable: false, calls: 0, failing };
    const setSize = (width: number, height: number) => {
      // Counts the calls that get past the resizable check, including those that then throw.
      state.calls += 1;
      if (state.failing) throw new Error('native failure');
      state.size = [width, height];
    };
    const window: SizedWindow = {
      getSize: () => state.size,
      setSize: (width, height) => {
        if (state.resizable || platform === 'darwin') setSize(width, height);
      },
      getContentSize: () => state.size,
      setContentSize: (width, height) => {
        if (state.resizable) setSize(width, height);
      },
      isResizable: () => state.resizable,
      setResizable: resizable => {
        state.resizable = resizable;
      },
      isDestroyed: () => false,
    };
    return { window, state };
  }

  test.each(['win32', 'darwin', 'linux'])('on %s the window follows the content and stays fixed', platform => {
    const { window, state } = fixedWindow({ platform });
    // 330.25 is rounded up to 331, while 20 and 2000 are limited to 120 and 720. The repeated 2000
    // finds the height already at 720 and returns false without a native call, hence three calls
    // in total.
    const heights = [330.25, 20, 2000, 2000].map(height => [resizeTrayPopoverWindow(window, height, platform), state.size[1]]);
    expect(heights).toEqual([
      [true, 331],
      [true, 120],
      [true, 720],
      [false, 720],
    ]);
    for (const nothing of [0, -1, Number.NaN, Number.POSITIVE_INFINITY, 'high', undefined])
      expect(resizeTrayPopoverWindow(window, nothing, platform)).toBe(false);
    expect(state).toMatchObject({ resizable: false, calls: 3 });
  });

  test('a native failure leaves the window fixed, and the next report works', () => {
    const { window, state } = fixedWindow({ failing: true });
    // The error must still reach the caller, but only after the `finally` block has made the
    // window fixed again.
    expect(() => resizeTrayPopoverWindow(window, 300, 'win32')).toThrow('native failure');
    expect(state.resizable).toBe(false);
    state.failing = false;
    expect(resizeTrayPopoverWindow(window, 300, 'win32')).toBe(true);
  });
});

describe('showing', () => {
  function setUp({ loading = false } = {}) {
    const events: string[] = [];
    const page = Object.assign(new EventEmitter(), { isLoading: () => loading });
    let [visible, destroyed] = [false, false];
    const createWindow = vi.fn(() => {
      // The same object serves as the replacement window, so creating it has to undo an earlier
      // `destroy`.
      destroyed = false;
      return window as unknown as BrowserWindow;
    });
    const window = Object.assign(new EventEmitter(), {
      webContents: page,
      isDestroyed: () => destroyed,
      destroy: () => {
        destroyed = true;
      },
      isVisible: () => visible,
      show: () => {
        visible = true;
        events.push('show');
      },
      focus: () => {},
      hide: () => {
        visible = false;
        events.push('hide');
      },
    });
    const popover = createTrayPopover({
      ipc: { push: (_to, _method, id) => void events.push(`prepare ${id}`) },
      isQuitting: () => false,
      createWindow,
      place: () => {},
      reportFailure: () => {},
    });
    return { popover, window, page, events, createWindow };
  }

  // Hiding uses up an id too: the first request is 1, the blur makes it 2 and the second request
  // is 3. The late `ready(1)` is therefore ignored, the timer shows the window after 1,500 ms, and
  // `ready(3)` comes too late to show it twice.
  test('the window is shown when the page responds, or else by the timer', () => {
    const { popover, window, events } = setUp();
    popover.show();
    popover.ready(1);
    window.emit('blur');
    popover.show();
    popover.ready(1);
    vi.advanceTimersByTime(1_500);
    popover.ready(3);
    expect(events).toEqual(['prepare 1', 'show', 'hide', 'prepare 3', 'show']);
  });

  // The crash handler destroys the window, and the next `show` notices that in `get`.
  test('a popover whose page has crashed is created anew', () => {
    const { popover, page, createWindow } = setUp();
    popover.get();
    page.emit('render-process-gone');
    popover.show();
    expect(createWindow).toHaveBeenCalledTimes(2);
  });

  // Both requests wait for the page to load and are then sent, but 1 is outdated by the time it is
  // answered. Hiding advances the id to 3 and clears the timer, so neither the answer to 2 nor the
  // elapsed time shows anything. The hide isn't recorded because the window wasn't visible.
  test('only the newest request shows the window, and none after a hide', () => {
    const { popover, page, events } = setUp({ loading: true });
    popover.show();
    popover.show();
    page.emit('did-stop-loading');
    popover.ready(1);
    expect(events).toEqual(['prepare 1', 'prepare 2']);
    popover.hide();
    popover.ready(2);
    vi.advanceTimersByTime(5_000);
    expect(events).toHaveLength(2);
  });
});
