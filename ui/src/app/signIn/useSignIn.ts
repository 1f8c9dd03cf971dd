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
} from '../../api';
import { connection } from '../../host/connection';
import { qiwu } from '../../host/desktop';
import { repeat } from '../../host/repeat';
import { forgetEdits, toast } from '../../kit';
import { forgetPlace } from '../useNavigation';
import { mayReplace, reportAccount } from './accountChange';

/** `checking`: the stored sign-in is being verified. `unreachable`: the server didn't respond, and the sign-in is kept. */
type SignInState = 'checking' | 'unreachable' | 'settled';

/**
 * The signed-in session of this window, verified at start-up and synchronized with the main process. When the sign-in expires, the session
 * stays, so that its pages keep what was typed, and refused requests wait until the same user has signed in again.
 */
export function useSignIn() {
  const [session, setSession] = useState<EnterpriseSession>();
  const [state, setState] = useState<SignInState>(() => (getAuthToken() ? 'checking' : 'settled'));
  /** Who has signed in in another tab. */
  const [replacedBy, setReplacedBy] = useState<EnterpriseSession>();
  const renewal = useRenewal();
  const isWaiting = state !== 'settled';

  function show(next: EnterpriseSession | undefined, token?: string) {
    bindSignIn(next && token);
    setSession(next);
    setState('settled');
    setReplacedBy(undefined);
    renewal.end(next !== undefined && session !== undefined && isSameAccount(next, session));
  }

  function expire() {
    if (session) return renewal.start();
    setState('settled');
    toast.error('登录已失效，请重新登录');
  }

  const retry = useVerification(isWaiting, { onVerified: show, onUnreachable: () => setState('unreachable') });
  // An unverified or expired sign-in is not reported to the main process: this computer stays bound, and its tasks go on.
  useComputerBinding(!isWaiting && !renewal.expired, session, expire);
  useExpiryEvents(expire);
  useOtherTabs(session, { onSameAccount: show, onReplaced: setReplacedBy, onSignedOut: expire });
  useEffect(() => () => bindSignIn(undefined), []);

  return {
    session,
    state,
    expired: renewal.expired,
    replacedBy,
    retry,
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

const isRefusal = (status: number | undefined) => status === 401 || status === 403;
const isSameAccount = (one: EnterpriseSession, other: EnterpriseSession) =>
  one.user.id === other.user.id && one.enterpriseId === other.enterpriseId;

/** Between the expiry of a sign-in and the next one, requests that the server refuses wait. */
function useRenewal() {
  const [expired, setExpired] = useState(false);
  const finish = useRef<(renewed: boolean) => void>(undefined);
  useEffect(() => () => awaitRenewal(undefined), []);
  return {
    expired,
    start() {
      if (finish.current) return;
      awaitRenewal(
        new Promise(resolve => {
          finish.current = resolve;
        }),
      );
      setExpired(true);
    },
    /** The waiting requests are sent again if the same account has signed in, and fail otherwise. */
    end(renewed: boolean) {
      setExpired(false);
      finish.current?.(renewed);
      finish.current = undefined;
      // Otherwise a request that is refused later would still count as renewed, and be sent again under another account, or without end.
      if (!renewed) awaitRenewal(undefined);
    },
  };
}

const retryEveryMs = 30_000;

interface VerificationEvents {
  /** Without a session if the server has refused the stored sign-in. */
  onVerified(session?: EnterpriseSession, token?: string): void;
  onUnreachable(): void;
}

/** Asks the server whose sign-in is stored, again and again until it responds. The returned function asks immediately. */
function useVerification(isWaiting: boolean, events: VerificationEvents): () => void {
  const [attempt, setAttempt] = useState(0);
  const retry = () => setAttempt(count => count + 1);
  const onVerified = useEffectEvent(events.onVerified);
  const onUnreachable = useEffectEvent(events.onUnreachable);
  // Each retry runs the effect again.
  useEffect(() => {
    if (!isWaiting) return;
    const stop = repeat(retryEveryMs, async ended => {
      const token = getAuthToken();
      try {
        const me = await connection.watch(authApi.getMe());
        if (ended()) return;
        void reportAccount(me); // handled before any request of the pages
        onVerified(me, token);
      } catch (error) {
        if (ended()) return;
        if (!isRefusal((error as ApiError).status)) return onUnreachable();
        clearAuthToken();
        onVerified();
      }
    });
    window.addEventListener('online', retry);
    return () => {
      stop();
      window.removeEventListener('online', retry);
    };
  }, [isWaiting, attempt]);
  return retry;
}

/** Binds this computer to the session, or unbinds it without one. The main process can learn that the server refuses the sign-in. */
function useComputerBinding(isKnown: boolean, session: EnterpriseSession | undefined, onRefused: () => void): void {
  const refused = useEffectEvent(onRefused);
  useEffect(() => {
    if (!isKnown || !qiwu) return;
    if (session?.token && !getAuthToken() && !replacedSignIn()) setAuthToken(session.token);
    const token = session ? getAuthToken() || session.token : '';
    let current = true;
    qiwu.syncAuth(token).then(
      ({ status }) => {
        if (!current || !session || !isRefusal(status)) return;
        clearAuthToken();
        refused();
      },
      () => {}, // the next session change notifies the main process again
    );
    return () => {
      current = false;
    };
  }, [isKnown, session]);
}

function useExpiryEvents(onExpired: () => void): void {
  const expired = useEffectEvent(onExpired);
  useEffect(() => {
    const listener = () => expired();
    window.addEventListener(authExpiredEvent, listener);
    return () => window.removeEventListener(authExpiredEvent, listener);
  }, []);
}

interface OtherTabsEvents {
  /** Another tab has renewed the sign-in of this page's account. */
  onSameAccount(session: EnterpriseSession, token: string): void;
  /** Another account has signed in, or undefined: the stored sign-in is this page's own again. */
  onReplaced(by: EnterpriseSession | undefined): void;
  onSignedOut(): void;
}

/** All tabs share the stored sign-in, so another one can replace or remove that of this page's session. */
function useOtherTabs(session: EnterpriseSession | undefined, { onSameAccount, onReplaced, onSignedOut }: OtherTabsEvents): void {
  const follow = useEffectEvent(async () => {
    const token = replacedSignIn();
    if (!session) return;
    if (token === undefined) return onReplaced(undefined);
    if (!token) return onSignedOut();
    const me = await authApi.getMeAs(token).catch(() => undefined); // asked again when the user comes back to the window
    if (!me || replacedSignIn() !== token) return;
    if (isSameAccount(me, session)) onSameAccount(me, token);
    else onReplaced(me);
  });
  useEffect(() => {
    const listener = () => void follow();
    window.addEventListener('storage', listener);
    window.addEventListener('focus', listener);
    return () => {
      window.removeEventListener('storage', listener);
      window.removeEventListener('focus', listener);
    };
  }, []);
}
