// The building blocks for the tables of the server's HTTP operations. One table yields both the client object that pages call and the typed
// routes of the development server.

import { type BookingKey, RequestKey } from './requestKey';

type Values = readonly unknown[];
type Id = string | number;

/** What one call puts into its request besides the route. */
export interface Sent {
  /** Values for the `:name` segments of the route. */
  path?: object;
  /** Absent and empty values are left out; a list becomes one parameter for each entry, as it is. */
  query?: unknown;
  /** The "?" is written even when nothing follows it. */
  alwaysQuery?: boolean;
  body?: unknown;
  /** Sent as a multipart form: texts and files. */
  form?: object;
  headers?: Record<string, string>;
  key?: RequestKey;
}

const keyHeader = 'Idempotency-Key';

type AnswerKind = 'json' | 'file' | 'events';

/** One operation of the server. `Answer` is only a type: the JSON record, or one event of a stream. */
export interface Operation<Args extends Values, Input extends Sent, Answer, Kind extends AnswerKind = 'json'> {
  /** Method and path. `:name` is URL-encoded when it is filled in; `*name` is an id that is inserted unencoded. */
  readonly route: string;
  readonly kind: Kind;
  pack(...args: Args): Input;
  readonly answer?: Answer;
  /** Only on operations that take an idempotency key. */
  readonly key?: KeyRule;
}

/** How pages treat a request whose response was lost. */
interface KeyRule<Field = string> {
  /** Every server honours the key, so that repeating the request is safe. Otherwise a server may ignore it. */
  honoured?: boolean;
  /** The fields of the body that name the record, if the path doesn't. */
  record?: Field[];
  /** The field of the body that holds the key, where it isn't sent as a header. */
  place?: KeyField;
}

interface KeyField<Field = string> {
  field: Field;
  prefix: string;
}

// biome-ignore lint/suspicious/noExplicitAny: matches an operation with any arguments and response
export type AnyOperation = Operation<any, Sent, any, AnswerKind>;
export type ApiTable = Record<string, AnyOperation>;

type IdsOf<Path extends string> = Path extends `${string}/:${infer Rest}`
  ? [id: Id, ...IdsOf<Rest>]
  : Path extends `${string}/*${infer Rest}`
    ? [id: Id, ...IdsOf<Rest>]
    : [];
type InputOf<Input> = [Input] extends [undefined] ? [] : object extends Input ? [input?: Input] : [input: Input];
type FieldOf<Input> = Input extends { body: infer Body } ? keyof Body & string : never;
/** A booking on a record that the path doesn't identify has to name the fields that do. */
type BookingRule<Route extends string, Field> =
  IdsOf<Route> extends [] ? [rule: KeyRule<Field> & { record: [Field, ...Field[]] }] : [rule?: KeyRule<Field>];
type Asks<Route extends string> = Route extends `GET ${string}` | `DELETE ${string}` ? true : false;
type Packed<Route extends string, Input> = Asks<Route> extends true ? { query: Input } : { body: Input };

/** An operation under construction; its methods declare the input and output types. */
type Draft<Route extends string, Args extends Values, Input extends Sent> = InputDraft<Route, Args, Input> &
  (Route extends `POST ${string}` ? UnkeyedDraft<Args, Input> : OutputDraft<Args, Input>);

interface InputDraft<Route extends string, Args extends Values, Input extends Sent> {
  /** The type of the filter record (GET, DELETE) or body that follows the ids; `undefined`: there is none. */
  takes<Value>(): Draft<Route, [...IdsOf<Route>, ...InputOf<Value>], Packed<Route, Value>>;
  /** For whatever creates, sends, runs or charges: adds a last argument, the idempotency key. */
  keyed(rule?: KeyRule<FieldOf<Input>>): OutputDraft<[...Args, requestKey: RequestKey], Input>;
  /** The same where the key is sent in the body. */
  keyedIn<Field extends string>(
    place: KeyField<Field>,
    rule?: KeyRule<FieldOf<Input>>,
  ): OutputDraft<[...Args, requestKey: RequestKey], Input & { body: Record<Field, string> }>;
  /** For a booking on a stored record, which must rest on the figures that the user has seen. `useBooking` has its key. */
  books(...rule: BookingRule<Route, FieldOf<Input>>): OutputDraft<[...Args, requestKey: BookingKey], Input>;
}

/** Every POST has to say how it is repeated: with a key, as a booking, or without one. */
interface UnkeyedDraft<Args extends Values, Input extends Sent> {
  /** For what only reads or checks something, sets a state that a repetition sets again, or is recognised by what it sends. */
  unkeyed(): OutputDraft<Args, Input>;
}

interface OutputDraft<Args extends Values, Input extends Sent> extends Operation<Args, Input, unknown> {
  returns<Answer>(): Operation<Args, Input, Answer>;
  /** Responds with the bytes of a file. */
  returnsFile(): Operation<Args, Input, never, 'file'>;
  /** Responds with a stream of events. */
  streams<Event>(): Operation<Args, Input, Event, 'events'>;
}

