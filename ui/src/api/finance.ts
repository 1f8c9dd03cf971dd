import {
  bookkeepingTable,
  type FinanceEnvelope,
  financeAccessTable,
  financeBase,
  financeTable,
  type LedgerEntryRow,
} from '../../../common/api/finance';
import { type Client, createClient, emptyIfGone, type Transport, toQuery } from './client';
import { fetchBlob, getAuthToken, postFormData, serverOrigin, withOwn } from './request';

/** Without the "?"; absent and empty values are left out. */
export const toFinanceQuery = toQuery;

/** Sends one request to the finance service and returns its envelope. `path` is relative to the service's base. */
export async function financeRequest<Data = unknown>(path: string, options: RequestInit = {}): Promise<FinanceEnvelope<Data>> {
  const headers = withOwn(new Headers(options.body instanceof FormData ? {} : { 'Content-Type': 'application/json' }), options.headers);
  const token = getAuthToken();
  if (token) headers.set('Authorization', `Bearer ${token}`);
  const response = await fetch(serverOrigin + financeBase + path, { ...options, headers }).catch(error => {
    // The browser's message for a lost connection is in English.
    const reason = error instanceof TypeError ? '连接已断开' : error instanceof Error ? error.message : error;
    throw new Error(`网络错误，请确认后端服务已启动: ${reason}`, { cause: error });
  });
  const envelope = readEnvelope<Data>(await response.text());
  if (!response.ok) {
    const sentence = envelope?.message || envelope?.error || `请求失败 (${response.status})`;
    throw Object.assign(new Error(sentence), { status: response.status });
  }
  if (!envelope) throw new Error('响应解析失败');
  return envelope;
}

function readEnvelope<Data>(text: string): FinanceEnvelope<Data> | undefined {
  try {
    return JSON.parse(text || '{}');
  } catch {
    return undefined; // an error page from a proxy
  }
}

const send =
  (method: string) =>
  <Data = unknown>(path: string, body?: unknown, headers?: Record<string, string>) =>
    financeRequest<Data>(path, { method, headers, ...(body !== undefined && { body: JSON.stringify(body) }) });

export const financeClient = {
  get: <Data = unknown>(path: string) => financeRequest<Data>(path),
  post: send('POST'),
  put: send('PUT'),
  delete: (path: string) => financeRequest(path, { method: 'DELETE' }).catch(emptyIfGone),
};

/** Each method returns the envelope's content. */
type Unwrapped<Api> = {
  readonly [Name in keyof Api]: Api[Name] extends (...args: infer Args) => Promise<FinanceEnvelope<infer Data>>
    ? (...args: Args) => Promise<Data>
    : never;
};

function unwrapping<Table extends typeof financeAccessTable | typeof bookkeepingTable>(table: Table): Unwrapped<Client<Table>> {
  const json: Transport['json'] = async (path, { method, body, headers }) =>
    (await send(method)(path.slice(financeBase.length), body, headers)).data;
  return createClient(table, { json, file: fetchBlob, form: postFormData }) as unknown as Unwrapped<Client<Table>>;
}

/** Archives, documents and settlements. Each method returns the envelope; `readFinanceList` unpacks those of lists. */
export const financeApi = createClient(financeTable, {
  json: (path, { method, body, headers }) => send(method)(path.slice(financeBase.length), body, headers),
  file: fetchBlob,
  form: postFormData,
});

/** Lists come in `data`, in `list`, or in a `list` inside `data`; a missing total defaults to the list's length. */
export function readFinanceList<Row>(answer: FinanceEnvelope<Row[]>): { items: Row[]; total: number } {
  type Listing = { list?: Row[]; total?: number };
  const inner = (Array.isArray(answer.data) ? undefined : answer.data) as Listing | undefined;
  const items = [answer, answer.data, (answer as Listing).list, inner?.list].find(Array.isArray) ?? [];
  return { items, total: answer.total ?? inner?.total ?? items.length };
}

export const financeAccessApi = unwrapping(financeAccessTable);

const bookkeeping = unwrapping(bookkeepingTable);

export const bookkeepingApi = {
  ...bookkeeping,
  /** Takes a ready-made query string. */
  listLedgerEntries: async (query: string) =>
    (await financeClient.get<{ list: LedgerEntryRow[]; total: number }>(`/bookkeeping/entries/all?${query}`)).data,
  recognize: async (voucherUrls: string[], hint?: string) => (await bookkeeping.recognize(voucherUrls, hint))?.drafts ?? [],
};
