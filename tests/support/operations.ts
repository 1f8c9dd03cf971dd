import { join } from 'node:path';
import type { Page } from 'playwright';
import type { PageOperation, StepLocator } from '../../common/skill/pageOperations';
import { bundleModule } from './bundle';

/** Runs an operation in a page, as the skill runner does. */
export async function ask(page: Page, operation: PageOperation): Promise<Record<string, unknown>> {
  const library = await bundleModule(join(import.meta.dirname, '../../pages/operations/index.ts'), 'operations');
  return page.evaluate(`(() => { ${library}; return operations.runOperation(${JSON.stringify(operation)}) })()`);
}

/** A list whose rows have the same button. */
export const list = ['甲', '乙', '丙']
  .map((name, n) => `<div id="row-${n}" class="row"><span>主播${name}</span><span>操作</span><button id="b${n}">领取</button></div>`)
  .join('');
/** What was recorded of one of these buttons. */
export const claim: StepLocator = { tag: 'button', role: 'button', domText: '领取' };
