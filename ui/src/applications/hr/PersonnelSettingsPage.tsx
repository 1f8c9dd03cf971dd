/*
 * Shows the settings of the HR application, which consist of a single tab for account permissions.
 * The page supplies the frame and the tab; the panel below it gets its texts, its menu choices and
 * the calls that load, save and remove members. The menus are derived from the module list, so a
 * new module appears here without further work.
 */
import { enterpriseApi } from '../../api';
import { MemberMenuPanel, type MemberMenuTexts, ModulePage, PersonnelTabs, Tab } from '../../kit';
import { personnelModules } from './personnelModules';

/**
 * The tab and its panel refer to each other by these ids, so they have to be unique in the page.
 */
const tabId = 'personnel-settings-account-permissions-tab';
const panelId = 'personnel-settings-account-permissions-panel';

export function PersonnelSettingsPage() {
  return (
    <ModulePage
      data-personnel-settings-page=""
      title="应用设置"
      description="管理人事管理应用的账号和使用权限。"
      tabs={
        <PersonnelTabs aria-label="人事应用设置" value="account-permissions">
          <Tab value="account-permissions" label="账号权限" id={tabId} aria-controls={panelId} />
        </PersonnelTabs>
      }
    >
      <div role="tabpanel" id={panelId} aria-labelledby={tabId}>
        <PersonnelPermissionPage />
      </div>
    </ModulePage>
  );
}

/**
 * The settings module is left out and so can't be granted as a menu. The module id serves as the
 * menu key.
 */
const menus = personnelModules
  .filter(module => module.id !== 'settings')
  .map(({ id, label, description }) => ({ key: id, label, hint: description }));

const texts: MemberMenuTexts = {
  note: '团队负责人和管理员默认拥有全部权限，无需在此添加。配置完成后，PC 与小程序会同步只展示该成员已授权的人事菜单。',
  emptyHint: '添加成员并选择其可以使用的人事菜单。',
  loadFailed: '人事账号权限加载失败',
  menusNote: '权限变化会同时作用于 PC 和小程序入口。',
  tickMenu: '请至少选择一个人事菜单',
  alreadyListed: '该成员已在使用成员列表中，请直接设置权限',
  removeQuestion: '确定移除“{name}”的人事管理权限吗？',
  removed: '已移除使用成员',
};

/** Who may use the HR application, and which of its menus. */
function PersonnelPermissionPage() {
  // The server sends only the members, and the menus are added to its answer here. An answer
  // without a member list counts as an empty one.
  return (
    <MemberMenuPanel
      name="hr-members"
      texts={texts}
      refusal="error"
      load={() => enterpriseApi.listHrApplicationMembers().then(({ members = [] }) => ({ members, menus }))}
      save={member => enterpriseApi.saveHrApplicationMember(member)}
      remove={member => enterpriseApi.removeHrApplicationMember(member.id)}
    />
  );
}
