/*
 * Gives administrators the screen on which members receive or lose legal menus. It keeps no state:
 * it passes MemberMenuPanel the wording and three API calls, and the panel runs them to load, save
 * and remove members.
 */
import { enterpriseApi } from '../../api';
import { MemberMenuPanel, PersonnelTabs, Tab } from '../../kit';
import { LegalPage } from './LegalPage';
import { legalMenuOptions } from './legalMenus';

/**
 * The {name} in removeQuestion is literal text, not a template expression, so it reaches the panel
 * as written.
 */
const texts = {
  note: '团队负责人和管理员默认拥有全部菜单，无需在此添加。其他成员只会看到已授权的法务菜单。',
  emptyHint: '添加成员后，为其分配可使用的法务菜单。',
  dialogNote: '成员仅能使用已勾选的法务模块。',
  menusNote: '勾选后，成员可进入相应模块并查看、维护对应数据。',
  submit: '保存',
  tickMenu: '请至少选择一个法务菜单',
  alreadyListed: '该成员已添加，请直接设置权限',
  removeQuestion: '确定移除“{name}”的法务合规中心权限吗？',
  removed: '已移除使用成员',
};

/**
 * The menus come from the constant legalMenuOptions, not from the server; load joins them to the
 * members so that the panel gets both in one answer.
 */
export function LegalComplianceSettingsPage() {
  return (
    <LegalPage
      title="应用设置"
      subtitle="管理法务合规中心的使用成员与菜单权限。"
      tabs={
        <PersonnelTabs value="account">
          <Tab value="account" label="账号权限" />
        </PersonnelTabs>
      }
    >
      <MemberMenuPanel
        name="legal-members"
        texts={texts}
        load={() => enterpriseApi.listLegalComplianceMembers().then(({ members }) => ({ members, menus: legalMenuOptions }))}
        save={member => enterpriseApi.saveLegalComplianceMember(member)}
        remove={member => enterpriseApi.removeLegalComplianceMember(member.id)}
      />
    </LegalPage>
  );
}
