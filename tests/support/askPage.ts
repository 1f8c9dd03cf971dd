/*
 * Bundles the page operations, evaluates that bundle inside the page and returns what runOperation
 * gives for one operation, which travels as JSON text within the script.
 */
import { join } from 'node:path';
import type { Page } from 'playwright';
import type { PageOperation } from '../../common/skill/pageOperations';
import { bundleModule } from './bundle';

/** Runs one operation in a page, as the runner does. */
export async function ask(page: Page, operation: PageOperation): Promise<Record<string, unknown>> {
  const library = await bundleModule(join(__dirname, '../../pages/operations/index.ts'), 'operations');
  return page.evaluate(`(() => { ${library}; return operations.runOperation(${JSON.stringify(operation)}) })()`);
}
