import { useEffect, useState } from 'react';
import { desktopBridge } from '../desktopBridge';

/** Maps each address to the one to display, which is the locally cached copy if there is one. Empty until resolved. */
export function useCachedUrls(urls: readonly (string | null | undefined)[]): Readonly<Record<string, string>> {
  const wanted = [...new Set(urls.filter(url => typeof url === 'string' && url !== ''))].sort() as string[];
  const key = wanted.join('\n');
  const [resolved, setResolved] = useState<{ key: string; map: Record<string, string> }>({ key: '', map: {} });
  useEffect(() => {
    let gone = false;
    const list = key === '' ? [] : key.split('\n');
    const themselves = Object.fromEntries(list.map(url => [url, url]));
    const put = (map: Record<string, string>) => !gone && setResolved({ key, map });
    if (list.length === 0 || !desktopBridge?.cacheResolveMany) put(themselves);
    else desktopBridge.cacheResolveMany(list).then(put, () => put(themselves));
    return () => {
      gone = true;
    };
  }, [key]);
  return resolved.key === key ? resolved.map : none;
}

const none: Readonly<Record<string, string>> = {};
