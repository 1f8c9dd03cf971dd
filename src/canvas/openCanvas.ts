import { type CanvasDeps, createCanvas } from './canvas';
import { createCanvasContext } from './canvasContext';
import { createFederatedLogin } from './federatedLogin';
import { createOpening } from './opening';
import { createRefresh } from './refresh';
import { createServiceRuns } from './serviceRuns';
import { createTabs } from './tabs';
import { createTerminals } from './terminals';

/** One application's preview: its window with tabs, terminals and the servers that it runs. */
export function createOpenCanvas(key: string, deps: CanvasDeps, onClosed: () => void) {
  const canvas = createCanvas(createCanvasContext(key), deps);
  const runs = createServiceRuns(canvas);
  const login = createFederatedLogin(canvas);
  const refresh = createRefresh(canvas, { runs, login });
  const tabs = createTabs(canvas, refresh);
  const terminals = createTerminals(canvas);
  const opening = createOpening(canvas, { tabs, terminals, runs, login, refresh, onClosed });
  return {
    ...canvas,
    ...tabs,
    ...terminals,
    ...opening,
    refreshCanvasTab: refresh.refreshCanvasTab,
    stopPreview: runs.stopPreview,
    /** Also ends the shells: they may be running servers that the user started. */
    stopAll() {
      terminals.destroyCanvasTerminals();
      runs.stopPreview();
      canvas.pushState();
    },
  };
}
export type OpenCanvas = ReturnType<typeof createOpenCanvas>;
