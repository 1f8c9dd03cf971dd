import { existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

interface Collection {
  rows: unknown[];
  /** The file's current content. A collection that never had a row has no file, so that a seed added later still fills it. */
  written: string;
}

const saveDelayMs = 50;

/** Named collections of plain records, each persisted in its own file. */
export class Records {
  private readonly collections = new Map<string, Collection>();
  /** Collections whose list an area keeps a reference to, and so can change at any time. */
  private readonly held = new Set<string>();
  /** Collections that the next write checks in addition to the held ones. */
  private readonly touched = new Set<string>();
  /** Collections that are only replaced as a whole. */
  private readonly fixed = new Map<string, readonly unknown[]>();
  /** Those of them that the next write stores. */
  private readonly replaced = new Set<string>();
  private timer?: NodeJS.Timeout;

  /** Lists the collections that have been written completely, but have not all replaced their files yet. */
  private readonly complete: string;

  constructor(private readonly data: string) {
    this.complete = join(data, 'complete.json');
    const unfinished = readJson<string[]>(this.complete);
    if (unfinished) this.replaceFiles(unfinished);
    this.takeOverSingleFile();
  }

  /** The live list of a collection, filled with `start` the first time. Call `save` after changing it. */
  list<Item>(name: string, start?: () => Item[]): Item[] {
    this.held.add(name);
    return this.borrow(name, start);
  }

  /** Like `list`, for callers that fetch the list again on each use; a save then skips the collection while it is unused. */
  borrow<Item>(name: string, start: () => Item[] = () => []): Item[] {
    this.touched.add(name);
    if (!this.collections.has(name)) {
      const stored = readJson<Item[]>(this.fileOf(name));
      this.collections.set(name, { rows: stored ?? start(), written: JSON.stringify(stored ?? []) });
    }
    return this.collections.get(name)!.rows as Item[];
  }

  /** For many rows that never change by themselves: `replaceFixed` stores them once, and a save doesn't look at them again. */
  listFixed<Item>(name: string): readonly Item[] {
    if (!this.fixed.has(name)) this.fixed.set(name, readJson<Item[]>(this.fileOf(name)) ?? []);
    return this.fixed.get(name) as readonly Item[];
  }

  /** Schedules a write of the rows, together with the other changes. */
  replaceFixed(name: string, rows: readonly unknown[]): void {
    this.fixed.set(name, rows);
    this.replaced.add(name);
    this.save(name);
  }

  /** Schedules a write of the changes. Without a name, every collection is checked. */
  save(name?: string): void {
    for (const each of name === undefined ? this.collections.keys() : [name]) this.touched.add(each);
    this.timer ??= setTimeout(() => this.write([...this.held, ...this.touched]), saveDelayMs);
  }

  /** Writes at once what `save` has scheduled. A response goes out only after that: it must not confirm what a crash would undo. */
  settle(): void {
    if (this.timer) this.write([...this.held, ...this.touched]);
  }

  /** Writes all changes immediately. */
  flush(): void {
    this.write([...this.collections.keys()]);
  }

  /** A folder beside the records, for stored files. */
  folder(name: string): string {
    const path = join(this.data, name);
    mkdirSync(path, { recursive: true });
    return path;
  }

  private fileOf(name: string) {
    return join(this.data, 'records', `${encodeURIComponent(name)}.json`);
  }

  private write(names: string[]) {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.touched.clear();
    const changed = new Map<string, string>();
    for (const name of new Set(names)) {
      const collection = this.collections.get(name);
      const text = collection && JSON.stringify(collection.rows);
      if (!text || text === collection.written) continue;
      changed.set(name, text);
    }
    const replaced = [...this.replaced].map(name => [name, JSON.stringify(this.fixed.get(name))] as const);
    this.writeFiles(new Map([...changed, ...replaced]));
    this.replaced.clear();
    for (const [name, text] of changed) this.collections.get(name)!.written = text;
  }

  /**
   * One booking changes several files. They are replaced together: the list of their names appears once all are written, and a start that
   * finds the list replaces what a crash has left over.
   */
  private writeFiles(changed: Map<string, string>) {
    if (changed.size === 0) return;
    this.folder('records');
    const names = [...changed.keys()];
    for (const [name, text] of changed) writeFileSync(`${this.fileOf(name)}.new`, text);
    writeFileSync(`${this.complete}.new`, JSON.stringify(names));
    renameSync(`${this.complete}.new`, this.complete);
    this.replaceFiles(names);
  }

  private replaceFiles(names: string[]) {
    for (const file of names.map(name => this.fileOf(name))) if (existsSync(`${file}.new`)) renameSync(`${file}.new`, file);
    rmSync(this.complete);
  }

  /** Earlier versions kept all collections in one file. */
  private takeOverSingleFile() {
    const file = join(this.data, 'server.json');
    const all = readJson<Record<string, unknown[]>>(file);
    if (!all) return;
    const filled = Object.entries(all).filter(([, rows]) => rows.length > 0);
    this.writeFiles(new Map(filled.map(([name, rows]) => [name, JSON.stringify(rows)])));
    renameSync(file, `${file}.old`);
  }
}

function readJson<Value>(file: string): Value | undefined {
  if (!existsSync(file)) return undefined;
  try {
    return JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    renameSync(file, `${file}.unreadable`); // kept for manual repair; the collection starts again from its seed
    return undefined;
  }
}
