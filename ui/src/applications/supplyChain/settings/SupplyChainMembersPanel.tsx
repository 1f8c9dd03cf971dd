/*
 * Connects the shared member and menu panel to the supply chain permissions: it supplies the
 * texts, loads members and menus in the panel's shape, and passes changes to the API.
 */
import { supplyChainApi } from '../../../api/supplyChain';
import { MemberMenuPanel, type MemberMenuTexts } from '../../../kit';

const texts: MemberMenuTexts = {
  note: '企业负责人与管理员默认拥有全部菜单，无需在此添加。未添加任何成员时全公司都能使用； 一旦添加了第一个成员，未添加的普通成员打开供应链应用会直接提示暂无权限。',
  emptyHint: '添加成员后勾选菜单，他们才能看到对应功能。管理员无需添加，默认拥有全部菜单。',
  loadFailed: '加载使用权限失败',
  removeQuestion: '确定移除该成员的供应链权限？',
};

/**
 * The panel wants an `id` for each member; the user id serves as both, and saving and removing go
 * by `userId`.
 */
async function load() {
  const { members, menus } = await supplyChainApi.getSupplyChainPermissions();
  return {
    members: members.map(({ userId, name, menuKeys }) => ({ id: userId, userId, displayName: name, menuKeys })),
    menus: menus.map(({ key, name, group }) => ({ key, label: name, group })),
  };
}

export function SupplyChainMembersPanel() {
  return (
    <MemberMenuPanel
      name="supply-chain-members"
      texts={texts}
      startTicked
      load={load}
      save={({ userId, menuKeys }) => supplyChainApi.saveSupplyChainMemberMenus(userId, menuKeys)}
      remove={({ userId }) => supplyChainApi.removeSupplyChainMember(userId)}
    />
  );
}
