import { useEffect, useState } from 'react';
import { type ApiError, authApi, authExpiredEvent, clearAuthToken, type EnterpriseSession, getAuthToken, setAuthToken } from '../api';
import { connection } from '../host/connection';
import { qiwu } from '../host/desktop';
import { repeat } from '../host/repeat';
import { toast } from '../kit';

const retryEveryMs = 30_000;
const expired = '登录已失效，请重新登录';
const isRefusal = (status: number | undefined) => status === 401 || status === 403;

/** `checking`: the stored sign-in is being confirmed. `unreachable`: nobody could be asked, and it is kept. */
type SignInState = 'checking' | 'unreachable' | 'settled';

/** The signed-in session of this window, confirmed at the start and kept in step with the main process. */
export function useSignIn() {
  const [session, setSession] = useState<EnterpriseSession>();
  const [state, setState] = useState<SignInState>(() => (getAuthToken() ? 'checking' : 'settled'));
  const [attempt, setAttempt] = useState(0);
  const waiting = state !== 'settled';

  // Another attempt starts over.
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
    // An unconfirmed sign-in changes nothing at the main process: this computer stays bound.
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
      () => {}, // the next change of the session tells the main process again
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
    /** Somebody has signed in, or the record has changed. */
    enter(next: EnterpriseSession) {
      setSession(next);
      setState('settled');
    },
    leave() {
      // The request carries the token already; this computer is signed out whatever the server says, and when.
      authApi.logout().catch(() => {});
      clearAuthToken();
      // A demonstration that goes on could only be saved by whoever signs in next.
      qiwu?.browser.recordCancel().catch(() => {});
      setSession(undefined);
    },
  };
}
