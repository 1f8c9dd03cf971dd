import type { DesktopNavItem } from '../../api';
import { builtinSections } from '../sections';
import type { NavIconType } from './navIcons';

/** One entry of the rail. `id` is the section that it opens. */
export interface SidebarItem {
  id: string;
  label: string;
  /** The icon of a built-in section; the next two fields are for entries that the team has added. */
  icon?: NavIconType;
  iconKey?: string;
  iconUrl?: string;
}

export interface NavEntry {
  /** The key in stored menus: `builtin:` plus the section, or `custom:` plus the item. */
  key: string;
  item: SidebarItem;
}

/** The entry that leads to the menu's own settings. It is shown even if a stored menu hides it. */
export const alwaysShownKey = 'builtin:settings';
export const withoutAlwaysShown = (hiddenKeys: string[] = []): string[] => hiddenKeys.filter(key => key !== alwaysShownKey);

const navUpdatedEvent = 'qiwu:desktop-nav-updated';

/** Notifies the page that the team's menu has changed. */
export const notifyDesktopNavUpdated = (): void => void window.dispatchEvent(new Event(navUpdatedEvent));

export function onDesktopNavUpdated(callback: () => void): () => void {
  window.addEventListener(navUpdatedEvent, callback);
  return () => window.removeEventListener(navUpdatedEvent, callback);
}

/** Inserts these two sections at their default positions into menus stored before they existed. */
export function normalizeNavOrder(order: readonly string[]): string[] {
  const repaired = [...order];
  const insert = (key: string, neighbour: string, offset: number) => {
    const place = repaired.indexOf(neighbour);
    if (place >= 0 && !repaired.includes(key)) repaired.splice(place + offset, 0, key);
  };
  insert('builtin:code', 'builtin:apps', 0);
  insert('builtin:browser', 'builtin:code', 1);
  return repaired;
}

/** All entries in the stored order; those that it doesn't name come last. */
export function orderNavEntries(customItems: readonly DesktopNavItem[], order: readonly string[]): NavEntry[] {
  const entries: NavEntry[] = [
    ...builtinSections.map(({ id, label, icon }) => ({ key: `builtin:${id}`, item: { id, label, icon } })),
    ...customItems.map(({ id, name, iconKey, iconUrl }) => ({
      key: `custom:${id}`,
      item: { id: `custom:${id}`, label: name, iconKey, iconUrl },
    })),
  ];
  const named = [...new Set(normalizeNavOrder(order))].flatMap(key => entries.find(entry => entry.key === key) ?? []);
  return [...named, ...entries.filter(entry => !named.includes(entry))];
}
