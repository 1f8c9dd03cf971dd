/*
 * Lays out the full-page sign-in screen: a centred card with the brand, an optional connection
 * warning and the ways to sign in. It holds no state of its own; a session obtained by the sign-in
 * component goes straight to the caller's callback. The warning appears only if the caller passes
 * a retry function, and signing in stays possible below it.
 */
import logo from '../../../../assets/icon.svg';
import type { EnterpriseSession } from '../../api';
import { WindowControls } from '../../host/WindowControls';
import { Box, Button, hasTitleBar, isDesktop, NoticeAlert, radii, uiColors } from '../../kit';
import { BrandWordmark } from '../shell/BrandWordmark';
import { SignInWays } from './SignInWays';

interface LoginPageProps {
  onAuthenticated(session: EnterpriseSession): void;
  /** Set when the stored sign-in could not be verified; retries the check. */
  onRetry?(): void;
}

/** Shown while nobody is signed in: a mini-program code or phone number and password. */
export function LoginPage({ onAuthenticated, onRetry }: LoginPageProps) {
  // On the desktop this element scrolls itself, so it needs a fixed height: 100vh, less 32px if
  // there is a title bar. In a browser it has only a minimum height and grows with its content. A
  // desktop window without a title bar gets a fixed 40px strip on top for dragging it and for the
  // window controls. On narrow screens inputs use 16px text, because iOS Safari zooms into a
  // focused field with smaller text.
  return (
    <Box
      component="main"
      data-document-scrolls={isDesktop ? undefined : ''}
      sx={{
        position: 'relative',
        display: 'grid',
        placeItems: 'center',
        flex: 1,
        minWidth: 0,
        ...(isDesktop ? { height: hasTitleBar ? 'calc(100vh - 32px)' : '100vh', overflowY: 'auto' } : { minHeight: '100vh' }),
        px: 2,
        py: 6,
        backgroundColor: uiColors.canvas,
      }}
    >
      {isDesktop && !hasTitleBar && (
        <Box
          sx={{
            position: 'fixed',
            inset: '0 0 auto',
            display: 'flex',
            alignItems: 'center',
            height: 40,
            px: 1.5,
            WebkitAppRegion: 'drag',
          }}
        >
          <WindowControls />
        </Box>
      )}
      <Box
        data-sign-in-card=""
        sx={{
          display: 'grid',
          gap: 2.5,
          width: '100%',
          maxWidth: 400,
          p: { xs: 2.5, sm: 4 },
          border: `1px solid ${uiColors.border}`,
          borderRadius: `${radii.overlay}px`,
          backgroundColor: uiColors.surface,
          '@media (max-width: 599px)': { '& .MuiButton-root': { minHeight: 48 }, '& input': { fontSize: 16 } },
        }}
      >
        <Box sx={{ display: 'grid', justifyItems: 'center', gap: 1 }}>
          <Box component="img" src={logo} alt="栖梧AI" sx={{ width: 52, height: 52 }} />
          <Box component="h1" sx={{ m: 0, lineHeight: 1.3 }}>
            <BrandWordmark size={22} />
          </Box>
        </Box>
        {onRetry && (
          <NoticeAlert
            severity="warning"
            action={
              <Button size="small" color="inherit" onClick={onRetry}>
                立即重试
              </Button>
            }
          >
            暂时连接不上服务器。你的登录仍然有效，连接恢复后会自动进入。
          </NoticeAlert>
        )}
        <SignInWays onAuthenticated={onAuthenticated} />
      </Box>
    </Box>
  );
}
