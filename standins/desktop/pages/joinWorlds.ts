// A page's own scripts and its preload script run in separate worlds that share the document but no objects. They communicate through
// events on a private element; an event's `detail` arrives as a copy.

// Capture these built-ins before the page's scripts can replace them.
const { apply } = Reflect;
const { dispatchEvent } = EventTarget.prototype;
const detailOf = Object.getOwnPropertyDescriptor(CustomEvent.prototype, 'detail')!.get!;
const CustomEventNow = CustomEvent;
const { freeze, entries, getPrototypeOf } = Object;
const { isArray } = Array;
const PromiseNow = Promise;
const ErrorNow = Error;
const FunctionNow = Function;

/** A value passed between worlds: `[kind, value]`. Functions and promises are passed as ids that the other world refers to. */
type Parcel = [kind: 'plain' | 'list' | 'record' | 'function' | 'promise' | 'error', value: unknown];
/**
 * Each message is answered by a Reply, even one whose result nobody needs, because a missing reply
 * means that the other world is gone.
 */
type Message =
  | { do: 'expose'; name: string; value: Parcel }
  | { do: 'run'; source: string; args: Parcel[] }
  | { do: 'call'; id: number; args: Parcel[] }
  | { do: 'settle'; id: number; ok: boolean; value: Parcel };
type Reply = { ok: boolean; value: Parcel };

interface World {
  expose(name: string, value: unknown): void;
  /** Runs the text of a function in the other world. */
  run(source: string, args: unknown[]): unknown;
}

/**
 * Both worlds call this with the same element and with the two names swapped: each listens for
 * messages under its own name and for replies under its own name plus "-reply".
 */
export function joinWorlds(line: EventTarget, mine: string, theirs: string, onExpose?: (name: string, value: unknown) => void): World {
  // Without a prototype, looking up an id finds only what was stored here. Ids belong to the world
  // that packed the value; its counterpart only sends them back.
  const functions: Record<number, (...args: unknown[]) => unknown> = { __proto__: null } as never;
  const pending: Record<number, (ok: boolean, value: unknown) => void> = { __proto__: null } as never;
  let lastId = 0;
  let reply: Reply | undefined;

  const post = (name: string, detail: unknown) => apply(dispatchEvent, line, [new CustomEventNow(name, { detail })]);
  // Works like a plain function call, because dispatchEvent returns only after the listeners have
  // run, so the reply is already there. Calls may nest: if the other world calls back while it
  // answers, that inner exchange overwrites the shared reply, but the outer answer is posted last.
  // It is taken out before unpacking for the same reason.
  function ask(message: Message): unknown {
    reply = undefined;
    post(theirs, message);
    const got = reply as Reply | undefined;
    if (!got) throw new ErrorNow('The page has been replaced');
    const value = unpack(got.value);
    if (!got.ok) throw value;
    return value;
  }

  // Tells whether a value can travel whole in the event's detail. Arrays and simple objects are
  // searched for functions, promises and errors at any depth; other objects are not searched.
  function isPlain(value: unknown): boolean {
    if (typeof value !== 'object' || value === null) return typeof value !== 'function' && typeof value !== 'symbol';
    if (isArray(value)) return value.every(isPlain);
    const prototype = getPrototypeOf(value);
    if (prototype === null || getPrototypeOf(prototype) === null) return entries(value).every(([, item]) => isPlain(item));
    return !(value instanceof PromiseNow) && !(value instanceof ErrorNow);
  }
  // The order of the tests matters: isPlain comes after the special kinds, and only what it
  // rejects is taken apart. For example { a: 1, f() {} } becomes a record of a as ['plain', 1] and
  // f as ['function', 1], if that is the first id.
  function pack(value: unknown): Parcel {
    if (typeof value === 'function') {
      functions[++lastId] = value as never;
      return ['function', lastId];
    }
    if (value instanceof PromiseNow) {
      const id = ++lastId;
      const settle = (ok: boolean, result: unknown) => ask({ do: 'settle', id, ok, value: pack(result) });
      // These callbacks run as microtasks, after the current synchronous exchange. By then the
      // other world has unpacked the promise and stored its resolver under this id.
      value.then(
        result => settle(true, result),
        error => settle(false, error),
      );
      return ['promise', id];
    }
    // Only the name and message cross over; the stack and other properties are lost.
    if (value instanceof ErrorNow) return ['error', [value.name, value.message]];
    if (typeof value === 'symbol') return ['plain', undefined];
    if (isPlain(value)) return ['plain', value];
    if (isArray(value)) return ['list', value.map(pack)];
    return ['record', entries(value as object).map(([key, item]) => [key, pack(item)])];
  }
  function unpack([kind, value]: Parcel): unknown {
    if (kind === 'plain') return value;
    if (kind === 'list') return (value as Parcel[]).map(unpack);
    if (kind === 'record') {
      const record: Record<string, unknown> = {};
      for (const [key, item] of value as [string, Parcel][]) record[key] = unpack(item);
      return record;
    }
    if (kind === 'error') {
      const [name, message] = value as [string, string];
      const error = new ErrorNow(message);
      error.name = name;
      return error;
    }
    const id = value as number;
    if (kind === 'function') return (...args: unknown[]) => ask({ do: 'call', id, args: args.map(pack) });
    return new PromiseNow((resolve, reject) => {
      pending[id] = (ok, result) => (ok ? resolve(result) : reject(result));
    });
  }

  // Carries out a request from the other world. What it returns is packed as the reply, and what
  // it throws is thrown again by ask over there.
  function act(message: Message): unknown {
    if (message.do === 'expose') return onExpose?.(message.name, unpack(message.value));
    // runs before the page's content security policy, which may forbid this, takes effect
    if (message.do === 'run') return apply(new FunctionNow(`return (${message.source})`)(), undefined, message.args.map(unpack));
    if (message.do === 'call') return apply(functions[message.id], undefined, message.args.map(unpack));
    pending[message.id]?.(message.ok, unpack(message.value));
    delete pending[message.id];
  }
  line.addEventListener(mine, event => {
    const message = apply(detailOf, event, []) as Message;
    let answer: Reply;
    try {
      answer = { ok: true, value: pack(act(message)) };
    } catch (error) {
      answer = { ok: false, value: pack(error) };
    }
    post(`${theirs}-reply`, answer);
  });
  line.addEventListener(`${mine}-reply`, event => {
    reply = apply(detailOf, event, []) as Reply;
  });
  return {
    // Only the result is dropped: if the other side refuses the name, the error is still thrown to
    // the caller.
    expose: (name, value) => void ask({ do: 'expose', name, value: pack(value) }),
    run: (source, args) => ask({ do: 'run', source, args: args.map(pack) }),
  };
}

/** Prevents a page from modifying the values exposed to it. */
export function deepFreeze(value: unknown): unknown {
  // Views of a buffer are left as they are, because freezing a typed array that has elements
  // throws a TypeError.
  if ((typeof value !== 'object' && typeof value !== 'function') || value === null || ArrayBuffer.isView(value)) return value;
  for (const [, item] of entries(value)) deepFreeze(item);
  return freeze(value);
}
