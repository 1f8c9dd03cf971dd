import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

interface Collection {
  rows: unknown[];
  /** What its file holds; a collection that never had a row has no file, so that a seed added later still fills it. */
  written: string;
}

const saveDelayMs = 50;

/** Named collections of plain records, a file for each, there again after a restart. */
export class Records {
  private readonly collections = new Map<string, Collection>();
  /** Their lists are kept by an area, which can change them at any time. */
  private readonly held = new Set<string>();
  /** Those that the next write looks at besides the held ones. */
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

  /** The same for a caller that asks anew for each use: while nobody does, the collection costs a save nothing. */
  borrow<Item>(name: string, start: () => Item[] = () => []): Item[] {
    this.touched.add(name);
    if (!this.collections.has(name)) {
      const stored = readJson<Item[]>(this.fileOf(name));
      this.collections.set(name, { rows: stored ?? start(), written: JSON.stringify(stored ?? []) });
    }
    return this.collections.get(name)!.rows as Item[];
  }

  /** Writes soon what has changed. Without a name, every collection is looked at. */
  save(name?: string): void {
    for (const each of name === undefined ? this.collections.keys() : [name]) this.touched.add(each);
    this.timer ??= setTimeout(() => this.write([...this.held, ...this.touched]), saveDelayMs);
  }

  /** Writes now whatever has changed. */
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
    renameSync(file, `${file}.unreadable`); // kept for whoever wants to mend it; the collection starts anew
    return undefined;
  }
}
