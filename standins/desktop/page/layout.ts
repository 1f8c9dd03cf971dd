import type { Size } from 'electron';
import type { DevtoolsSession } from '../chromium/devtools';

/** A page's layout size. Zoom is emulated as a smaller layout with a higher pixel ratio, so the picture keeps the view's size. */
export class PageLayout {
  size: Size = { width: 800, height: 600 };
  zoom = 1;
  #session?: DevtoolsSession;

  attach(session: DevtoolsSession) {
    this.#session = session;
    this.apply();
  }
  setSize(size: Size) {
    if (size.width === this.size.width && size.height === this.size.height) return;
    this.size = size;
    this.apply();
  }
  setZoom(factor: number) {
    if (!(factor > 0)) throw new Error("'zoomFactor' must be a double greater than 0.0");
    if (factor === this.zoom) return;
    this.zoom = factor;
    this.apply();
  }
  apply() {
    this.#session?.trySend('Emulation.setDeviceMetricsOverride', {
      width: Math.round(this.size.width / this.zoom),
      height: Math.round(this.size.height / this.zoom),
      deviceScaleFactor: this.zoom,
      mobile: false,
    });
  }
}
