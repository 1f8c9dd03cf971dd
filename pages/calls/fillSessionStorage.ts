/** Gives a site, in this tab, exactly these entries. Other sites get nothing. */
export default function fillSessionStorage({ origin, entries }: { origin: string; entries: Record<string, string> }) {
  if (location.origin !== origin) return;
  sessionStorage.clear();
  for (const [key, value] of Object.entries(entries)) sessionStorage.setItem(key, value);
}
