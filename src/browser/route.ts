import type { WebContents } from 'electron';

/** Redirects automation to a page in another window: that of a browser task or of an element inspection. */
export function createRoute({ onChange, isUserLooking }: { onChange(): void; isUserLooking(): boolean }) {
  let routed: { page: WebContents; isOver: boolean } | undefined;

  /** If a page is given, ends the route only if it still points to that page. */
  function end(page?: WebContents) {
    if (!routed || (page && routed.page !== page)) return;
    routed = undefined;
    onChange();
  }

  return {
    end,
    page: () => (routed?.page.isDestroyed() ? undefined : routed?.page),
    leadTo(page: WebContents) {
      routed = { page, isOver: false };
      onChange();
    },
    /** Marks the task as finished. Its page remains the automation target until the user views a page in the main window. */
    markOver(page: WebContents) {
      if (routed?.page !== page) return;
      routed.isOver = true;
      if (isUserLooking()) end();
    },
    dropIfOver() {
      if (routed?.isOver) routed = undefined;
    },
  };
}
