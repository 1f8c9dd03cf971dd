/*
 * Offers two tabs for signing in and passes the session from either to the same callback. The scan
 * tab is shown first, and the password form's register button leads back to it, because new
 * accounts are made by scanning.
 */
import { useState } from 'react';
import type { EnterpriseSession } from '../../api';
import { Box, Tab, Tabs } from '../../kit';
import { PasswordSignIn } from './PasswordSignIn';
import { ScanSignIn, useScanSignIn } from './ScanSignIn';

/** A mini-program code, or phone number and password. */
export function SignInWays({ onAuthenticated }: { onAuthenticated(session: EnterpriseSession): void }) {
  const [tab, setTab] = useState<'scan' | 'password'>('scan');
  // Called here and not inside the panel, so that the code survives a visit to the other tab.
  // Polling pauses meanwhile.
  const scan = useScanSignIn(tab === 'scan', onAuthenticated);
  return (
    <>
      <Tabs value={tab} onChange={(_event, next) => setTab(next)} variant="fullWidth" aria-label="登录方式">
        <Tab value="scan" label="微信登录 / 注册" id="sign-in-scan" aria-controls="sign-in-panel" />
        <Tab value="password" label="账号登录" id="sign-in-password" aria-controls="sign-in-panel" />
      </Tabs>
      <Box role="tabpanel" id="sign-in-panel" aria-labelledby={`sign-in-${tab}`}>
        {tab === 'scan' ? <ScanSignIn {...scan} /> : <PasswordSignIn onAuthenticated={onAuthenticated} onRegister={() => setTab('scan')} />}
      </Box>
    </>
  );
}
