import { assertModel } from './model/LLM';
import { PageController } from './PageController';
import { Panel } from './panel/Panel';
import { TendrilCore } from './TendrilCore';
import type { TendrilConfig } from './types';

/** The agent as a page gets it: the loop with its own hold on the page and its own panel. */
export class Tendril extends TendrilCore {
  readonly panel: Panel;

  constructor(config: TendrilConfig) {
    super({ ...config, pageController: createController(config) });
    this.panel = new Panel(this, { language: config.language, promptForNextTask: config.promptForNextTask });
  }
}

/** A refused configuration must not leave a mask in the page, so it is refused before there is one. */
function createController(config: TendrilConfig): PageController {
  assertModel(config);
  return new PageController({ ...config, enableMask: config.enableMask ?? true });
}
