export type ToastLevel = 'info' | 'success' | 'warning' | 'error';
type ToastSink = (message: string, level: ToastLevel) => void;

/** Receives toasts while no host is mounted. */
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
