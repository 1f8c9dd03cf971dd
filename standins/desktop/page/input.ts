/*
 * Turns key names and Electron input events into the browser's DevTools input commands. Key
 * presses from `sendInputEvent` are completed by `namedKey` and then pass through `pressKey`,
 * where an application listener can still cancel them. Characters and mouse events take a shorter
 * way and are sent directly. Nothing is remembered between calls, so whoever presses a key must
 * also send its release, with the modifiers that are held at that moment.
 */
import type { InputEvent, KeyboardInputEvent, MouseInputEvent, MouseWheelInputEvent } from 'electron';
import { createEvent } from '../app/event';
import type { WebContents } from './webContents';

type Modifier = NonNullable<InputEvent['modifiers']>[number];

/** A key as a browser reports it. */
export interface Key {
  type: 'keyDown' | 'keyUp';
  key: string;
  code: string;
  keyCode: number;
  location?: number;
  repeat?: boolean;
  modifiers: Modifier[];
}

/**
 * The bit values are those of the DevTools protocol. Several spellings share one bit, which is why
 * `toBits` combines with OR: `control` and `ctrl` together give 2, not 4.
 */
const bits: Partial<Record<Modifier, number>> = { alt: 1, control: 2, ctrl: 2, meta: 4, command: 4, cmd: 4, shift: 8 };
/**
 * Names without a bit, such as `leftbuttondown`, count as 0. For example, `['Shift', 'alt']` gives
 * 8 | 1 = 9.
 */
const toBits = (modifiers: Modifier[] = []) => modifiers.reduce((sum, name) => sum | (bits[name.toLowerCase() as Modifier] ?? 0), 0);
/**
 * Buttons that are held during an event. Electron lists them among the modifiers, while the
 * protocol wants them in a separate `buttons` field.
 */
const buttonBits = { leftbuttondown: 1, rightbuttondown: 2, middlebuttondown: 4 } as Record<string, number>;

/** Presses or releases a key: the application's `before-input-event` listeners may keep it from the page. */
export function pressKey(page: WebContents, { type, key, code, keyCode, location = 0, repeat = false, modifiers }: Key) {
  const has = (name: Modifier) => modifiers.includes(name);
  const event = createEvent();
  page.emit('before-input-event', event, {
    type,
    key,
    code,
    location,
    isAutoRepeat: repeat,
    isComposing: false,
    shift: has('shift'),
    control: has('control'),
    alt: has('alt'),
    meta: has('meta'),
    modifiers,
  });
  // The listeners have run synchronously by now, so their decision is final. A cancelled key
  // produces neither `input-event` nor a command to the browser.
  if (event.defaultPrevented) return;
  page.emit('input-event', createEvent(), { type: type === 'keyDown' ? 'rawKeyDown' : type, modifiers });
  // With Control, Meta or Alt the key is a shortcut and must not write a character. Shift is left
  // out because a shifted key still writes.
  const writes = type === 'keyDown' && !has('control') && !has('meta') && !has('alt');
  // The spread counts code points, so a character made of two UTF-16 units still counts as one.
  // Longer names such as `ArrowUp` give no text; Enter is the exception and writes a carriage
  // return.
  const text = writes ? (key === 'Enter' ? '\r' : [...key].length === 1 ? key : undefined) : undefined;
  // The text decides the type. `a` goes out as `keyDown` with text, so the page gets the key and
  // the character; `ArrowLeft`, or `a` with Control, goes out as `rawKeyDown`, which inserts
  // nothing.
  page.trySend('Input.dispatchKeyEvent', {
    type: type === 'keyUp' ? 'keyUp' : text ? 'keyDown' : 'rawKeyDown',
    key,
    code,
    text,
    unmodifiedText: text,
    windowsVirtualKeyCode: keyCode,
    nativeVirtualKeyCode: keyCode,
    autoRepeat: repeat,
    location,
    isKeypad: location === 3,
    modifiers: toBits(modifiers),
  });
}

/**
 * Names must be in lower case here, because `namedKey` lowers its argument before the lookup. The
 * numbers are Windows virtual key codes, and modifier names stand for the left-hand key.
 */
