// The page around an application's preview: tabs and address above, terminals and log below. The main process places the application's own
// pages between them.
import '@xterm/xterm/css/xterm.css';
import './styles.css';
import type { Qiwu } from '../../../common/bridge/index';
import {
  type CanvasPublicState,
  emptyCanvas,
  maxLogEntries,
  maxTerminalOutput,
  pageArea,
  phoneOutline,
  terminalHeights,
  type Viewport,
} from '../../../common/canvas';
import { element, reasonOf } from '../elements';
import { onPress } from './keyedList';
import { createLogPanel } from './logPanel';
import { drawPageTabs, drawPanelTabs } from './tabStrips';
import { createTerminalView } from './terminalView';

const { qiwu } = window as unknown as { qiwu: Qiwu };
const { code } = qiwu;
const address = element<HTMLInputElement>('address');
const panel = element('panel');
const toastMs = 2400;

/**
 * Stands in until the main process sends a state, so the functions below never have to deal with a
 * missing one.
 */
let state: CanvasPublicState = { ...emptyCanvas(), services: [], previewRunning: false };
let showsLogs = false;
let isRefreshing = false;
/**
 * Set while the resizer is dragged. It then takes precedence over the height in the state, both
 * for the panel in `render` and for the phone outline.
 */
let draggedHeight: number | undefined;

const activeTab = () => state.tabs.find(({ id }) => id === state.activeTabId);
const activeTerminal = () => state.terminals.find(({ id }) => id === state.activeTerminalId);

let toastTimer: number | undefined;
function toast(message: string) {
  const shown = element('toast');
  shown.textContent = message;
  shown.hidden = false;
  // Otherwise the timer of an earlier message would hide this one too soon.
  clearTimeout(toastTimer);
  toastTimer = window.setTimeout(() => {
    shown.hidden = true;
  }, toastMs);
}

/** Awaits a request to the main process. A failure is shown to the user and resolves to undefined. */
async function ask<Answer>(request: Promise<Answer>): Promise<Answer | undefined> {
  try {
    return await request;
  } catch (error) {
    // An error with an empty message gives an empty reason, so a general text takes its place.
    toast(reasonOf(error) || '操作失败');
  }
}

/**
 * The log is read through a function because `render` replaces the whole state object; a reference
 * to the first array would go stale.
 */
const logPanel = createLogPanel(() => state.logs);
const terminal = createTerminalView({
  write: (id, data) => void ask(code.writeCanvasTerminal(id, data)),
  resize: (id, columns, rows) => void ask(code.resizeCanvasTerminal(id, columns, rows)),
  openLink: url => void ask(qiwu.openExternal(url)),
  isInView: () => !state.terminalCollapsed && !showsLogs && !state.focusMode,
  // Returning true keeps the key from the shell. Ctrl counts as an edit key only together with
  // Shift, so plain Ctrl+C falls through to false and still interrupts a program. Copying without
  // a selection does nothing, but the key is taken all the same.
  takeKey({ key, metaKey, ctrlKey, shiftKey }, view) {
    const pressed = key.toLowerCase();
    const isEdit = (metaKey && !ctrlKey) || (ctrlKey && shiftKey);
    if (pressed === 'c' && isEdit) {
      if (view.hasSelection()) void ask(code.writeClipboardText(view.getSelection()));
    } else if (pressed === 'v' && isEdit) void ask(code.readClipboardText()).then(text => text && view.paste(text));
    else if (pressed === 'k' && metaKey) void clearTerminal();
    else if (pressed === 't' && (metaKey || ctrlKey) && shiftKey) void ask(code.newCanvasTerminal());
    else if (pressed === 'w' && (metaKey || ctrlKey) && shiftKey) void ask(code.closeCanvasTerminal(state.activeTerminalId));
    // The shell doesn't get ⌘W, and the menu would close the window with all terminals.
    else if (pressed !== 'w' || !metaKey) return false;
    return true;
  },
});

/**
 * Runs for each pushed state and for the answer to the first request. That answer is undefined if
 * the request failed, and the current state is then drawn again.
 */
function render(next: CanvasPublicState | undefined) {
  state = next ?? state;
  const tab = activeTab();
  document.body.classList.toggle('focusMode', state.focusMode);
  drawPageTabs(state, {
    activate: id => void ask(code.activateCanvasTab(id)),
    close: id => void ask(code.closeCanvasTab(id)),
  });
  // Don't overwrite an address that the user is typing.
  if (document.activeElement !== address) address.value = tab?.url || tab?.path || '';
  element<HTMLButtonElement>('back').disabled = !tab?.canGoBack;
  element<HTMLButtonElement>('forward').disabled = !tab?.canGoForward;
  // `isRefreshing` is part of the condition because a state may arrive during a refresh and would
  // otherwise enable the button early.
  element<HTMLButtonElement>('refresh').disabled = !tab || isRefreshing;
  element('pc').ariaPressed = String(tab?.viewport === 'pc');
  element('mobile').ariaPressed = String(tab?.viewport === 'mobile');

  const { terminalCollapsed } = state;
  panel.classList.toggle('collapsed', terminalCollapsed);
  // During a drag the pointer sets the height, and a state with an older height must not pull the
  // panel back. A collapsed panel gets no inline height, which leaves its size to the style sheet.
  if (draggedHeight === undefined) panel.style.height = terminalCollapsed ? '' : `${state.terminalHeight || terminalHeights.usual}px`;
  const toggle = element('toggle');
  toggle.textContent = terminalCollapsed ? '⌃' : '⌄';
  toggle.title = toggle.ariaLabel = terminalCollapsed ? '展开终端' : '收起终端';
  placePhone();
  showPanel();
}

