// The building blocks for the window bridge's tables. One table yields the object that pages get, the types of the main process's handlers,
// and the fake bridge for tests.

type Values = readonly unknown[];

/** A request to the main process. `pack` converts the page's arguments to the values sent over the channel. */
export interface InvokeMethod<Args extends Values, Sent extends Values, Answer> {
  readonly kind: 'invoke';
  readonly channel: string;
  pack(...args: Args): Sent;
  /** The windows that may call it; by default, every window that has the bridge. */
  readonly from?: readonly WindowKind[];
  /** Only a type: what the promise resolves to. */
  readonly answer?: Answer;
}

/** A one-way message. */
export interface SendMethod<Args extends Values, Sent extends Values> {
  readonly kind: 'send';
  readonly channel: string;
  pack(...args: Args): Sent;
  readonly from?: readonly WindowKind[];
}

/** Messages that the main process pushes. */
export interface ListenMethod<Payload, Received extends Values = [Payload], Remover = () => void> {
  readonly kind: 'listen';
  readonly channel: string;
  /** Turns the payload into the callback's arguments. */
  unpack(payload: Payload): Received;
  /** The callback stays for the page's lifetime, and no remover is returned. */
  readonly forGood?: boolean;
  /** Only a type: what subscribing returns to the page. */
  readonly remover?: Remover;
}

/** The application's own windows that carry the bridge. */
export const bridgeWindows = ['main', 'tray', 'editor', 'canvas'] as const;
/**
 * `page` is any frame of a browsed page and `pageMainFrame` its main frame; they can only call methods that name them. A small window with
 * its own table adds its own kind.
 */
export type WindowKind = (typeof bridgeWindows)[number] | 'page' | 'pageMainFrame' | 'execution' | 'link' | 'picker';

/** For the methods that the windows of running tasks have too. */
export const withTaskWindows = { from: [...bridgeWindows, 'execution'] } as const;

// biome-ignore lint/suspicious/noExplicitAny: a method of any argument list
export type AnyMethod = InvokeMethod<any, any, any> | SendMethod<any, any> | ListenMethod<any, any, any>;
export interface BridgeTable {
  readonly [name: string]: AnyMethod | BridgeTable;
}

interface InvokeDraft<Args extends Values, Sent extends Values> {
  /** Declares the response type and ends the definition. */
  returns<Answer>(): InvokeMethod<Args, Sent, Answer>;
}

const nothing = (): [] => [];

/** The `pack` function for methods that send their single argument unchanged. */
export const pass =
  <Value>() =>
  (value: Value) =>
    value;

/** Like `pass`, for an optional argument. */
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

/** Like `invoke`, for the few methods that send several separate values. */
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

/** A listener whose callback receives values derived from the payload. */
export function listenAs<Payload, Received extends Values>(
  channel: string,
  unpack: (payload: Payload) => Received,
): ListenMethod<Payload, Received> {
  return { kind: 'listen', channel, unpack };
}

/** The API that a page can call, derived from a table. */
export type BridgeApi<Table> = {
  readonly [Name in keyof Table]: Table[Name] extends InvokeMethod<infer Args, infer _Sent, infer Answer>
    ? (...args: Args) => Promise<Answer>
    : Table[Name] extends SendMethod<infer Args, infer _Sent>
      ? (...args: Args) => void
      : Table[Name] extends ListenMethod<infer _Payload, infer Received, infer Remover>
        ? (callback: (...heard: Received) => void) => Remover
        : BridgeApi<Table[Name]>;
};

/** Fake main-process handlers, with the names and arguments that the page uses to call the bridge. */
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
  /** Returns a function that removes only this callback. */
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
