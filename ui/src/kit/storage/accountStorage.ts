import { jsonStorage, storeJson } from './jsonStorage';

/** The account of the main window, for the application's other windows. */
const currentKey = 'qiwu-account';
/** The first account since values are stored by account. What older versions stored belongs to it. */
const firstKey = 'qiwu-first-account';
let signedIn: string | undefined;

/** Called with the user and team of the page before anything is drawn for them. */
export function openAccountStorage(account: string): void {
  if (signedIn === account) return;
  signedIn = account;
  jsonStorage.set(currentKey, account);
  if (!jsonStorage.get(firstKey, '')) jsonStorage.set(firstKey, account);
}

type ByAccount = Record<string, unknown>;

function readAll(key: string, account: string): ByAccount {
  const stored = jsonStorage.get<{ byAccount?: ByAccount } | null>(key, null);
  if (stored?.byAccount) return stored.byAccount;
  const older = stored ?? readWord(key);
  return older === undefined ? {} : { [jsonStorage.get(firstKey, '') || account]: older };
}

/** Some values were a plain word or time, not JSON. A stored `null` is no word. */
function readWord(key: string): string | undefined {
  try {
    return /^(?!null$)[\w:.-]+$/.exec(localStorage.getItem(key) ?? '')?.[0];
  } catch {
    return undefined;
  }
}

function writeAll(key: string, values: ByAccount): boolean {
  if (Object.values(values).every(value => value === undefined)) {
    jsonStorage.remove(key);
    return true;
  }
  return storeJson(key, { byAccount: values });
}

/**
 * JSON values in page storage that belong to the signed-in user in their team. Code that may write after a sign-out calls this once, when it
 * starts, and keeps the result.
 */
export function accountStorage() {
  const account = signedIn ?? jsonStorage.get(currentKey, '');
  return {
    get<Value>(key: string, fallback: Value): Value {
      const own = readAll(key, account)[account];
      return own === undefined ? fallback : (own as Value);
    },
    /** Returns false if the storage is full or missing. */
    set: (key: string, value: unknown): boolean => writeAll(key, { ...readAll(key, account), [account]: value }),
    remove(key: string): void {
      writeAll(key, { ...readAll(key, account), [account]: undefined });
    },
  };
}
