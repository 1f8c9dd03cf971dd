/** What a site keeps for this tab, or nothing if the page belongs to another site. */
export default function readSessionStorage(origin: string): Record<string, string> | undefined {
  return location.origin === origin && sessionStorage.length > 0 ? { ...sessionStorage } : undefined;
}
