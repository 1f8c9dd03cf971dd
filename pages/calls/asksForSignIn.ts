import signInSigns from './signInSigns';

/** Whether a page wants its visitor to sign in. */
export default function asksForSignIn(): boolean {
  return signInSigns() !== null;
}
