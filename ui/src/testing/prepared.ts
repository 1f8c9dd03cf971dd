import type { RequestKey } from '../../../common/api/requestKey';

type Shortened<Args extends unknown[]> = Args extends [...infer Rest, infer Last]
  ? undefined extends Last
    ? [...Shortened<Rest>, Last?]
    : Args
  : Args;
type WithoutKey<Args> = Args extends [...infer Rest, RequestKey] ? [...Shortened<Rest>, requestKey?: RequestKey] : Args;

export type Prepared<Client> = {
  [Name in keyof Client]: Client[Name] extends (...args: infer Args) => infer Answer
    ? (...args: WithoutKey<Args> & unknown[]) => Answer
    : Client[Name];
};

/** The same client, for tests that prepare data or look at what is stored: they send every request once, so that none needs a key. */
export const prepared = <Client extends object>(client: Client) => client as unknown as Prepared<Client>;
