// The words in which the window bridge's tables are written. From one table come the object that pages get, the
// types of the handlers in the main process and the fake bridge of tests.

type Values = readonly unknown[];

/** A question to the main process. `pack` turns the page's arguments into what goes over the channel. */
export interface InvokeMethod<Args extends Values, Sent extends Values, Answer> {
  readonly kind: 'invoke';
  readonly channel: string;
  pack(...args: Args): Sent;
  /** The windows that may ask; others are refused. Without it: every window that has the bridge. */
  readonly from?: readonly WindowKind[];
  /** Only a type: what the promise resolves to. */
  readonly answer?: Answer;
}

/** A message that nobody answers. */
export interface SendMethod<Args extends Values, Sent extends Values> {
  readonly kind: 'send';
  readonly channel: string;
  pack(...args: Args): Sent;
  readonly from?: readonly WindowKind[];
}

/** Messages that the main process pushes. */
export interface ListenMethod<Payload, Heard extends Values = [Payload], Remover = () => void> {
  readonly kind: 'listen';
  readonly channel: string;
  /** Turns the payload into the callback's arguments. */
  unpack(payload: Payload): Heard;
  /** The callback stays for the page's lifetime, and no remover is returned. */
  readonly forGood?: boolean;
  /** Only a type: what the page gets back. */
  readonly remover?: Remover;
}

/** The application's own windows that carry the bridge. */
export const bridgeWindows = ['main', 'tray', 'editor', 'canvas'] as const;
/**
 * `page` is any frame of a browsed page and `pageMainFrame` its main frame: they reach only methods that name them.
 * A small window with a table of its own adds its name.
 */
export type WindowKind = (typeof bridgeWindows)[number] | 'page' | 'pageMainFrame' | 'execution' | 'link' | 'picker';

// biome-ignore lint/suspicious/noExplicitAny: a method of any argument list
export type AnyMethod = InvokeMethod<any, any, any> | SendMethod<any, any> | ListenMethod<any, any, any>;
export interface BridgeTable {
  readonly [name: string]: AnyMethod | BridgeTable;
}

interface InvokeDraft<Args extends Values, Sent extends Values> {
  /** Names the type of the answer and ends the definition. */
  returns<Answer>(): InvokeMethod<Args, Sent, Answer>;
}

const nothing = (): [] => [];

/** The packing of methods that send their one argument as it is. */
export const pass =
  <Value>() =>
  (value: Value) =>
    value;

/** As `pass`, for an argument that a page may leave out. */
export const passOptional =
  <Value>() =>
  (value?: Value) =>
    value;

/** `invoke(channel)` sends nothing; `invoke(channel, pack)` sends the one value that `pack` makes of the page's arguments. */
export function invoke(channel: string, options?: { from: readonly WindowKind[] }): InvokeDraft<[], []>;
export function invoke<Args extends Values, Value>(
  channel: string,
  pack: (...args: Args) => Value,
  options?: { from: readonly WindowKind[] },
): InvokeDraft<Args, [Value]>;
export function invoke(channel: string, pack?: unknown, options?: { from: readonly WindowKind[] }): InvokeDraft<Values, Values> {
  const packs = typeof pack === 'function';
  const from = packs ? options?.from : (pack as typeof options)?.from;
  return { returns: () => ({ kind: 'invoke', channel, from, pack: packs ? (...args: Values) => [pack(...args)] : nothing }) };
}

/** As `invoke`, for the few methods that send several values side by side. */
export function invokeValues<Args extends Values, Sent extends Values>(
  channel: string,
  pack: (...args: Args) => Sent,
): InvokeDraft<Args, Sent> {
  return { returns: () => ({ kind: 'invoke', channel, pack }) };
}

export function send<Args extends Values, Sent extends Values>(
  channel: string,
  pack: (...args: Args) => Sent,
  from?: readonly WindowKind[],
): SendMethod<Args, Sent> {
  return { kind: 'send', channel, pack, from };
}

export function listen<Payload>(channel: string): ListenMethod<Payload> {
  return { kind: 'listen', channel, unpack: payload => [payload] };
}

/** A listener that stays for the page's lifetime. */
export function listenForGood<Payload>(channel: string): ListenMethod<Payload, [Payload], void> {
  return { kind: 'listen', channel, unpack: payload => [payload], forGood: true };
}

/** A listener whose callback hears something else than the payload. */
export function listenAs<Payload, Heard extends Values>(
  channel: string,
  unpack: (payload: Payload) => Heard,
): ListenMethod<Payload, Heard> {
  return { kind: 'listen', channel, unpack };
}

/** What a page can call, made from a table. */
export type BridgeApi<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends InvokeMethod<infer Args, infer _Sent, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Table[Name] extends SendMethod<infer Args, infer _Sent>
      ? (...args: Args) => void
      : Table[Name] extends ListenMethod<infer _Payload, infer Heard, infer Remover>
        ? (callback: (...heard: Heard) => void) => Remover
        : BridgeApi<Table[Name]>;
};

/** Functions that stand for the main process, named and called as the page calls the bridge. */
export type BridgeAnswers<Table> = {
  readonly [Name in keyof Table]?: Table[Name] extends InvokeMethod<infer Args, infer _Sent, infer Answer>
    ? (...args: Args) => Answer | Promise<Answer>
    : Table[Name] extends SendMethod<infer Args, infer _Sent>
      ? (...args: Args) => void
      : Table[Name] extends AnyMethod
        ? never
        : BridgeAnswers<Table[Name]>;
};

/** The page's end of the message channel: Electron's `ipcRenderer`, or a fake. */
export interface PageChannel {
  invoke(channel: string, ...values: unknown[]): Promise<unknown>;
  send(channel: string, ...values: unknown[]): void;
  /** Returns the remover of exactly this callback. */
  listen(channel: string, callback: (payload: unknown) => void): () => void;
}

export function isMethod(entry: AnyMethod | BridgeTable): entry is AnyMethod {
  return typeof entry.kind === 'string';
}

export function createBridgeApi<Table extends BridgeTable>(table: Table, channel: PageChannel): BridgeApi<Table> {
  const entries = Object.entries(table).map(([name, entry]) => {
    if (!isMethod(entry)) return [name, createBridgeApi(entry, channel)];
    if (entry.kind === 'invoke') return [name, (...args: unknown[]) => channel.invoke(entry.channel, ...entry.pack(...args))];
    if (entry.kind === 'send') return [name, (...args: unknown[]) => channel.send(entry.channel, ...entry.pack(...args))];
    return [
      name,
      (callback: (...heard: unknown[]) => void) => {
        const remove = channel.listen(entry.channel, payload => callback(...entry.unpack(payload)));
        return entry.forGood ? undefined : remove;
      },
    ];
  });
  return Object.fromEntries(entries);
}
