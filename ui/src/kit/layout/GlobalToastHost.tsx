import Snackbar from '@mui/material/Snackbar';
import { useLayoutEffect, useState } from 'react';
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
      setQueue(items => [...items, { id, message, level }]);
    });
  }, []);

  const [shown] = queue;
  // Removes only the shown toast: a click and the timeout may both fire.
  const close = () => setQueue(items => items.filter(item => item.id !== shown.id));
  return shown && <Toast key={shown.id} toast={shown} onClose={close} />;
}

const margin = 24;
/** Space for two lines of text. */
const usualHeight = 72;

/** The lowest position in the corner that doesn't cover the buttons of a form on the page. */
function freeBottom(): number {
  const tops = [...document.querySelectorAll('[data-form-footer]')].flatMap(footer => {
    const { top, bottom, height } = footer.getBoundingClientRect();
    const isInTheWay = height > 0 && top < innerHeight - margin && bottom > innerHeight - margin - usualHeight;
    return isInTheWay ? innerHeight - top + 8 : [];
  });
  return Math.max(margin, ...tops);
}

function Toast({ toast: { message, level }, onClose: close }: { toast: ToastItem; onClose(): void }) {
  const [bottom] = useState(freeBottom);
  const success = level === 'success';
  return (
    <Snackbar
      open
      autoHideDuration={toastDurations[level]}
      onClose={close}
      anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
      sx={{
        zIndex: toastLayer,
        left: 'auto',
        right: { xs: 16, sm: 24 },
        bottom: { xs: bottom === margin ? 16 : bottom, sm: bottom },
        maxWidth: 'calc(100vw - 32px)',
        // Dialogs and drawers have their buttons in that corner, and a toast must not cover them.
        'body:has([data-overlay-footer], [data-side-drawer-footer]) &': { bottom: 84 },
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
