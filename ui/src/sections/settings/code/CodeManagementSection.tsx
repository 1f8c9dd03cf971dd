/*
 * Decides which code settings tabs a user gets and shows one of them. Managers whose enterprise
 * has code access see the member and domain tabs in front of those that everyone gets. A tab's
 * content is mounted only while it is current, so member grants and domains live here and are
 * passed down. A change to the signed-in user's own grant is merged into the root's code access.
 */
import { useState } from 'react';
import { type Rights, useAppRoot } from '../../../host/root';
import { PageHeader } from '../../../kit';
import { Tabbed } from '../settingsControls';
import { AllowedDomainsTab } from './AllowedDomainsTab';
import { ApiApplicationsTab } from './ApiApplicationsTab';
import { LocalSkillLibraryPanel } from './LocalSkillLibraryPanel';
import { MemberAccessTab } from './MemberAccessTab';
import { useAllowedDomains } from './useAllowedDomains';
import { useMemberAccess } from './useMemberAccess';

const managerTabs = [
  ['members', '成员权限'],
  ['domains', 'API 安全域名'],
] as const;
const memberTabs = [
  ['applications', '应用管理'],
  ['skills', '编程技能'],
  ['mcp', 'MCP 服务'],
] as const;

/**
 * Being a manager isn't enough: missing code access counts as `disabled` and refuses as well.
 */
export const mayManageCode = ({ manager, codeAccess }: Rights): boolean =>
  manager && (codeAccess?.enterpriseMaxMode ?? 'disabled') !== 'disabled';

export function CodeManagementSection() {
  const root = useAppRoot();
  const { session, codeAccess, setCodeAccess } = root;
  const canManage = mayManageCode(root);
  const codeMode = codeAccess?.effectiveMode ?? 'disabled';
  const tabs = canManage ? [...managerTabs, ...memberTabs] : memberTabs;
  const [chosen, choose] = useState('');
  // Falls back to the default when nothing was chosen yet or the chosen tab is no longer offered.
  // A manager on `domains` who loses the right lands on `skills`.
  const tab = tabs.find(([id]) => id === chosen)?.[0] ?? (canManage ? 'members' : 'skills');
  // Held by the section, so that pending grants and loaded lists survive a change of tab.
  const access = useMemberAccess(canManage, entry => entry.userId === session.user.id && setCodeAccess({ ...codeAccess, ...entry }));
  // Told whether its tab is showing, so members without that tab pass false.
  const domains = useAllowedDomains(tab === 'domains');
  return (
    <>
      <PageHeader heading="h2" title="编程管理" />
      <Tabbed name="code" label="编程管理分类" tabs={tabs} value={tab} onChange={choose}>
        {tab === 'members' && <MemberAccessTab access={access} publishingEnabled={codeAccess?.publishingEnabled === true} />}
        {tab === 'domains' && <AllowedDomainsTab domains={domains} />}
        {tab === 'applications' && <ApiApplicationsTab />}
        {tab === 'skills' && <LocalSkillLibraryPanel kind="skill" codeMode={codeMode} />}
        {tab === 'mcp' && <LocalSkillLibraryPanel kind="mcp" codeMode={codeMode} />}
      </Tabbed>
    </>
  );
}
