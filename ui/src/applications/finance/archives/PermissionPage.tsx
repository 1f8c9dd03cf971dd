/*
 * Lets an administrator choose which finance menus each member may see, by feeding the shared
 * MemberMenuPanel. The menus come from the app's own menu definition, and just the members are
 * fetched.
 */
import { financeAccessApi } from '../../../api';
import { MemberMenuPanel, type MemberMenuTexts } from '../../../kit';
import { financeMenuGroups, financeSettingsTabs } from '../financeMenus';

const texts: MemberMenuTexts = {
  note: '团队负责人与管理员默认拥有全部菜单，无需在此添加。未添加的普通成员打开财务应用会直接提示暂无权限。',
  emptyHint: '添加成员后勾选菜单，他们才能看到对应功能。管理员无需添加，默认拥有全部菜单。',
  removeQuestion: '确定移除该成员的财务权限？',
};

const settingsHint = `含${financeSettingsTabs.map(tab => tab.label).join('、')}`;
/**
 * Flattens the menu groups into one list in which each item remembers its group title. The
 * settings item gets a hint naming its tabs, joined by 、, in place of its own.
 */
const menus = financeMenuGroups.flatMap(({ title, items }) =>
  items.map(({ key, label, hint }) => ({ key, label, group: title, hint: key === 'settings' ? settingsHint : hint })),
);

export function PermissionPage() {
  return (
    <MemberMenuPanel
      name="finance-members"
      failureInQuestion
      texts={texts}
      load={async () => ({ members: await financeAccessApi.list(), menus })}
      save={member => financeAccessApi.save(member)}
      remove={member => financeAccessApi.remove(member.id)}
    />
  );
}
