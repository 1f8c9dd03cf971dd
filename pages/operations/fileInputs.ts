import type { PageOperations } from '../../common/skill/pageOperations';
import { withRoot } from '../locator';
import { fileInputOpenedBy } from '../tab/fileChooserGuard';
import { leaveFilledField } from './leaveFilledField';
import { press } from './pointer';
import { notPicked, pickIn, rootFor } from './target';

const fileInput = 'input[type="file" i]';

/** The file input that an element is, holds, labels or opens when it is clicked. */
function fileInputOf(element: Element): HTMLInputElement | undefined {
  if (element.matches(fileInput)) return element as HTMLInputElement;
  const control = element.closest('label')?.control;
  const near = element.querySelector<HTMLInputElement>(fileInput) ?? (control?.matches(fileInput) && (control as HTMLInputElement));
  if (near) return near;
  leaveFilledField(element); // else the click would come too late
  return fileInputOpenedBy(() => press(element));
}

/** Pages often hide their file inputs, so one that the locator identifies exactly doesn't have to be visible. */
function unseenFileInput(operation: PageOperations['markFileInput'][0]): HTMLInputElement | undefined {
  const { locator } = operation;
  const root = rootFor(operation);
  for (const { css } of locator ? [locator, ...(locator.fallbacks ?? [])] : []) {
    const inputs = css && root ? withRoot(root, css).filter(element => element.matches(fileInput)) : [];
    if (inputs.length === 1) return inputs[0] as HTMLInputElement;
  }
  return undefined;
}

/** Marks a file input so that files can be set from outside the page. */
export function markFileInput(operation: PageOperations['markFileInput'][0]): PageOperations['markFileInput'][1] {
  const target = pickIn(operation);
  const input = target.status === 'hit' ? fileInputOf(target.element) : unseenFileInput(operation);
  if (!input) return target.status === 'hit' ? { status: 'miss', reason: 'not-file-input' } : notPicked(target);
  if (!input.isConnected) {
    // Scripts may open inputs that are not in the document; attach it so that it can be found.
    input.hidden = true;
    document.body.append(input);
  }
  const mark = `qiwu-upload-${Date.now()}-${Math.random().toString(16).slice(2)}`;
  input.setAttribute('data-qiwu-upload', mark);
  return { status: 'ok', selector: `[data-qiwu-upload="${mark}"]` };
}