/** Without `pack`, the arguments are the ids of the path and then one record: the query of a GET or DELETE, else the body. */
export function operation<const Route extends string>(
  route: Route,
): Draft<Route, [...IdsOf<Route>, ...InputOf<object>], Packed<Route, object>>;
export function operation<const Route extends string, Args extends Values, Input extends Sent>(
  route: Route,
  pack: (...args: Args) => Input,
): Draft<Route, Args, Input>;
export function operation(route: string, pack: (...args: never[]) => Sent = packInOrder(route)): unknown {
  return draftOf(route, pack);
}

function draftOf(route: string, pack: (...args: never[]) => Sent, key?: KeyRule): unknown {
  const keyed = (rule: KeyRule = {}) => draftOf(route, takingKey(pack), rule);
  const draft: object = {
    route,
    kind: 'json',
    pack,
    key,
    takes: () => draft,
    keyed,
    keyedIn: (place: KeyField, rule: KeyRule = {}) => keyed({ ...rule, place }),
    books: keyed,
    unkeyed: () => draft,
    returns: () => draft,
    returnsFile: () => ({ ...draft, kind: 'file' }),
    streams: () => ({ ...draft, kind: 'events' }),
  };
  return draft;
}

function packInOrder(route: string) {
  const names = pathNames(route);
  const place = /^(GET|DELETE) /.test(route) ? 'query' : 'body';
  return (...args: Values): Sent => ({
    path: Object.fromEntries(names.map((name, index) => [name, args[index]])),
    [place]: args[names.length],
  });
}

/** The key is the last argument; peers that send none are served too. */
const takingKey =
  (pack: (...args: never[]) => Sent) =>
  (...args: never[]): Sent => {
    const key: unknown = args.at(-1);
    return key instanceof RequestKey ? { ...pack(...args.slice(0, -1)), key } : pack(...args);
  };

/** The request as it is transmitted, with its key in its place. */
export function withKey({ key: rule }: Pick<AnyOperation, 'key'>, { key, ...sent }: Sent): Omit<Sent, 'key'> {
  if (!key) return sent;
  if (!rule?.place) return { ...sent, headers: { [keyHeader]: String(key) } };
  const { field, prefix } = rule.place;
  return { ...sent, body: { ...(sent.body as object), [field]: prefix + key } };
}

type Joined<Tables> = Tables extends [infer First, ...infer Rest] ? First & Joined<Rest> : unknown;
type NamedTwice<Tables> = Tables extends [infer First, ...infer Rest] ? (keyof First & keyof Joined<Rest>) | NamedTwice<Rest> : never;
type EachNameOnce<Tables> = [NamedTwice<Tables>] extends [never] ? unknown : { namedTwice: NamedTwice<Tables> };

/** Merges several tables. Duplicate operation names are a compile error that lists them as `namedTwice`. */
export function joinTables<Tables extends ApiTable[]>(...tables: Tables & EachNameOnce<Tables>): Joined<Tables> {
  return Object.assign({}, ...tables);
}

/** The names of a route's path parameters, in order. */
function pathNames(route: string): string[] {
  return [...route.matchAll(/\/[:*](\w+)/g)].map(([, name]) => name);
}

/** Fills in a route's path parameters. An empty id would address another operation, so it throws. */
export function fillPath(route: string, values: object = {}): string {
  const given = values as Record<string, unknown>;
  return route.slice(route.indexOf(' ') + 1).replace(/\/([:*])(\w+)/g, (_, mark, name) => {
    const value = String(given[name] ?? '');
    if (!value) throw new Error(`缺少参数：${name}`);
    return `/${mark === ':' ? encodeURIComponent(value) : value}`;
  });
}

/** A search text as it is sent: trimmed, and left out when nothing remains. */
export const trimmed = (text: string | undefined) => text?.trim() || undefined;
/** A filter whose value `all` means that it is not sent. */
export const unlessAll = (value: string | undefined) => (value === 'all' ? undefined : value);

/** A file in a form: in pages a `File`. */
export interface FormFile {
  readonly name: string;
  readonly size: number;
  readonly type: string;
}

export interface PageQuery {
  page?: number;
  pageSize?: number;
}

export interface ItemPage<Item> {
  items: Item[];
  total: number;
}

export interface Pagination {
  page: number;
  pageSize: number;
  total: number;
  totalPages: number;
  hasMore: boolean;
}

/** Who may use an application of the team, and which of its menus. */
export interface ApplicationAccess {
  allowed: boolean;
  /** Access to every menu and to the settings. */
  manageable: boolean;
  menuKeys: string[];
}

export interface ApplicationMember {
  id: string;
  userId: string;
  displayName: string;
  menuKeys: string[];
}
