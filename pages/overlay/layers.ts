// The layers that the recorder and the element picker draw over a page. Each is one host element with a shadow tree, isolated from the
// page's styles. Pointer events in a layer never reach the page.

const movements = ['pointermove', 'pointerover', 'pointerout', 'pointerenter', 'pointerleave'].flatMap(name => [
  name,
  name.replace('pointer', 'mouse'),
]);
const presses = ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'dblclick', 'auxclick', 'contextmenu'];
const top = 2_147_483_647;

/** The user's click while it is being re-dispatched inside a layer. */
let deliveredClick: Event | undefined;

export interface Layer {
  host: HTMLElement;
  root: ShadowRoot;
  remove(): void;
}
interface LayerOptions {
  id: string;
  css: string;
  closed?: boolean;
  /** The host's position, as CSS properties. */
  place: Record<string, string>;
  /** Lets pointer events through, and is drawn under the other layers. */
  isPicture?: boolean;
}
export type Layers = ReturnType<typeof createLayers>;

/** One host element with a shadow tree. The page sees its pointer events, unless it was created through `createLayers`. */
export function createLayer({ id, css, closed = false, place, isPicture = false }: LayerOptions): Layer {
  const host = document.createElement('div');
  host.id = id;
  const style = { all: 'initial', position: 'fixed', 'z-index': String(isPicture ? top - 1 : top), ...place };
  for (const [name, value] of Object.entries(style)) host.style.setProperty(name, value, 'important');
  if (isPicture) host.style.setProperty('pointer-events', 'none', 'important');
  const root = host.attachShadow({ mode: closed ? 'closed' : 'open' });
  // Not a style element: a page's security policy could refuse it.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(`${common}${css}`);
  root.adoptedStyleSheets = [sheet];
  // Everything outside an open modal dialog is covered by it and gets no pointer events.
  const dialogs = document.querySelectorAll('dialog:modal');
  const dialog = dialogs[dialogs.length - 1];
  const parent = (!isPicture && dialog) || document.documentElement;
  parent.append(host);
  if (isPicture && dialog) {
    host.popover = 'manual';
    host.showPopover();
  }
  return { host, root, remove: () => host.remove() };
}

/** Create this before the page's own scripts run, so that its listeners are called first. */
export function createLayers() {
  const tools = new Map<EventTarget, ShadowRoot>();
  const layerOf = (event: Event) => event.composedPath().find(target => tools.has(target));

  function captureRecordingToolMovement(event: Event) {
    if (!tools.size) return;
    // Hide the pointer's move from the page into a layer, or the page would close its popup. The move back is not hidden.
    const { relatedTarget } = event as MouseEvent;
    const leavesForLayer = relatedTarget && tools.has(relatedTarget) && /out$|leave$/.test(event.type);
    if (layerOf(event) || leavesForLayer) event.stopImmediatePropagation();
  }
  function preserveRecordingPagePointerState(event: Event) {
    if (!tools.size || !layerOf(event)) return;
    event.preventDefault(); // keep the focus where it is
    event.stopImmediatePropagation();
  }
  /** The page's capturing listeners would see the click, so it is re-dispatched as one that stays inside the layer. */
  function deliverClick(event: MouseEvent) {
    const host = tools.size ? layerOf(event) : undefined;
    const root = host && tools.get(host);
    if (!root || !event.isTrusted) return;
    event.stopImmediatePropagation();
    const { clientX, clientY, detail } = event;
    const target = detail === 0 ? root.activeElement : root.elementFromPoint(clientX, clientY);
    // Cancelling the click on a check box would restore its old state.
    if (target?.closest('input, label')) return;
    event.preventDefault();
    deliveredClick = new MouseEvent('click', { bubbles: true, cancelable: true, clientX, clientY });
    target?.dispatchEvent(deliveredClick);
    deliveredClick = undefined;
  }

  for (const name of movements) window.addEventListener(name, captureRecordingToolMovement, { capture: true, passive: true });
  for (const name of presses) window.addEventListener(name, preserveRecordingPagePointerState, true);
  window.addEventListener('wheel', event => layerOf(event) && event.stopImmediatePropagation(), { capture: true, passive: true });
  window.addEventListener('click', deliverClick, true);

  return {
    add(options: LayerOptions): Layer {
      const layer = createLayer(options);
      if (!options.isPicture) tools.set(layer.host, layer.root);
      return {
        ...layer,
        remove() {
          tools.delete(layer.host);
          layer.remove();
        },
      };
    },
    /** Whether an event comes from one of the interactive layers. */
    recorderUiEvent: (event: Event) => tools.size > 0 && layerOf(event) !== undefined,
    contains: (node: Node | null) => Array.from(tools.keys()).some(host => node && (host as Node).contains(node)),
  };
}

const common = `
* { box-sizing: border-box; }
:host > * { font-family: "PingFang SC", "Microsoft YaHei", "Noto Sans CJK SC", system-ui, sans-serif; font-size: 13px; line-height: 1.5;
  color: #1d2129; -webkit-font-smoothing: antialiased; }
button { font: inherit; color: inherit; border: 0; background: none; padding: 0; margin: 0; cursor: pointer; }
button:disabled { cursor: default; }
`;

/** Listens for the user's clicks on an element of a layer, ignoring clicks made by the page's scripts. */
export function onPersonClick(element: HTMLElement, listener: (event: MouseEvent) => void) {
  element.addEventListener('click', event => {
    if (event.isTrusted || event === deliveredClick) listener(event);
  });
}

type Child = Node | string | false | undefined;

/** An element of a layer: `draw('button', { className: 'main', dataset: { action } }, '确定')`. */
export function draw<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  {
    dataset,
    attributes,
    onclick,
    ...properties
  }: Record<string, unknown> & { dataset?: Record<string, string>; attributes?: Record<string, string>; onclick?(): void } = {},
  ...children: Child[]
): HTMLElementTagNameMap[Tag] {
  const element = Object.assign(document.createElement(tag), properties);
  if (onclick) onPersonClick(element, onclick);
  Object.assign(element.dataset, dataset);
  for (const [name, value] of Object.entries(attributes ?? {})) element.setAttribute(name, value);
  element.append(...children.filter(child => child !== false && child !== undefined));
  return element;
}
