/*
 * Keeps one canvas per page number, made when first asked for. Mouse events on a canvas are
 * converted to page coordinates and sent with the page's number, moves at most once per frame. In
 * the other direction, draw paints a received picture and reports it as drawn. Dropped files are
 * uploaded first, and the drop is then sent with the server's answers.
 */
import type { MouseMessage } from '../../desk/deskMessages';
import { make } from './dom';
import type { Link } from './link';

/**
 * Indexed by the event's button number, so 2 is the right button.
 */
const buttonNames = ['left', 'middle', 'right'] as const;
/**
 * Each key has its own bit: Control with Shift gives 2 + 8 = 10.
 */
const modifierBits = ({ altKey, ctrlKey, metaKey, shiftKey }: MouseEvent) =>
  Number(altKey) + 2 * Number(ctrlKey) + 4 * Number(metaKey) + 8 * Number(shiftKey);

/** The canvases on which pages are drawn; a mouse over one is passed to its page. */
export function createScreens(link: Link, onPress: (x: number, y: number) => void) {
  const canvases = new Map<number, HTMLCanvasElement>();

  function create(page: number): HTMLCanvasElement {
    const canvas = make('canvas', { className: 'page' });
    const sendMouse = (event: MouseEvent, rest: Pick<MouseMessage, 'kind'> & Partial<MouseMessage>) => {
      const { left, top, width } = canvas.getBoundingClientRect();
      // Undoes the desktop's scaling: a canvas 800 wide drawn at 400 gives 2, so a pointer 50 from
      // its left edge is at x 100 in the page.
      const scale = canvas.offsetWidth / (width || 1);
      link.send({
        do: 'mouse',
        window: Number(canvas.closest<HTMLElement>('.window')?.dataset.id),
        page,
        x: Math.round((event.clientX - left) * scale),
        y: Math.round((event.clientY - top) * scale),
        button: 'none',
        buttons: event.buttons,
        clicks: 0,
        deltaX: 0,
        deltaY: 0,
        modifiers: modifierBits(event),
        ...rest,
      });
    };
    // The newest move not yet sent; while it is set, a frame is already scheduled.
    let moved: PointerEvent | undefined;
    canvas.onpointermove = event => {
      if (!moved)
        requestAnimationFrame(() => {
          // Read when the frame runs, so later moves replace earlier ones. Clearing it lets the
          // next move schedule a new frame.
          const newest = moved!;
          moved = undefined;
          sendMouse(newest, { kind: 'move', button: newest.buttons & 1 ? 'left' : 'none' });
        });
      moved = event;
    };
    canvas.onpointerdown = event => {
      // Keeps moves and the release coming to this canvas when a drag leaves it.
      canvas.setPointerCapture(event.pointerId);
      onPress(event.clientX, event.clientY);
    };
    // only mouse events carry the click count
    canvas.onmousedown = event => {
      // The pointerdown before this event has just focused the typing field through onPress; the
      // browser's default would take that focus away.
      event.preventDefault();
      sendMouse(event, { kind: 'press', button: buttonNames[event.button], clicks: Math.max(1, event.detail) });
    };
    canvas.onmouseup = event => sendMouse(event, { kind: 'release', button: buttonNames[event.button], clicks: Math.max(1, event.detail) });
    canvas.oncontextmenu = event => event.preventDefault();
    canvas.addEventListener(
      'wheel',
      event => {
        // Works only because the listener is registered as not passive.
        event.preventDefault();
        // Distances given in lines count 40 each, so three lines become 120.
        const unit = event.deltaMode === WheelEvent.DOM_DELTA_LINE ? 40 : 1;
        sendMouse(event, { kind: 'wheel', deltaX: event.deltaX * unit, deltaY: event.deltaY * unit });
      },
      { passive: false },
    );
    // Without this the browser wouldn't fire a drop event on the canvas.
    canvas.ondragover = event => event.preventDefault();
    canvas.ondrop = async event => {
      event.preventDefault();
      const { left, top, width } = canvas.getBoundingClientRect();
      const scale = canvas.offsetWidth / (width || 1);
      const at = { x: Math.round((event.clientX - left) * scale), y: Math.round((event.clientY - top) * scale) };
      const hand = (file: File) =>
        fetch(`files/${encodeURIComponent(file.name)}`, { method: 'POST', body: file }).then(answer => answer.text());
      // The dropped files are read before the first await, as the event's data is gone afterwards.
      // The answers keep the files' order.
      const files = await Promise.all(Array.from(event.dataTransfer?.files ?? [], hand));
      if (files.length) link.send({ do: 'drop', page, ...at, files });
    };
    return canvas;
  }

  return {
    of(page: number): HTMLCanvasElement {
      let canvas = canvases.get(page);
      if (!canvas) canvases.set(page, (canvas = create(page)));
      return canvas;
    },
    async draw(page: number, jpeg: Blob) {
      try {
        const picture = await createImageBitmap(jpeg);
        // Relies on this, so draw must be called as a method of the returned object.
        const canvas = this.of(page);
        // Setting either size clears the canvas, even to the same value, so it is done only on a
        // change.
        if (canvas.width !== picture.width || canvas.height !== picture.height)
          Object.assign(canvas, { width: picture.width, height: picture.height });
        canvas.getContext('2d', { alpha: false })!.drawImage(picture, 0, 0);
        picture.close();
      } finally {
        // Sent even if the picture couldn't be decoded, so the sender gets a reply for each
        // picture.
        link.send({ do: 'drawn', page });
      }
    },
    keep(pages: Set<number>) {
      // A Map allows deletion while its keys are iterated. A page that is asked for again later
      // gets a new canvas.
      for (const page of canvases.keys()) if (!pages.has(page)) canvases.delete(page);
    },
  };
}
export type Screens = ReturnType<typeof createScreens>;
