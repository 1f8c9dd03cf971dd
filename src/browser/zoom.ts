import type { WebContents } from 'electron';

const limits = { min: 0.25, max: 3, maxToFit: 1.6 };

/** A valid zoom factor, or undefined if the value isn't one. */
export function toZoomFactor(value: unknown): number | undefined {
  const factor = Number(value);
  return Number.isFinite(factor) && factor > 0 ? Math.min(limits.max, Math.max(limits.min, factor)) : undefined;
}

interface Options {
  /** Every page that is laid out at the recorded width while the lock holds. */
  pages(): readonly WebContents[];
  /** The zoom of a page without a lock. */
  ownZoom(page: WebContents): number;
  areaWidth(): number;
}

/** Shows pages at the user's zoom, or so that they are laid out at the width at which they were recorded. */
export function createZoom({ pages, ownZoom, areaWidth }: Options) {
  const fitted = new Set<WebContents>();
  let lockedWidth = 0;

  /** With `always`, also if the page reports this zoom already: while it navigates, the report can be that of the other document. */
  function apply(page: WebContents, always = true) {
    if (page.isDestroyed()) return;
    const width = areaWidth();
    const fits = lockedWidth > 0 && width > 0;
    const factor = fits ? Math.min(limits.maxToFit, Math.max(limits.min, width / lockedWidth)) : ownZoom(page);
    if (fits) fitted.add(page);
    if (always || Math.abs(page.getZoomFactor() - factor) > 0.001) page.setZoomFactor(factor);
  }
  const applyAll = () => {
    for (const page of pages()) apply(page, false);
  };
  return {
    /** Call after a navigation: zoom has no effect before a page's first document. */
    apply: (page: WebContents) => apply(page),
    applyAll,
    /** A width of 0 ends the lock. */
    lock(width: unknown) {
      lockedWidth = Math.max(0, Number(width) || 0);
      if (!lockedWidth) {
        for (const page of fitted) apply(page);
        fitted.clear();
      }
      applyAll();
    },
  };
}