const namedKeys: Record<string, [key: string, code: string, keyCode: number]> = {
  enter: ['Enter', 'Enter', 13],
  return: ['Enter', 'Enter', 13],
  tab: ['Tab', 'Tab', 9],
  escape: ['Escape', 'Escape', 27],
  esc: ['Escape', 'Escape', 27],
  backspace: ['Backspace', 'Backspace', 8],
  delete: ['Delete', 'Delete', 46],
  insert: ['Insert', 'Insert', 45],
  space: [' ', 'Space', 32],
  up: ['ArrowUp', 'ArrowUp', 38],
  down: ['ArrowDown', 'ArrowDown', 40],
  left: ['ArrowLeft', 'ArrowLeft', 37],
  right: ['ArrowRight', 'ArrowRight', 39],
  arrowup: ['ArrowUp', 'ArrowUp', 38],
  arrowdown: ['ArrowDown', 'ArrowDown', 40],
  arrowleft: ['ArrowLeft', 'ArrowLeft', 37],
  arrowright: ['ArrowRight', 'ArrowRight', 39],
  home: ['Home', 'Home', 36],
  end: ['End', 'End', 35],
  pageup: ['PageUp', 'PageUp', 33],
  pagedown: ['PageDown', 'PageDown', 34],
  control: ['Control', 'ControlLeft', 17],
  shift: ['Shift', 'ShiftLeft', 16],
  alt: ['Alt', 'AltLeft', 18],
  meta: ['Meta', 'MetaLeft', 91],
};

/** The browser's key fields for an accelerator key name: `Enter`, `F5`, `a`. */
export function namedKey(name: string): Pick<Key, 'key' | 'code' | 'keyCode'> {
  const named = namedKeys[name.toLowerCase()];
  if (named) return { key: named[0], code: named[1], keyCode: named[2] };
  const [, functionKey] = /^F(\d{1,2})$/i.exec(name) ?? [];
  // F1 has the virtual key code 112, so F5 becomes 111 + 5 = 116.
  if (functionKey) return { key: `F${functionKey}`, code: `F${functionKey}`, keyCode: 111 + Number(functionKey) };
  const upper = name.toUpperCase();
  // The key keeps the caller's case, while code and number ignore it: `a` and `A` both give `KeyA`
  // and 65, but write different characters.
  if (/^[A-Z]$/.test(upper)) return { key: name, code: `Key${upper}`, keyCode: upper.charCodeAt(0) };
  if (/^\d$/.test(name)) return { key: name, code: `Digit${name}`, keyCode: name.charCodeAt(0) };
  // Any other name is passed on as it is. A single character such as `+` is still written by
  // `pressKey`, even without a code.
  return { key: name, code: '', keyCode: 0 };
}

const mouseTypes: Record<string, 'mousePressed' | 'mouseReleased' | 'mouseWheel' | undefined> = {
  mouseDown: 'mousePressed',
  mouseUp: 'mouseReleased',
  mouseWheel: 'mouseWheel',
};

/** `webContents.sendInputEvent`. */
export function sendInputEvent(page: WebContents, event: MouseInputEvent | MouseWheelInputEvent | KeyboardInputEvent) {
  const modifiers = (event.modifiers ?? []) as Modifier[];
  if ('keyCode' in event && (event.type === 'keyDown' || event.type === 'keyUp' || event.type === 'rawKeyDown'))
    return pressKey(page, { ...namedKey(event.keyCode), type: event.type === 'keyUp' ? 'keyUp' : 'keyDown', modifiers });
  // What remains of the keyboard events is `char`: its text is inserted directly, without asking
  // the `before-input-event` listeners.
  if ('keyCode' in event)
    return page.trySend('Input.dispatchKeyEvent', { type: 'char', text: event.keyCode, modifiers: toBits(modifiers) });
  const mouse = event as MouseInputEvent & MouseWheelInputEvent;
  // Types that aren't in the table, such as `mouseMove`, are sent as a movement.
  const type = mouseTypes[mouse.type] ?? 'mouseMoved';
  page.emit('input-event', createEvent(), event);
  // Zoom is emulated by a smaller layout, so view coordinates must be scaled down to it: at zoom
  // 2, x = 300 in the view is 150 in the page.
  page.trySend('Input.dispatchMouseEvent', {
    type,
    x: mouse.x / page.getZoomFactor(),
    y: mouse.y / page.getZoomFactor(),
    modifiers: toBits(modifiers),
    buttons: modifiers.reduce((sum, name) => sum | (buttonBits[name.toLowerCase()] ?? 0), 0),
    ...(type === 'mousePressed' || type === 'mouseReleased' ? { button: mouse.button ?? 'left', clickCount: mouse.clickCount ?? 1 } : {}),
    // Electron counts wheel turns upwards, pages downwards
    ...(type === 'mouseWheel' ? { deltaX: -(mouse.deltaX ?? 0), deltaY: -(mouse.deltaY ?? 0) } : {}),
  });
}
