import { FitAddon } from '@xterm/addon-fit';
import { WebLinksAddon } from '@xterm/addon-web-links';
import { Terminal } from '@xterm/xterm';
import type { CanvasPublicState } from '../../../common/canvas';
import { element } from '../elements';

interface TerminalActions {
  write(id: string, data: string): void;
  resize(id: string, columns: number, rows: number): void;
  openLink(url: string): void;
  /** Whether the view is visible. */
  isInView(): boolean;
  /** Handles keys that are not for the shell; returns true if it handled the key. */
  takeKey(event: KeyboardEvent, view: Terminal): boolean;
}

/** The size limit of one write, so a long paste is sent in chunks of whole characters. */
const pieces = /.{1,32768}/gsu;

const theme = {
  background: '#1f2023',
  foreground: '#d9d7d2',
  cursor: '#8fc7b5',
  selectionBackground: '#4a5a6a88',
  black: '#2b2c30',
  red: '#e5786d',
  green: '#8bc48a',
  yellow: '#e0b970',
  blue: '#7fa9dc',
  magenta: '#c194cf',
  cyan: '#7cc4c4',
  white: '#d9d7d2',
  brightBlack: '#85868c',
};

/** The one terminal view, which shows the active shell. */
export function createTerminalView({ write, resize, openLink, isInView, takeKey }: TerminalActions) {
  const view = new Terminal({
    theme,
    cursorBlink: true,
    cursorStyle: 'bar',
    fontFamily: 'SFMono-Regular, Menlo, Consolas, "DejaVu Sans Mono", "Noto Sans Mono CJK SC", "PingFang SC", monospace',
    fontSize: 12,
    lineHeight: 1.25,
    scrollback: 5000,
    convertEol: false,
  });
  const fitting = new FitAddon();
  let active: CanvasPublicState['terminals'][number] | undefined;
  let rendered = { id: '', output: '' };
  let sentSize = '';
  let isPending = false;

  view.loadAddon(fitting);
  view.loadAddon(new WebLinksAddon((_event, url) => openLink(url)));
  view.open(element('terminal'));
  view.attachCustomKeyEventHandler(event => {
    if (event.type !== 'keydown' || !takeKey(event, view)) return true;
    event.preventDefault();
    return false;
  });
  view.onData(data => {
    if (active?.running) for (const piece of data.match(pieces) ?? []) write(active.id, piece);
  });

  /** Reports the view's size to the shell that it shows. */
  function reportSize() {
    const size = `${active?.id} ${view.cols} ${view.rows}`;
    if (!active || size === sentSize) return;
    sentSize = size;
    resize(active.id, view.cols, view.rows);
  }
  function fitToWindow() {
    if (isPending || !isInView()) return;
    isPending = true;
    requestAnimationFrame(() => {
      isPending = false;
      if (!isInView()) return;
      try {
        fitting.fit();
      } catch {
        return; // the view has no size yet
      }
      reportSize();
    });
  }

  return {
    fit: fitToWindow,
    focus: () => view.focus(),
    /** Writes the active shell's output to the view, or only the new part if the view has the rest. */
    synchronize(terminal: typeof active, mayFocus: boolean) {
      active = terminal;
      const { id, output } = terminal ?? { id: '', output: '' };
      if (id !== rendered.id || !output.startsWith(rendered.output)) {
        view.reset();
        view.write(output);
      } else if (output.length > rendered.output.length) view.write(output.slice(rendered.output.length));
      rendered = { id, output };
      view.options.disableStdin = !terminal?.running;
      fitToWindow();
      if (terminal && isInView() && mayFocus) view.focus();
    },
    /** Appends a chunk of the active shell's output; `output` is the whole output so far. */
    append(id: string, data: string, output: string) {
      if (id !== rendered.id) return;
      view.write(data);
      rendered = { id, output };
    },
  };
}
