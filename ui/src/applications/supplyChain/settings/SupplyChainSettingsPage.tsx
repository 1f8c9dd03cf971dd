/*
 * Shows the supply chain settings as tabs, with the description and panel of the chosen tab. Which
 * tabs exist depends on where the inventory comes from and on the user's right to manage
 * permissions.
 */
import { useState } from 'react';
import { ModulePage, PersonnelTabs, Tab } from '../../../kit';
import { useSupplyChainDataSource } from '../dataSource';
import { ExpiryRulesPanel } from './ExpiryRulesPanel';
import { SupplyChainMembersPanel } from './SupplyChainMembersPanel';

const expiry = {
  key: 'expiry',
  label: '效期规则',
  description: '设置全公司统一的临期与预警阈值，看板和异常中心都按它判定',
  Panel: ExpiryRulesPanel,
};
const permissions = {
  key: 'permissions',
  label: '账号权限',
  description: '添加可以使用供应链应用的成员，并设置他们能看到哪些菜单',
  Panel: SupplyChainMembersPanel,
};

export function SupplyChainSettingsPage({ canManagePermission }: { canManagePermission: boolean }) {
  // The expiry rules are offered just when the inventory does not come from a data source.
  const ownInventory = !useSupplyChainDataSource('inventory');
  const [chosen, choose] = useState<string>();
  const tabs = [...(ownInventory ? [expiry] : []), ...(canManagePermission ? [permissions] : [])];
  // Falls back to the first tab before a choice is made, and also when the chosen tab is no longer
  // available.
  const shown = tabs.find(tab => tab.key === chosen) ?? tabs[0];
  // With neither tab available there is no panel to draw.
  if (!shown) return null;
  return (
    <ModulePage
      title="系统设置"
      description={shown.description}
      tabs={
        <PersonnelTabs aria-label="设置分区" value={shown.key} onChange={(_, key) => choose(key)}>
          {tabs.map(({ key, label }) => (
            <Tab key={key} value={key} label={label} />
          ))}
        </PersonnelTabs>
      }
    >
      <shown.Panel />
    </ModulePage>
  );
}
