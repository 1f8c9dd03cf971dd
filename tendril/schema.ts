/** A JSON Schema in the OpenAPI 3.0 dialect, as far as tools need it. It is sent to the model as it stands. */
export interface Schema {
  /**
   * Without a type, any value that passes `enum` is accepted as it is.
   */
  type?: 'object' | 'array' | 'string' | 'number' | 'integer' | 'boolean';
  description?: string;
  /**
   * Applied only to a missing member of an object. It is inserted without being checked itself,
   * and an object or list given here is shared by all results.
   */
  default?: unknown;
  enum?: readonly unknown[];
  minimum?: number;
  maximum?: number;
  items?: Schema;
  properties?: Record<string, Schema>;
  required?: readonly string[];
  /**
   * Where this is present, it alone decides; `type`, `enum` and the other constraints beside it
   * are not consulted.
   */
  anyOf?: readonly Schema[];
}

type Checked = { ok: true; value: unknown } | { ok: false; problems: string[] };

/** Checks a value from outside and fills in defaults; members that the schema does not name are dropped. */
export function checkAgainst(schema: Schema, value: unknown): Checked {
  // Shared by the whole descent, so that one pass reports every refused member and not just the
  // first.
  const problems: string[] = [];
  const result = read(schema, value, '', problems);
  return problems.length ? { ok: false, problems } : { ok: true, value: result };
}

function read(schema: Schema, value: unknown, path: string, problems: string[]): unknown {
  // Returns undefined as a filler, which never gets out: one recorded problem is enough for
  // `checkAgainst` to drop the result.
  const refuse = (expected: string) => void problems.push(`${path || 'value'}: expected ${expected}, got ${describe(value)}`);
  if (schema.anyOf) {
    const reasons: string[] = [];
    for (const option of schema.anyOf) {
      // Each option gets its own list of problems, so a failed attempt does not spoil a later
      // match. The first match wins, which makes the order of the options significant.
      const checked = checkAgainst(option, value);
      if (checked.ok) return checked.value;
      reasons.push(checked.problems.join(', '));
    }
    return refuse(`one of ${schema.anyOf.length} alternatives (${reasons.slice(0, 3).join(' | ')})`);
  }
  if (schema.enum && !schema.enum.includes(value)) return refuse(`one of ${schema.enum.map(String).join(', ')}`);
  switch (schema.type) {
    case 'object':
      return isRecord(value) ? readMembers(schema, value, path, problems) : refuse('an object');
    case 'array':
      if (!Array.isArray(value)) return refuse('a list');
      // Paths grow on the way down: the `name` member of the third entry in `items` is reported as
      // `items[2].name`.
      return schema.items ? value.map((item, index) => read(schema.items!, item, `${path}[${index}]`, problems)) : value;
    case 'integer':
    case 'number':
      if (typeof value !== 'number' || !Number.isFinite(value)) return refuse('a number');
      if (schema.type === 'integer' && !Number.isInteger(value)) return refuse('a whole number');
      // Both bounds are inclusive, and an absent one is replaced by an infinity that no finite
      // number exceeds.
      if (value < (schema.minimum ?? -Infinity)) return refuse(`at least ${schema.minimum}`);
      if (value > (schema.maximum ?? Infinity)) return refuse(`at most ${schema.maximum}`);
      return value;
    case 'string':
    case 'boolean':
      return typeof value === schema.type ? value : refuse(`a ${schema.type}`);
    default:
      return value;
  }
}

function readMembers(schema: Schema, value: Record<string, unknown>, path: string, problems: string[]) {
  const result: Record<string, unknown> = {};
  for (const name of Object.keys(schema.properties ?? {})) {
    const member = schema.properties![name]!;
    // An explicit undefined counts as missing, and so does an inherited member such as `toString`.
    const given = Object.hasOwn(value, name) ? value[name] : undefined;
    const memberPath = path ? `${path}.${name}` : name;
    if (given !== undefined) result[name] = read(member, given, memberPath, problems);
    else if (Object.hasOwn(member, 'default')) result[name] = member.default;
    else if (schema.required?.includes(name)) problems.push(`${memberPath}: is required`);
  }
  return result;
}

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

/**
 * Strings keep their quotes, so a refused "5" can be told from the number 5; long values are cut
 * to 60 characters.
 */
const describe = (value: unknown) =>
  value === null
    ? 'null'
    : Array.isArray(value)
      ? 'a list'
      : typeof value === 'object'
        ? 'an object'
        : String(JSON.stringify(value)).slice(0, 60);
