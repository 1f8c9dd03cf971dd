type Name = 'view' | 'onboarding:v1:seen' | 'onboarding:v1:inventory-viewed';

/** What the application remembers in page storage, as plain texts. It works without that storage too. */
export const storedTexts = {
  get(name: Name): string | undefined {
    try {
      return localStorage.getItem(`qiwu:supply-chain:${name}`) ?? undefined;
    } catch {
      return undefined;
    }
  },
  set(name: Name, text: string): void {
    try {
      localStorage.setItem(`qiwu:supply-chain:${name}`, text);
    } catch {
      // the choice then lasts for this visit only
    }
  },
};
