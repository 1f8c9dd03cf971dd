// Serializes values between the main process and a page as text, preserving what structured cloning preserves.

const bytesOf = (value: ArrayBuffer | ArrayBufferView) =>
  value instanceof ArrayBuffer ? new Uint8Array(value) : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);

function toBase64(bytes: Uint8Array): string {
  let text = '';
  // Spreading a large array into arguments can overflow the stack, so it goes in chunks of 32768:
  // 70000 bytes take three, the last of 4464.
  for (let at = 0; at < bytes.length; at += 0x8000) text += String.fromCharCode(...bytes.subarray(at, at + 0x8000));
  return btoa(text);
}

function fromBase64(text: string): Uint8Array<ArrayBuffer> {
  const binary = atob(text);
  const bytes = new Uint8Array(binary.length);
  for (let at = 0; at < binary.length; at++) bytes[at] = binary.charCodeAt(at);
  return bytes;
}

type Tagged = { $: string; v?: unknown };

/**
 * The second argument holds only the ancestors of the value, not everything visited. A cycle
 * therefore throws, while an object referenced twice side by side is packed twice and arrives as
 * two copies.
 */
function pack(value: unknown, seen: unknown[]): unknown {
  if (typeof value === 'string' || typeof value === 'boolean' || value === null) return value;
  if (value === undefined) return { $: 'undefined' };
  // JSON would turn NaN and the infinities into null.
  if (typeof value === 'number') return Number.isFinite(value) ? value : { $: 'number', v: String(value) };
  if (typeof value === 'bigint') return { $: 'bigint', v: String(value) };
  if (typeof value !== 'object') throw new Error('An object could not be cloned.');
  if (seen.includes(value)) throw new Error('An object could not be cloned: it contains itself.');
  if (value instanceof Date) return { $: 'date', v: value.getTime() };
  if (value instanceof ArrayBuffer || ArrayBuffer.isView(value)) {
    // A Buffer arrives as a plain Uint8Array. The typeof check lets this run where Buffer doesn't
    // exist.
    const kind = typeof Buffer !== 'undefined' && Buffer.isBuffer(value) ? 'Uint8Array' : value.constructor.name;
    return { $: 'bytes', v: [kind, toBase64(bytesOf(value))] };
  }
  if (value instanceof Error) return { $: 'error', v: [value.name, value.message, value.stack] };
  const inner = [...seen, value];
  // Array.from also visits holes, so they are packed as undefined; map would skip them and JSON
  // would write null.
  if (Array.isArray(value)) return Array.from(value, item => pack(item, inner));
  if (value instanceof Map) return { $: 'map', v: Array.from(value, ([key, item]) => [pack(key, inner), pack(item, inner)]) };
  if (value instanceof Set) return { $: 'set', v: Array.from(value, item => pack(item, inner)) };
  const entries = Object.entries(value).map(([key, item]) => [key, pack(item, inner)] as const);
  // An object with its own $ key would look like a tag to unpack, so it travels as a tagged list
  // of entries: { $: 1 } becomes { $: 'object', v: [['$', 1]] }.
  return '$' in value ? { $: 'object', v: entries } : Object.fromEntries(entries);
}

const kinds: Record<string, (bytes: Uint8Array<ArrayBuffer>) => unknown> = {
  ArrayBuffer: bytes => bytes.buffer,
  Uint8Array: bytes => bytes,
  DataView: bytes => new DataView(bytes.buffer),
};

function unpack(value: unknown): unknown {
  if (typeof value !== 'object' || value === null) return value;
  if (Array.isArray(value)) return value.map(unpack);
  if (!('$' in value)) return Object.fromEntries(Object.entries(value).map(([key, item]) => [key, unpack(item)]));
  const { $: kind, v } = value as Tagged;
  if (kind === 'number') return Number(v);
  if (kind === 'bigint') return BigInt(v as string);
  if (kind === 'date') return new Date(v as number);
  if (kind === 'error') {
    const [name, message, stack] = v as [string, string, string];
    // The result is a plain Error with the original name, so a TypeError no longer passes
    // instanceof TypeError.
    return Object.assign(new Error(message), { name, stack });
  }
  if (kind === 'map') return new Map((v as [unknown, unknown][]).map(([key, item]) => [unpack(key), unpack(item)]));
  if (kind === 'set') return new Set((v as unknown[]).map(unpack));
  if (kind === 'object') return Object.fromEntries((v as [string, unknown][]).map(([key, item]) => [key, unpack(item)]));
  // This is also how the undefined tag is decoded.
  if (kind !== 'bytes') return undefined;
  const [name, text] = v as [string, string];
  const bytes = fromBase64(text);
  if (kinds[name]) return kinds[name](bytes);
  // Other typed arrays are found by their global name: 8 bytes tagged Float32Array become two
  // elements. If this side lacks the type, the raw bytes are returned.
  const View = (globalThis as unknown as Record<string, new (buffer: ArrayBuffer) => unknown>)[name];
  return View ? new View(bytes.buffer) : bytes;
}

/**
 * Throws for functions, symbols and cycles, so nothing is encoded partially.
 */
export const encode = (value: unknown): string => JSON.stringify(pack(value, []));
export const decode = (text: string): unknown => unpack(JSON.parse(text));
