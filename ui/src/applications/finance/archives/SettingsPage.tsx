/*
 * Presents the settings pages either together under tabs or one by one as separate pages. Both
 * forms take the body from the same contents table and the heading from settingsPages, so a page
 * looks alike in either place.
 */
import { type ComponentType, useState } from 'react';
import { ModulePage, PersonnelTabs, Tab } from '../../../kit';
import { financeSettingsTabs, type SettingsKey, settingsPages } from '../financeMenus';
import { AccountPage } from './AccountPage';
import { AccountSubjectPage } from './AccountSubjectPage';
import { CompanyPage } from './CompanyPage';
import { PartnerPage } from './PartnerPage';
import { PermissionPage } from './PermissionPage';

/**
 * The Record type demands an entry for each SettingsKey, so a new key without a component fails
 * type checking.
 */
const contents: Record<SettingsKey, ComponentType> = {
  company: CompanyPage,
  account: AccountPage,
  accountsubject: AccountSubjectPage,
  partner: PartnerPage,
  permission: PermissionPage,
};

/** The archives and the permissions under one row of tabs. */
export function SettingsPage() {
  const [tab, setTab] = useState(financeSettingsTabs[0].key);
  // Another tab means another component type, so React unmounts the old page, and an open dialog
  // there is gone after switching back.
  const Content = contents[tab];
  return (
    <ModulePage
      title="基础设置"
      description={settingsPages[tab].description}
      tabs={
        <PersonnelTabs aria-label="基础设置" value={tab} onChange={(_, key) => setTab(key)}>
          {financeSettingsTabs.map(({ key, label }) => (
            <Tab key={key} value={key} label={label} />
          ))}
        </PersonnelTabs>
      }
    >
      <Content />
    </ModulePage>
  );
}

/** One settings tab as a page of its own. */
export function ArchivePage({ name }: { name: SettingsKey }) {
  const Content = contents[name];
  return (
    <ModulePage {...settingsPages[name]}>
      <Content />
    </ModulePage>
  );
}
