/*
 * Signs in by a scanned code, with the logic in a hook and the display in a separate component
 * that receives the hook's result. While active, the hook requests a code when it has none, then
 * polls for its state until a session arrives. The token is set before the caller learns of the
 * session. Errors replace the status text and bring up a button for a new code.
 */
import { useEffect, useRef, useState } from 'react';
import { authApi, type EnterpriseSession, type ScanLoginTicket, setAuthToken } from '../../api';
import { Box, Button, RefreshIcon, semanticTones, sentenceOf, uiColors, useLatest } from '../../kit';
import { ScanCode } from './ScanCode';

const pollEveryMs = 2_000;
const prompt = '微信扫码登录或注册';
/** Cleared by the next response; other errors stay until there is a new code. */
const lostContact = '扫码状态获取失败';

/** The state that this tab keeps while the other tab is shown. */
export function useScanSignIn(active: boolean, onAuthenticated: (session: EnterpriseSession) => void) {
  const [ticket, setTicket] = useState<ScanLoginTicket>();
  const [generating, setGenerating] = useState(false);
  const [status, setStatus] = useState('正在生成小程序码');
  const [error, setError] = useState('');
  // Lets a poll call the newest callback without making it a dependency, which could restart the
  // polling on each render.
  const authenticated = useLatest(onAuthenticated);
  const busy = useRef(false);

  async function generate() {
    if (busy.current) return;
    busy.current = true;
    setGenerating(true);
    // Dropping the ticket also clears the id below, which ends the polling of the old code.
    setTicket(undefined);
    setError('');
    setStatus('正在生成小程序码');
    try {
      setTicket(await authApi.createScanLogin(false));
      setStatus(prompt);
    } catch (failure) {
      setError(sentenceOf(failure, '生成小程序码失败'));
    } finally {
      busy.current = false;
      setGenerating(false);
    }
  }

  // An error blocks the automatic request; otherwise a failing server would be asked again and
  // again. After that only the button gets a new code.
  const needsCode = active && !ticket && !generating && !error;
  // Runs each time a new code is needed.
  useEffect(() => {
    if (needsCode) void generate();
  }, [needsCode]);

  const id = ticket?.scanLogin.id;
  useEffect(() => {
    if (!active || !id) return;
    let current = true;
    const poll = async () => {
      try {
        const { session, scanLogin } = await authApi.pollScanLogin(id, false);
        if (!current) return;
        if (session && !session.token) throw new Error('登录信息不完整，请重新扫码');
        if (session) {
          // Polls can overlap when an answer takes longer than the interval. Clearing the flag
          // first makes a second answer with a session count for nothing.
          current = false;
          clearInterval(timer);
          // Must come before the callback, so that requests made from there can already use the
          // new token.
          setAuthToken(session.token);
          setStatus('登录成功');
          authenticated.current(session);
        } else if (scanLogin?.status === 'expired') setError('二维码已过期，请刷新');
        else setError(shown => (shown === lostContact ? '' : shown));
      } catch (failure) {
        if (current) setError(sentenceOf(failure, lostContact));
      }
    };
    // Goes on after a failed poll, so a lost connection recovers by itself.
    const timer = setInterval(poll, pollEveryMs);
    void poll();
    return () => {
      current = false;
      clearInterval(timer);
    };
  }, [active, id]);

  return { image: ticket?.miniProgramCode?.imageDataUrl, generating, status, error, generate };
}
export function ScanSignIn({ image, generating, status, error, generate }: ReturnType<typeof useScanSignIn>) {
  return (
    <Box sx={{ display: 'grid', gap: 1.5, justifyItems: 'center' }}>
      <ScanCode image={image} alt={prompt} waiting={generating ? '生成中' : '等待生成'} />
      <Box role="status" sx={{ minHeight: 23, color: error ? semanticTones.error.main : uiColors.muted }}>
        {error || status}
      </Box>
      {error && (
        <Button startIcon={<RefreshIcon />} disabled={generating} onClick={generate}>
          重新生成
        </Button>
      )}
    </Box>
  );
}
