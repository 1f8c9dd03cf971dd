/** Pages show no more of it. */
const maxTextLength = 2000;
const intervalMs = 250;

/**
 * Passes on output that isn't an event, such as a build log. While a lot of it arrives, only the newest text is reported, a few times a
 * second, so that it can't block the application.
 */
export function createPlainOutput(report: (text: string) => void) {
  let newest: string | undefined;
  let timer: NodeJS.Timeout | undefined;

  function flush() {
    clearTimeout(timer);
    timer = undefined;
    if (newest === undefined) return;
    report(newest);
    newest = undefined;
    timer = setTimeout(flush, intervalMs).unref();
  }

  return {
    add(text: string) {
      newest = text.slice(-maxTextLength);
      if (!timer) flush();
    },
    /** Reports the last text at once. */
    end() {
      flush();
      clearTimeout(timer);
    },
  };
}
