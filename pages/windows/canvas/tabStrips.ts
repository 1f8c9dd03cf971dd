/*
 * Draws the two tab strips of the canvas window, the pages above and the terminals below, from the
 * current state. For both, a keyed list helper gets one function that builds a tab for an id and
 * one that fills it from its entry. Whatever can change therefore belongs in the second, while the
 * press and close handlers rely on the id alone. Choosing or closing a tab goes through the
 * caller's actions and changes nothing here; the strips show the result when they are next drawn.
 */
import type { CanvasPublicState } from '../../../common/canvas';
import { element } from '../elements';
import { drawKeyed, make, onPress } from './keyedList';

interface TabActions {
  activate(id: string): void;
  close(id: string): void;
}

function closeButton(label: string, close: () => void) {
  const button = make('button', 'close', '×');
  button.type = 'button';
  button.ariaLabel = button.title = label;
  button.onclick = event => {
    event.stopPropagation(); // don't also activate the tab
    close();
  };
  return button;
}

export function drawPageTabs({ tabs, activeTabId }: CanvasPublicState, { activate, close }: TabActions) {
  const create = (id: string) => {
    const icon = make('img');
    icon.alt = '';
    // A favicon that fails to load is hidden instead of showing a broken image.
    icon.onerror = () => {
      icon.hidden = true;
    };
    const tab = make(
      'div',
      'tab',
      make('span', 'marker', make('i'), icon),
      make('span', 'title'),
      closeButton('关闭页面标签', () => close(id)),
    );
    tab.role = 'tab';
    tab.tabIndex = 0;
    onPress(tab, () => activate(id));
    return tab;
  };
  drawKeyed(element('pageTabs'), tabs, create, (tab, { id, title, path, url, serviceLabel, loading, favicon }) => {
    // An empty title falls back to the path, and an empty path to a general word.
    const name = title || path || '页面';
    tab.ariaSelected = String(id === activeTabId);
    tab.ariaLabel = `${serviceLabel || '预览端'}：${name}`;
    tab.title = url || path;
    tab.classList.toggle('loading', loading);
    tab.querySelector('.marker i')!.textContent = loading ? '◌' : '◇';
    tab.querySelector('.title')!.textContent = name;
    const icon = tab.querySelector('img')!;
    // No favicon is shown during loading. The source is remembered on the element and compared, so
    // redrawing with the same one neither loads it again nor reveals an icon that `onerror` has
    // hidden.
    const source = loading ? '' : favicon;
    if (icon.dataset.source === source) return;
    icon.dataset.source = source;
    icon.hidden = !source;
    if (source) icon.src = source;
    else icon.removeAttribute('src');
  });
  // Scrolls no further than needed, and not at all if the active tab is already in view or there
  // is none.
  element('pageTabs').querySelector('[aria-selected=true]')?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
}

export function drawPanelTabs(
  { terminals, activeTerminalId, logs }: CanvasPublicState,
  showsLogs: boolean,
  { activate, close }: TabActions,
) {
  // Counts the errors in the whole log, whichever level its filter shows.
  const errors = logs.filter(({ level }) => level === 'error').length;
  const count = element('errorCount');
  count.hidden = errors === 0;
  count.textContent = String(errors);
  count.ariaLabel = `${errors} 条错误`;
  element('logTab').ariaSelected = String(showsLogs);

  const create = (id: string) => {
    const end = closeButton('关闭终端', () => close(id));
    // Adds the shortcut to the tooltip; the label for screen readers stays short.
    end.title = '关闭终端（⌘⇧W）';
    const tab = make('div', 'terminalTab', make('i', 'dot'), make('span', 'title'), end);
    tab.role = 'tab';
    tab.tabIndex = 0;
    onPress(tab, () => activate(id));
    return tab;
  };
  drawKeyed(element('terminalTabs'), terminals, create, (tab, { id, name, running }) => {
    const state = running ? '运行中' : '已结束';
    // While the log is shown its own tab is the selected one, so no terminal is marked.
    tab.ariaSelected = String(!showsLogs && id === activeTerminalId);
    tab.ariaLabel = `${name}，${state}`;
    tab.title = `${name} · ${state}`;
    tab.classList.toggle('running', running);
    tab.querySelector('.title')!.textContent = name;
  });
}
