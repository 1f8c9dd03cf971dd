import { randomUUID } from 'node:crypto';
import { teamSeeds } from './companySeed';
import { Refusal, type ServerKit } from './kit';

interface Stored {
  id: string | number;
}

type Owner = { id: string };
type Change<Row> = Partial<Row> & { version?: number };

interface RecordOptions<Row> {
  /** What every team starts with. */
  start?(team: Owner): Row[];
  /** Additional rows for the seeded company. */
  seed?(team: Owner): Row[];
  /** Uses numbers instead of strings as ids. */
  numbered?: boolean;
  /** Rows have a version, and a change based on an older version is refused. */
  versioned?: boolean;
}

/** A per-team collection. `title` is the name of one row in error messages. */
export function teamRecords<Row extends Stored>({ records }: ServerKit, name: string, title: string, options: RecordOptions<Row> = {}) {
  const nameFor = (team: Owner) => `${name}/${team.id}`;
  const all = (team: Owner) =>
    records.borrow<Row>(nameFor(team), () => [
      ...(options.start?.(team) ?? []),
      ...((team.id === teamSeeds[0].id && options.seed?.(team)) || []),
    ]);

  function find(team: Owner, id: string | number): Row {
    const row = all(team).find(entry => String(entry.id) === String(id));
    if (!row) throw new Refusal(404, `${title}不存在或已被删除`, 'NOT_FOUND');
    return row;
  }

  return {
    all,
    find,

    /** The newest row comes first. */
    add(team: Owner, fields: Omit<Row, 'id'>): Row {
      const rows = all(team);
      const id = options.numbered ? Math.max(0, ...rows.map(row => Number(row.id))) + 1 : randomUUID();
      const row = { ...fields, id, ...(options.versioned && { version: 1 }) } as unknown as Row;
      rows.unshift(row);
      records.save(nameFor(team));
      return row;
    },

    change(team: Owner, id: string | number, { id: _id, version, ...fields }: Change<Row>): Row {
      const row = find(team, id) as Row & { version?: number };
      if (options.versioned) {
        if (version !== undefined && version !== row.version)
          throw new Refusal(409, `${title}已被其他人修改，请刷新后重试`, 'VERSION_CONFLICT', { currentVersion: row.version });
        row.version = (row.version ?? 0) + 1;
      }
      Object.assign(row, Object.fromEntries(Object.entries(fields).filter(([, value]) => value !== undefined)));
      records.save(nameFor(team));
      return row;
    },

    remove(team: Owner, id: string | number): Row {
      const rows = all(team);
      const row = find(team, id);
      rows.splice(rows.indexOf(row), 1);
      records.save(nameFor(team));
      return row;
    },
  };
}
export type TeamRecords<Row extends Stored> = ReturnType<typeof teamRecords<Row>>;
