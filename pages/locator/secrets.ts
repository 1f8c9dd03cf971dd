import type { ElementLocator } from '../../common/locator';
import { isSecretControl } from './controls';
import { isElement } from './paths';

/** Tracks a document's secret fields, even after the page starts showing their content. */
export function createSecrets() {
  const known = new WeakSet<Element>();
  const isSecret = (element: unknown) => {
    if (!isElement(element)) return false;
    if (isSecretControl(element)) known.add(element);
    return known.has(element);
  };
  return {
    isSecret,
    /** The locator of an element, without anything typed into a secret field. */
    withoutSecret: <Locator extends ElementLocator | null>(element: unknown, locator: Locator): Locator =>
      locator && isSecret(element) ? { ...locator, text: '', domText: '' } : locator,
  };
}