const terminalTabs = {
  activate(id: string) {
    // Leave the log before opening the panel: `togglePanel` focuses the terminal only if the log
    // isn't shown, and the terminal view refuses to fit while it is.
    showsLogs = false;
    openPanel();
    void ask(code.activateCanvasTerminal(id));
  },
  close: (id: string) => void ask(code.closeCanvasTerminal(id)),
};
/**
 * Draws the lower panel from `state` and `showsLogs`. It is separate from `render` because
 * switching to the log changes nothing in the main process and so brings no new state.
 */
function showPanel() {
  drawPanelTabs(state, showsLogs, terminalTabs);
  element('logs').hidden = !showsLogs;
  element('terminal').hidden = element('hint').hidden = showsLogs;
  element<HTMLButtonElement>('clearTerminal').disabled = showsLogs || !activeTerminal();
  // The log opens at its newest entry. The terminal may take the focus unless the user is in the
  // address field.
  if (showsLogs) logPanel.draw(true);
  else terminal.synchronize(activeTerminal(), document.activeElement !== address);
}

function placePhone() {
  const phone = element('phone');
  phone.hidden = activeTab()?.viewport !== 'mobile';
  // A dragged height wins; a stored height of 0 counts as not set and gives the usual one. The
  // outline is computed from the same height as the panel, so the two move together during a drag.
  const terminalHeight = draggedHeight ?? (state.terminalHeight || terminalHeights.usual);
  const { bounds, radius } = phoneOutline(pageArea({ width: innerWidth, height: innerHeight }, { ...state, terminalHeight }));
  const { x, y, width, height } = bounds;
  Object.assign(phone.style, { left: `${x}px`, top: `${y}px`, width: `${width}px`, height: `${height}px`, borderRadius: `${radius}px` });
}

const newTab = () => {
  const tab = activeTab();
  // The new tab opens the root path of the active tab's service in the same viewport. Without an
  // active tab both are undefined and the choice is left to the main process.
  return ask(code.newCanvasTab({ serviceId: tab?.serviceId, viewport: tab?.viewport, path: '/' }));
};
async function clearTerminal() {
  const answer = await ask(code.clearCanvasTerminal(state.activeTerminalId));
  if (answer?.cleared) toast('已清空当前终端');
}
async function togglePanel() {
  const answer = await ask(code.setCanvasTerminalLayout({ collapsed: !state.terminalCollapsed }));
  // Stop after a failure, which `ask` has already shown, and after collapsing, when there is
  // nothing to fit or focus.
  if (!answer || answer.terminalCollapsed) return;
  requestAnimationFrame(() => {
    terminal.fit();
    if (!showsLogs) terminal.focus();
  });
}
/** Call when the user chooses what the panel shows. */
function openPanel() {
  if (state.terminalCollapsed) void togglePanel();
}
async function refresh() {
  // The R shortcut gets here even while the button is disabled, so the flag has to be checked too.
  if (isRefreshing) return;
  isRefreshing = true;
  const button = element<HTMLButtonElement>('refresh');
  button.disabled = true;
  button.classList.add('spinning');
  const answer = await ask(code.refreshCanvas(state.activeTabId));
  isRefreshing = false;
  // The last tab may have been closed while the request ran, so the button isn't simply enabled.
  button.disabled = !activeTab();
  button.classList.remove('spinning');
  if (answer?.restarted) toast('预览服务异常，已自动重新启动');
}
const setViewport = (viewport: Viewport) => void ask(code.setCanvasViewport(state.activeTabId, viewport));

element('newTab').onclick = () => void newTab();
element('back').onclick = () => void ask(code.goBackCanvas(state.activeTabId));
element('forward').onclick = () => void ask(code.goForwardCanvas(state.activeTabId));
element('refresh').onclick = () => void refresh();
element('pc').onclick = () => setViewport('pc');
element('mobile').onclick = () => setViewport('mobile');
element('focusMode').onclick = () => void ask(code.setCanvasFocusMode(true));
element('navigation').onsubmit = async event => {
  // Submitting the form would load this page anew.
  event.preventDefault();
  // After a failed or refused navigation the typed address stays in the field, still focused, so
  // the user can correct it.
  if (!(await ask(code.navigateCanvas(state.activeTabId, address.value)))) return;
  // `render` skips the address while it has the focus; without the blur, later page changes would
  // not appear in it.
  address.blur();
  address.value = activeTab()?.url ?? address.value;
};
onPress(element('logTab'), () => {
  // Set this first, since `showPanel` reads it. Opening the panel comes last and sends a request
  // only if the panel is collapsed.
  showsLogs = true;
  showPanel();
  openPanel();
});
element('newTerminal').onclick = () => {
  showsLogs = false;
  openPanel();
  void ask(code.newCanvasTerminal());
};
element('clearTerminal').onclick = () => void clearTerminal();
element('toggle').onclick = () => void togglePanel();
element('clearLogs').onclick = () => void ask(code.clearCanvasLogs());
element('copyLogs').onclick = async () => {
  // Entries and count come from the same filtered selection, so the number in the message matches
  // the text that was copied.
  const { count, text } = logPanel.asText();
  if (count === 0) toast('暂无可复制的日志');
  else if (await ask(code.writeClipboardText(text))) toast(`已复制 ${count} 条日志`);
};

