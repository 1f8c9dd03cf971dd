export type ToastLevel = 'info' | 'success' | 'warning' | 'error';
export type ToastSink = (message: string, level: ToastLevel) => void;

/** Where toasts go while no host is on screen. */
let sink: ToastSink = (message, level) => (level === 'error' ? console.error : console.log)('[toast]', message);

/** Short reports in the corner of the window, shown by `GlobalToastHost`. */
export const toast = {
  info: (message: string): void => sink(message, 'info'),
  success: (message: string): void => sink(message, 'success'),
  warning: (message: string): void => sink(message, 'warning'),
  error: (message: string): void => sink(message, 'error'),
};

export function setToastSink(next: ToastSink): void {
  sink = next;
}

/** The same four calls, for pages that import them under this name. */
export const toastFacade = {
  success: (message: string): void => toast.success(message),
  error: (message: string): void => toast.error(message),
  info: (message: string): void => toast.info(message),
  warning: (message: string): void => toast.warning(message),
};
export const useToast = () => toastFacade;
