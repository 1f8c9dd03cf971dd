import * as areas from './areas';
import type { AnyOperation } from './contract';

const isOperation = (value: unknown): value is AnyOperation =>
  typeof value === 'object' && value !== null && 'route' in value && 'pack' in value;

/** Every operation of the server, named `area.operation`: those of all tables that the areas export. */
export function allOperations(): { name: string; route: string }[] {
  const names = new Map<AnyOperation, string>();
  for (const [area, exported] of Object.entries(areas))
    for (const table of Object.values<unknown>(exported))
      for (const [name, entry] of Object.entries(table ?? {})) if (isOperation(entry)) names.set(entry, `${area}.${name}`);
  return [...names].map(([{ route }, name]) => ({ name, route }));
}