document.addEventListener('keydown', event => {
  const { key, metaKey, ctrlKey, shiftKey } = event;
  // Inside the terminal, keys belong to the shell or to `takeKey` above. Handling them here as
  // well would, for example, close a page tab while the user works in a shell.
  if (!(metaKey || ctrlKey) || element('terminal').contains(document.activeElement)) return;
  const actions: Record<string, () => unknown> = {
    l() {
      address.focus();
      address.select();
    },
    // With Shift these two do nothing, though the key's default action is still prevented below.
    t: () => !shiftKey && newTab(),
    w: () => !shiftKey && ask(code.closeCanvasTab(state.activeTabId)),
    j: togglePanel,
    r: refresh, // the menu would reload this page instead of the preview
  };
  // Shift or Caps Lock makes the key an upper-case letter, so it is lowered before the lookup.
  const action = actions[key.toLowerCase()];
  if (!action) return;
  event.preventDefault();
  void action();
});

const resizer = element('resizer');
let grip = { y: 0, height: 0 };
let isHeightPending = false;
/** Dragging a collapsed panel opens it. */
const draggedLayout = (height: number) => ({ height, ...(state.terminalCollapsed && { collapsed: false }) });
resizer.onpointerdown = event => {
  // Remember where the drag began. Each move is computed from this start, so clamping or rounding
  // in one move doesn't add up over the next ones.
  grip = { y: event.screenY, height: state.terminalHeight || terminalHeights.usual };
  resizer.setPointerCapture(event.pointerId);
};
resizer.onpointermove = event => {
  if (!resizer.hasPointerCapture(event.pointerId)) return;
  const { min, max } = terminalHeights;
  // Moving up makes the panel taller. Gripped at 500 with a height of 240, a pointer at 460 gives
  // 240 + 500 - 460 = 280, which is then kept between min and max.
  draggedHeight = Math.min(max, Math.max(min, grip.height + grip.y - event.screenY));
  panel.style.height = `${draggedHeight}px`;
  placePhone();
  // The panel follows every move, but the main process gets at most one request per frame. The
  // callback reads `draggedHeight` when it runs and so sends the latest value.
  if (isHeightPending) return;
  isHeightPending = true;
  requestAnimationFrame(() => {
    isHeightPending = false;
    if (draggedHeight !== undefined) void ask(code.setCanvasTerminalLayout(draggedLayout(draggedHeight)));
    terminal.fit();
  });
};
resizer.onlostpointercapture = async () => {
  // This event ends the drag on release as well as on cancellation. The height stays set until the
  // request is answered, so a state arriving meanwhile can't make the panel jump back. A press
  // without a move leaves it undefined and sends nothing.
  const height = draggedHeight;
  if (height !== undefined) await ask(code.setCanvasTerminalLayout(draggedLayout(height)));
  draggedHeight = undefined;
};

window.addEventListener('resize', () => {
  terminal.fit();
  placePhone();
});

let isLogPending = false;
/** A server may write very fast, so the log is drawn at most once per frame. */
function drawLogsSoon() {
  if (isLogPending) return;
  isLogPending = true;
  requestAnimationFrame(() => {
    isLogPending = false;
    // The tabs are redrawn even if the log is hidden, because the error count sits beside them.
    drawPanelTabs(state, showsLogs, terminalTabs);
    if (showsLogs) logPanel.draw();
  });
}

code.onCanvasState(render);
code.onCanvasTerminalData(({ id, data }) => {
  const target = state.terminals.find(entry => entry.id === id);
  if (!target) return;
  // The chunk is added to the local state without a full render, and only the end of the output is
  // kept. The terminal view gets the chunk to write and the whole output to remember, so the next
  // `synchronize` finds nothing missing and needn't reset the view.
  target.output = (target.output + data).slice(-maxTerminalOutput);
  if (id === state.activeTerminalId) terminal.append(id, data, target.output);
});
code.onCanvasLog(entry => {
  // Keeps the newest entries and drops the oldest once the limit is passed.
  state.logs = [...state.logs, entry].slice(-maxLogEntries);
  drawLogsSoon();
});
code.onCanvasLogsCleared(() => {
  state.logs = [];
  drawLogsSoon();
});
// Ask after the listeners are in place, so that a change during the request isn't missed.
void ask(code.getCanvasState()).then(render);
