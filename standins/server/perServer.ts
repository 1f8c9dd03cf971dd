import type { ServerKit } from './kit';

/** Creates one instance per server, on first use. */
export function perServer<Thing>(create: (kit: ServerKit) => Thing): (kit: ServerKit) => Thing {
  const things = new WeakMap<ServerKit, Thing>();
  return kit => {
    if (!things.has(kit)) things.set(kit, create(kit));
    return things.get(kit)!;
  };
}
