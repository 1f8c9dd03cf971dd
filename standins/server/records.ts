import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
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
  private timer?: NodeJS.Timeout;

  constructor(private readonly data: string) {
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

  /** Schedules a write of the changes. Without a name, every collection is checked. */
  save(name?: string): void {
    for (const each of name === undefined ? this.collections.keys() : [name]) this.touched.add(each);
    this.timer ??= setTimeout(() => this.write([...this.held, ...this.touched]), saveDelayMs);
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
    for (const name of new Set(names)) {
      const collection = this.collections.get(name);
      const text = collection && JSON.stringify(collection.rows);
      if (!text || text === collection.written) continue;
      this.writeFile(name, text);
      collection.written = text;
    }
  }

  private writeFile(name: string, text: string) {
    this.folder('records');
    writeFileSync(`${this.fileOf(name)}.new`, text);
    renameSync(`${this.fileOf(name)}.new`, this.fileOf(name));
  }

  /** Earlier versions kept all collections in one file. */
  private takeOverSingleFile() {
    const file = join(this.data, 'server.json');
    const all = readJson<Record<string, unknown[]>>(file);
    if (!all) return;
    for (const [name, rows] of Object.entries(all)) if (rows.length > 0) this.writeFile(name, JSON.stringify(rows));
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
