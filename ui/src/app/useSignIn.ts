import { useEffect, useState } from 'react';
import { type ApiError, authApi, authExpiredEvent, clearAuthToken, type EnterpriseSession, getAuthToken, setAuthToken } from '../api';
import { connection } from '../host/connection';
import { qiwu } from '../host/desktop';
import { repeat } from '../host/repeat';
import { toast } from '../kit';

const retryEveryMs = 30_000;
const expired = '登录已失效，请重新登录';
const isRefusal = (status: number | undefined) => status === 401 || status === 403;

/** `checking`: the stored sign-in is being verified. `unreachable`: the server didn't respond, and the sign-in is kept. */
type SignInState = 'checking' | 'unreachable' | 'settled';

/** The signed-in session of this window, verified at start-up and synchronized with the main process. */
export function useSignIn() {
  const [session, setSession] = useState<EnterpriseSession>();
  const [state, setState] = useState<SignInState>(() => (getAuthToken() ? 'checking' : 'settled'));
  const [attempt, setAttempt] = useState(0);
  const waiting = state !== 'settled';

  // Each retry runs the effect again.
  useEffect(() => {
    if (!waiting) return;
    const stop = repeat(retryEveryMs, async ended => {
      const settle = (next?: EnterpriseSession) => {
        setSession(next);
        setState('settled');
      };
      try {
        const me = await connection.watch(authApi.getMe());
        if (!ended()) settle(me);
      } catch (error) {
        if (ended()) return;
        if (!isRefusal((error as ApiError).status)) return setState('unreachable');
        clearAuthToken();
        settle();
      }
    });
    const again = () => setAttempt(count => count + 1);
    window.addEventListener('online', again);
    return () => {
      stop();
      window.removeEventListener('online', again);
    };
  }, [waiting, attempt]);

  useEffect(() => {
    // An unverified sign-in is not reported to the main process, so this computer stays bound.
    if (waiting || !qiwu) return;
    if (session?.token && !getAuthToken()) setAuthToken(session.token);
    const token = session ? getAuthToken() || session.token : '';
    let current = true;
    qiwu.syncAuth(token).then(
      ({ status }) => {
        if (!current || !session || !isRefusal(status)) return;
        clearAuthToken();
        setSession(undefined);
        toast.error(expired);
      },
      () => {}, // the next session change notifies the main process again
    );
    return () => {
      current = false;
    };
  }, [waiting, session]);

  useEffect(() => {
    const end = () => {
      setSession(undefined);
      setState('settled');
      toast.error(expired);
    };
    window.addEventListener(authExpiredEvent, end);
    return () => window.removeEventListener(authExpiredEvent, end);
  }, []);

  return {
    session,
    state,
    retry: () => setAttempt(count => count + 1),
    /** Called after a sign-in and when the session record changes. */
    enter(next: EnterpriseSession) {
      setSession(next);
      setState('settled');
    },
    leave() {
      // The request already carries the token; the local sign-out doesn't wait for the response.
      authApi.logout().catch(() => {});
      clearAuthToken();
      // A recording left running would be saved under the next user's account.
      qiwu?.browser.recordCancel().catch(() => {});
      setSession(undefined);
    },
  };
}
