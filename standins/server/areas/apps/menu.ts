/*
 * Serves the desktop menu of the caller's team: reading it, replacing it, and resolving one item
 * to its target. The handlers share menuOf, which fetches the team's one stored record, so a saved
 * update is what the next read returns. Replacing goes through people.manager, while reading and
 * resolving go through people.caller.
 */
import { type DesktopNav, type DesktopNavItem, desktopMenuTable } from '../../../../common/api/apps';
import { type Caller, company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';

const maxItems = 8;
/** Defaults for the fields that the client omits when they are empty. */
const unsent = { iconKey: '', iconUrl: '', applicationKey: '', ssoProvider: '', ssoClientId: '' } satisfies Partial<DesktopNavItem>;

export function serveDesktopMenu(kit: ServerKit) {
  const people = company(kit);

  function menuOf({ team }: Caller): DesktopNav {
    // The list is named after the team, and its starting content is one menu without entries, so
    // the first element is the team's menu.
    const [menu] = kit.records.list<DesktopNav>(`desktopMenu/${team.id}`, () => [{ items: [], order: [], hiddenBuiltinKeys: [] }]);
    return menu;
  }

  kit.serve(desktopMenuTable, {
    getDesktopNav(call) {
      const caller = people.caller(call);
      return { ...menuOf(caller), canEdit: caller.isManager, ssoAvailable: false, qiwuSsoAvailable: true, maxItems };
    },
    updateDesktopNav(call) {
      const caller = people.manager(call);
      // An update replaces the whole menu: a missing body or field counts as an empty list and
      // clears what was stored.
      const { items = [], order = [], hiddenBuiltinKeys = [] } = call.body ?? {};
      if (items.length > maxItems) throw new Refusal(400, `最多添加 ${maxItems} 个自定义菜单`, 'TOO_MANY_ITEMS');
      if (items.some(item => item.targetType !== 'application' && !/^https?:\/\//i.test(item.url)))
        throw new Refusal(400, '请输入以 http:// 或 https:// 开头的网址', 'INVALID_URL');
      // Both checks come first, so a refused update leaves the menu unchanged. The defaults are
      // spread before the item, so whatever the client sent wins.
      Object.assign(menuOf(caller), { items: items.map(item => ({ ...unsent, ...item })), order, hiddenBuiltinKeys });
      kit.records.save();
      return menuOf(caller);
    },
    resolveDesktopNavTarget(call) {
      // A disabled item gets the same 404 as an unknown id.
      const item = menuOf(people.caller(call)).items.find(entry => entry.id === call.params.itemId && entry.enabled);
      if (!item) throw new Refusal(404, '菜单不存在或已停用', 'NOT_FOUND');
      return { url: item.url, hideSiteNav: item.hideSiteNav, hideRules: item.hideRules };
    },
  });
}
