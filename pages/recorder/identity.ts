import { applyAnchors, recorderDialect } from '../locator';
import { distinctionOf } from './distinction';
import type { RecorderSession } from './session';
import { searchFor, twinsOf } from './twins';

export interface Identity {
  twins: Element[];
  /** The element, or its replacement after the page has drawn it anew; undefined if that can't be told. */
  find(): Element | undefined;
}

/** What identifies an element for as long as the user is asked about it: the name of its record, else its position. */
export function identityOf(element: Element, session: Pick<RecorderSession, 'locate' | 'isSearched'>): Identity {
  const locator = session.locate(element);
  const twins = twinsOf(element, locator);
  const { anchors } = distinctionOf(element, twins, session);
  const alike = applyAnchors(twins.length ? twins : [element], anchors, recorderDialect);
  const place = alike.indexOf(element);
  const search = locator ? searchFor(element, locator) : () => [];
  return {
    twins,
    find() {
      // The page may have reused the element for another record.
      if (element.isConnected && applyAnchors([element], anchors, recorderDialect).length) return element;
      const found = applyAnchors(search(), anchors, recorderDialect);
      return found.length === alike.length ? found[place] : undefined;
    },
  };
}
