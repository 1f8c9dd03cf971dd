/*
 * Shows a code to scan and polls until the scan yields a session, whose team is then handed to the
 * caller. One effect owns the whole cycle of requesting a code, polling and reporting errors, and
 * its cleanup ends that cycle on closing, on a retry or when an input changes. Any failure stops
 * the polling, and the retry button starts again with a new code.
 */
import { useEffect, useState } from 'react';
import { authApi, type ScanLoginTicket } from '../../api';
import { Box, Button, OverlayFrame, RegionalLoading, semanticTones, sentenceOf, uiColors } from '../../kit';
import { ScanCode } from './ScanCode';

const pollAgainMs = 2_000;

interface NewAccountDialogProps {
  open: boolean;
  userId: string;
  onClose(): void;
  /** Receives the new account's team. Must be stable: a new function requests a new QR code. */
  onCreated(enterpriseId: string): unknown;
}

/** Creates another account for the same person, who scans the code with this account's WeChat. */
export function NewAccountDialog({ open, userId, onClose, onCreated }: NewAccountDialogProps) {
  const [attempt, setAttempt] = useState(0);
  const [ticket, setTicket] = useState<ScanLoginTicket>();
  const [error, setError] = useState('');

  // Each retry runs the effect again.
  useEffect(() => {
    if (!open) return;
    // Belongs to one run of the effect. Answers that arrive after the cleanup see false and change
    // nothing.
    let current = true;
    let timer: ReturnType<typeof setTimeout> | undefined;
    setTicket(undefined);
    setError('');
    const fail = (failure: unknown, fallback: string) => current && setError(sentenceOf(failure, fallback));
    async function poll(id: string) {
      try {
        const { session, scanLogin } = await authApi.pollScanLogin(id, false);
        if (!current) return;
        // The scan must come from the person already signed in; a session of another user ends in
        // the error message.
        if (session && session.user.id !== userId) throw new Error('请使用当前账号绑定的微信扫码');
        // Awaited inside the `try`, so that a rejection from the caller is shown here too. No
        // further poll is scheduled.
        if (session) return await onCreated(session.enterpriseId);
        if (scanLogin?.status === 'expired') throw new Error('二维码已过期，请重新生成');
        // The next poll starts two seconds after this answer, not after the last request, so polls
        // never overlap however slow the server is.
        timer = setTimeout(poll, pollAgainMs, id);
      } catch (failure) {
        fail(failure, '扫码失败，请重试');
      }
    }
    authApi.createScanLogin(true).then(
      made => {
        if (!current) return;
        setTicket(made);
        void poll(made.scanLogin.id);
      },
      failure => fail(failure, '二维码生成失败，请重试'),
    );
    return () => {
      current = false;
      clearTimeout(timer);
    };
  }, [open, userId, onCreated, attempt]);

  if (!open) return null;
  const footer = (
    <>
      <Button color="inherit" onClick={onClose}>
        关闭
      </Button>
      {error && (
        <Button variant="contained" onClick={() => setAttempt(count => count + 1)}>
          重新生成
        </Button>
      )}
    </>
  );
  return (
    <OverlayFrame
      title="创建新账号"
      subtitle="请用当前账号绑定的微信扫码，在小程序里完成注册。新账号与当前账号相互独立。"
      width="small"
      onClose={onClose}
      footer={footer}
    >
      <Box sx={{ display: 'grid', justifyItems: 'center', gap: 1.5, minHeight: 240, alignContent: 'center', color: uiColors.muted }}>
        {error ? (
          <Box role="alert" sx={{ color: semanticTones.error.main }}>
            {error}
          </Box>
        ) : ticket ? (
          <ScanCode image={ticket.miniProgramCode.imageDataUrl} alt="创建新账号小程序码" waiting="等待生成" />
        ) : (
          <RegionalLoading label="正在生成二维码" />
        )}
      </Box>
    </OverlayFrame>
  );
}
