/*
 * Keeps the draft of the sidebar and saves it together with what others have stored since it was
 * opened. `menu` is the draft and `opened` the state it is compared with, so the two have to be
 * renewed together. Edits pass through `change`, which marks the draft as changed; a successful
 * save replaces both states with the server's answer.
 */
import { useState } from 'react';
import { type DesktopNav, type DesktopNavConfig, enterpriseApi } from '../../../api';
import { notifyDesktopNavUpdated, orderNavEntries, withoutAlwaysShown } from '../../../host/menu/navigation';
import { type DropPlace, isEqual, moveKey, type StoredRecord, useOverStored, useSave, useUnsavedEdits } from '../../../kit';
import { toSent } from './menuItemForm';

/**
 * Picks the three parts that make up the menu, so the rights and limits of a configuration stay
 * out of the draft, and turns missing lists into empty ones.
 */
const toMenu = ({ items = [], order = [], hiddenBuiltinKeys }: Partial<DesktopNav>): DesktopNav => ({
  items,
  order,
  hiddenBuiltinKeys: withoutAlwaysShown(hiddenBuiltinKeys),
});

const keysOf = ({ items, order }: DesktopNav) => orderNavEntries(items, order).map(({ key }) => key);
/** The menu with the place of every entry, as it is saved. */
const toWholeMenu = (config: Partial<DesktopNav>): DesktopNav => {
  const menu = toMenu(config);
  return { ...menu, order: keysOf(menu) };
};

const partLabels: Partial<Record<string, string>> = { items: '自定义菜单', order: '菜单顺序', hiddenBuiltinKeys: '显示的内置菜单' };
const storedMenu = ({ items }: DesktopNav): StoredRecord<DesktopNav> => ({
  whole: true,
  // Brought to the same full form as `opened`; otherwise an order stored without some entries
  // would look like a change made by somebody else.
  read: async () => toWholeMenu(await enterpriseApi.getDesktopNav()),
  // Names a part for the user. The path ['items', id] gives the item's own name if the draft has
  // it, and otherwise the general label for the part.
  labelOf([part, id]) {
    const item = part === 'items' && items.find(item => item.id === id);
    return item ? `菜单“${item.name}”` : partLabels[part];
  },
});

/** The sidebar as the user changes it; `save` stores it on top of what others have changed meanwhile. */
export function useMenuEditing(config: DesktopNavConfig) {
  // Both states take `config` on mount only; a later configuration needs a new instance.
  const [menu, setMenu] = useState({ ...toMenu(config), changed: false });
  const [opened, setOpened] = useState(() => toWholeMenu(config));
  const entries = orderNavEntries(menu.items, menu.order);
  const keys = entries.map(({ key }) => key);
  useUnsavedEdits(menu.changed);
  // Builds on the menu of the current render, so an edit that touches several parts belongs in one
  // call.
  const change = (part: Partial<DesktopNav>) => setMenu({ ...menu, ...part, changed: true });

  const saving = useSave(
    'desktop-menu-order',
    async (menu: DesktopNav) => {
      const saved = await enterpriseApi.updateDesktopNav(menu.items.map(toSent), keysOf(menu), menu.hiddenBuiltinKeys);
      setMenu({ ...toMenu(saved), changed: false });
      setOpened(toWholeMenu(saved));
      notifyDesktopNavUpdated();
    },
    { success: '已保存', failure: '保存失败' },
  );
  const { layOver, busy: merging } = useOverStored();

  // `locked` also covers the time of merging and saving, since both end by replacing the draft and
  // would drop an edit made meanwhile.
  return {
    ...menu,
    /** All entries in their order, the built-in ones included. */
    entries,
    saving: saving.busy,
    locked: !config.canEdit || saving.busy || merging,
    change,
    move(key: string, target: string, place: DropPlace) {
      const order = moveKey(keys, key, target, place);
      // Dropping an entry where it already was does not mark the menu as changed.
      if (!isEqual(order, keys)) change({ order });
    },
    async save() {
      const typed = { items: menu.items, order: keys, hiddenBuiltinKeys: menu.hiddenBuiltinKeys };
      const merged = await layOver(opened, typed, storedMenu(typed));
      // Without a merged value nothing is sent, and the draft stays as it is.
      if (!merged) return;
      // The merged menu becomes the draft before it is sent, and `opened` moves on to the state
      // just read. If sending fails, the next attempt compares against that state and keeps what
      // was merged.
      setMenu({ ...merged.value, changed: true });
      setOpened(merged.current);
      await saving.run(merged.value);
    },
  };
}
