import type { WebContents } from 'electron';

/** Leads automation to a page in another window: that of a browser task, or of an element inspection. */
export function createRoute({ onChange, isUserLooking }: { onChange(): void; isUserLooking(): boolean }) {
  let routed: { page: WebContents; isOver: boolean } | undefined;

  /** With a page given only if automation is still led there. */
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
    /** The task is over. Its page stays the one that is meant until the user looks at a page of the main window. */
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
