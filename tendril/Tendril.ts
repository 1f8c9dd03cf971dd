import { PageController } from './PageController';
import { Panel } from './panel/Panel';
import { TendrilCore } from './TendrilCore';
import type { TendrilConfig } from './types';

/** The agent as a page gets it: the loop with its own hold on the page and its own panel. */
export class Tendril extends TendrilCore {
  readonly panel: Panel;

  constructor(config: TendrilConfig) {
    super({ ...config, pageController: new PageController({ ...config, enableMask: config.enableMask ?? true }) });
    this.panel = new Panel(this, { language: config.language, promptForNextTask: config.promptForNextTask });
  }
}
