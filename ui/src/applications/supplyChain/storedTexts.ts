import { accountStorage } from '../../kit';

type Name = 'view' | 'onboarding:v1:seen' | 'onboarding:v1:inventory-viewed';

const keyOf = (name: Name) => `qiwu:supply-chain:${name}`;

/** What the application remembers for the signed-in user, as plain texts. It works without page storage too. */
export const storedTexts = {
  get(name: Name): string | undefined {
    const text = accountStorage().get<unknown>(keyOf(name), undefined);
    return text === undefined ? undefined : String(text);
  },
  set: (name: Name, text: string) => void accountStorage().set(keyOf(name), text),
};
