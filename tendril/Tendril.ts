import { assertModel } from './model/LLM';
import { PageController } from './PageController';
import { Panel } from './panel/Panel';
import { TendrilCore } from './TendrilCore';
import type { TendrilConfig } from './types';

/** The agent as a page uses it: the loop with its own page controller and panel. */
export class Tendril extends TendrilCore {
  readonly panel: Panel;

  constructor(config: TendrilConfig) {
    super({ ...config, pageController: createController(config) });
    this.panel = new Panel(this, { language: config.language, promptForNextTask: config.promptForNextTask });
  }
}

/** Validate the configuration first, so that an invalid one leaves no mask in the page. */
function createController(config: TendrilConfig): PageController {
  assertModel(config);
  return new PageController({ ...config, enableMask: config.enableMask ?? true });
}
