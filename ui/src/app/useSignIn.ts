import { useEffect, useEffectEvent, useRef, useState } from 'react';
import {
  type ApiError,
  authApi,
  authExpiredEvent,
  awaitRenewal,
  bindSignIn,
  clearAuthToken,
  type EnterpriseSession,
  getAuthToken,
  replacedSignIn,
  setAuthToken,
} from '../api';
import { connection } from '../host/connection';
import { qiwu } from '../host/desktop';
import { repeat } from '../host/repeat';
import { forgetEdits, toast } from '../kit';
import { mayReplace, reportAccount } from './accountChange';
import { forgetPlace } from './useNavigation';

const retryEveryMs = 30_000;
const expiredText = '登录已失效，请重新登录';
const isRefusal = (status: number | undefined) => status === 401 || status === 403;
const isSameAccount = (one: EnterpriseSession, other: EnterpriseSession) =>
  one.user.id === other.user.id && one.enterpriseId === other.enterpriseId;

/** `checking`: the stored sign-in is being verified. `unreachable`: the server didn't respond, and the sign-in is kept. */
type SignInState = 'checking' | 'unreachable' | 'settled';

/**
 * The signed-in session of this window, verified at start-up and synchronized with the main process. When the sign-in expires, the session
 * stays, so that its pages keep what was typed, and refused requests wait until the same user has signed in again.
 */
export function useSignIn() {
  const [session, setSession] = useState<EnterpriseSession>();
  const [state, setState] = useState<SignInState>(() => (getAuthToken() ? 'checking' : 'settled'));
  const [attempt, setAttempt] = useState(0);
  const [expired, setExpired] = useState(false);
  /** Who has signed in in another tab. */
  const [replacedBy, setReplacedBy] = useState<EnterpriseSession>();
  const endRenewal = useRef<(renewed: boolean) => void>(undefined);
  const waiting = state !== 'settled';

  function show(next: EnterpriseSession | undefined, token?: string) {
    bindSignIn(next && token);
    setSession(next);
    setState('settled');
    setExpired(false);
    setReplacedBy(undefined);
    endRenewal.current?.(next !== undefined && session !== undefined && isSameAccount(next, session));
    endRenewal.current = undefined;
  }

  const expire = useEffectEvent(() => {
    if (!session) {
      setState('settled');
      toast.error(expiredText);
    } else if (!endRenewal.current) {
      awaitRenewal(
        new Promise(resolve => {
          endRenewal.current = resolve;
        }),
      );
      setExpired(true);
    }
  });

  // Each retry runs the effect again.
  const verified = useEffectEvent(show);
  useEffect(() => {
    if (!waiting) return;
    const stop = repeat(retryEveryMs, async ended => {
      const token = getAuthToken();
      try {
        const me = await connection.watch(authApi.getMe());
        if (ended()) return;
        void reportAccount(me); // handled before any request of the pages
        verified(me, token);
      } catch (error) {
        if (ended()) return;
        if (!isRefusal((error as ApiError).status)) return setState('unreachable');
        clearAuthToken();
        verified(undefined);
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
    // An unverified or expired sign-in is not reported to the main process: this computer stays bound, and its tasks go on.
    if (waiting || expired || !qiwu) return;
    if (session?.token && !getAuthToken() && !replacedSignIn()) setAuthToken(session.token);
    const token = session ? getAuthToken() || session.token : '';
    let current = true;
    qiwu.syncAuth(token).then(
      ({ status }) => {
        if (!current || !session || !isRefusal(status)) return;
        clearAuthToken();
        expire();
      },
      () => {}, // the next session change notifies the main process again
    );
    return () => {
      current = false;
    };
  }, [waiting, expired, session]);

  const followOtherTabs = useEffectEvent(async () => {
    const token = replacedSignIn();
    if (!session) return;
    if (token === undefined) return setReplacedBy(undefined);
    if (!token) return expire();
    const me = await authApi.getMeAs(token).catch(() => undefined); // asked again when the user comes back to the window
    if (!me || replacedSignIn() !== token) return;
    if (isSameAccount(me, session)) show(me, token);
    else setReplacedBy(me);
  });
  useEffect(() => {
    const onExpired = () => expire();
    const onChange = () => void followOtherTabs();
    window.addEventListener(authExpiredEvent, onExpired);
    window.addEventListener('storage', onChange);
    window.addEventListener('focus', onChange);
    return () => {
      window.removeEventListener(authExpiredEvent, onExpired);
      window.removeEventListener('storage', onChange);
      window.removeEventListener('focus', onChange);
      awaitRenewal(undefined);
      bindSignIn(undefined);
    };
  }, []);

  return {
    session,
    state,
    expired,
    replacedBy,
    retry: () => setAttempt(count => count + 1),
    update: setSession,
    /** Called after a sign-in. Above the pages of another account, it resolves to false if the user wants to keep them. */
    async enter(next: EnterpriseSession): Promise<boolean> {
      if (session && !isSameAccount(session, next)) {
        if (!(await mayReplace(session, next))) {
          bindSignIn(undefined);
          clearAuthToken();
          bindSignIn(session.token);
          return false;
        }
        forgetEdits();
        forgetPlace();
      }
      await reportAccount(next);
      show(next, next.token);
      return true;
    },
    async leave() {
      await reportAccount(undefined); // the pages still tell the server how their tasks have ended
      // The request already carries the token; the local sign-out doesn't wait for the response.
      authApi.logout().catch(() => {});
      clearAuthToken();
      show(undefined);
    },
  };
}
