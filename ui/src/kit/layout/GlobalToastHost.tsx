import Snackbar from '@mui/material/Snackbar';
import type { Theme } from '@mui/material/styles';
import useMediaQuery from '@mui/material/useMediaQuery';
import { useEffect, useEffectEvent, useLayoutEffect, useState } from 'react';
import { useFreeCorner } from './freeCorner';
import { NoticeAlert } from './NoticeAlert';
import { setToastSink, type ToastLevel } from './toast';

interface ToastItem {
  id: number;
  message: string;
  level: ToastLevel;
}

const toastDurations: Record<ToastLevel, number> = { success: 2800, info: 2800, warning: 2800, error: 4500 };
/** Above dialogs, drawers and menus. */
const toastLayer = 2000;

/** Shows toasts one after another in the corner of the window; one for each window. */
export function GlobalToastHost() {
  const [queue, setQueue] = useState<ToastItem[]>([]);
  // A layout effect, so that the host is registered before anything on the page can show a toast.
  useLayoutEffect(() => {
    let last = 0;
    setToastSink((text, level) => {
      const message = text?.trim();
      if (!message) return;
      const id = ++last;
      const isSame = (item: ToastItem) => item.message === message && item.level === level;
      // A batch of equal outcomes would otherwise keep reporting long after it has ended.
      setQueue(items => (items.slice(1).some(isSame) ? items : withToast(items, { id, message, level })));
    });
  }, []);

  const [shown] = queue;
  // Removes only the shown toast: a click and the timeout may both fire.
  const close = () => setQueue(items => items.filter(item => item.id !== shown.id));
  return shown && <Toast key={shown.id} toast={shown} onClose={close} />;
}

/** A failure doesn't wait for the successes of a quick series: it says why something has come back to the user. */
function withToast(queue: ToastItem[], added: ToastItem): ToastItem[] {
  const before = added.level === 'error' ? queue.findLastIndex(({ level }, index) => index === 0 || level === 'error') + 1 : queue.length;
  return queue.toSpliced(before, 0, added);
}

function Toast({ toast: { message, level }, onClose: close }: { toast: ToastItem; onClose(): void }) {
  const [piece, bottom] = useFreeCorner(useMediaQuery((theme: Theme) => theme.breakpoints.up('sm')) ? 24 : 16);
  // The snackbar's own timer stands still under the pointer, which may only rest where the toast has appeared, while others wait.
  const onTimeOut = useEffectEvent(close);
  useEffect(() => {
    const timer = setTimeout(onTimeOut, toastDurations[level]);
    return () => clearTimeout(timer);
  }, [level]);
  const success = level === 'success';
  return (
    <Snackbar
      ref={piece}
      open
      onClose={close}
      anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
      sx={{
        zIndex: toastLayer,
        left: 'auto',
        right: { xs: 16, sm: 24 },
        bottom: { xs: bottom, sm: bottom },
        maxWidth: 'calc(100vw - 32px)',
        // What lies below a toast can still be clicked.
        pointerEvents: 'none',
        '& button': { pointerEvents: 'auto' },
      }}
    >
      <NoticeAlert
        data-global-toast={level}
        severity={level}
        colorMode={success ? 'semantic' : 'neutral'}
        onClose={close}
        closeText="关闭"
        sx={{
          alignItems: 'center',
          minWidth: { sm: 280 },
          maxWidth: 440,
          fontWeight: 700,
          overflowWrap: 'break-word',
          boxShadow: success ? '0 12px 30px rgba(21, 122, 88, 0.14)' : '0 12px 32px rgba(15, 23, 42, 0.2)',
          '& .MuiAlert-action': { alignItems: 'center', paddingTop: 0 },
        }}
      >
        {message}
      </NoticeAlert>
    </Snackbar>
  );
}
