import { useState } from 'react';
import type { EnterpriseSession } from '../../api';
import { Box, Button, Dialog, fontSizes, NoticeAlert, uiColors } from '../../kit';
import { SignInWays } from './SignInWays';

/** Shown above the open page when its sign-in has expired. `onAuthenticated` resolves to false if the user wants to keep the page instead. */
export function SignInAgain({ onAuthenticated }: { onAuthenticated(session: EnterpriseSession): Promise<boolean> }) {
  const [attempt, setAttempt] = useState(0);
  return (
    <Dialog open fullWidth maxWidth="xs" aria-labelledby="sign-in-again">
      <Box sx={{ display: 'grid', gap: 2, p: { xs: 2.5, sm: 4 } }}>
        <Box>
          <Box component="h2" id="sign-in-again" sx={{ m: 0, fontSize: fontSizes.heading, fontWeight: 600, color: uiColors.textStrong }}>
            登录已失效，请重新登录
          </Box>
          <Box sx={{ mt: 0.5, color: uiColors.muted }}>登录后会继续刚才的操作，页面上填写的内容都还在。</Box>
        </Box>
        <SignInWays
          key={attempt}
          onAuthenticated={async session => {
            if (!(await onAuthenticated(session))) setAttempt(attempt + 1);
          }}
        />
      </Box>
    </Dialog>
  );
}

/** Shown when another account or team has signed in in another tab: nothing typed here may be stored under it. */
export function ReplacedSignIn({ by }: { by: EnterpriseSession }) {
  return (
    <NoticeAlert
      severity="warning"
      colorMode="semantic"
      action={
        <Button color="inherit" onClick={() => location.reload()}>
          重新加载
        </Button>
      }
      sx={{ position: 'fixed', top: 12, left: '50%', transform: 'translateX(-50%)', zIndex: 'tooltip', width: 'min(640px, 92vw)' }}
    >
      {`另一个标签页已换成${by.user.displayName}（${by.enterpriseName}）登录。为了不把内容存错地方，本页不再保存；需要的内容请先复制，再重新加载。`}
    </NoticeAlert>
  );
}
