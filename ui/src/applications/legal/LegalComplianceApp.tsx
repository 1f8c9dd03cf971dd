/*
 * Puts the legal pages into the common app frame. The frame gets a function that reads the
 * member's rights, a test for which menus they open, and the menu entries joined with their pages.
 * Session and enterprises are obtained once here and handed to whichever page is drawn, so the
 * pages work with the same list.
 */
import { type ReactNode, useState } from 'react';
import { type EnterpriseSession, enterpriseApi } from '../../api';
import { AppFrame, NoAccessState } from '../../kit';
import { ContractReviewPage } from './ContractReviewPage';
import { LegalComplianceSettingsPage } from './LegalComplianceSettingsPage';
import { LegalContractsPage } from './LegalContractsPage';
import { LegalIntellectualPropertiesPage } from './LegalIntellectualPropertiesPage';
import { LegalLitigationsPage } from './LegalLitigationsPage';
import { type LegalMenuEntry, legalMenuEntries, opensLegalMenu } from './legalMenus';
import { type LegalSubjectContext, useLegalSubjects } from './legalSubjects';

export interface LegalPageProps {
  session: EnterpriseSession;
  subjects: LegalSubjectContext;
}

/**
 * Typed by the menu keys, so a new menu entry does not compile until it has a page here.
 */
const pages: Record<LegalMenuEntry['key'], (props: LegalPageProps) => ReactNode> = {
  'contract-review': ContractReviewPage,
  contracts: LegalContractsPage,
  'intellectual-properties': LegalIntellectualPropertiesPage,
  litigations: LegalLitigationsPage,
  settings: LegalComplianceSettingsPage,
};

const readAccess = async () => (await enterpriseApi.getLegalComplianceAccess()).access;

/** Legal compliance: contracts with their AI review, intellectual property and litigation of the team's enterprises. */
export function LegalComplianceApp({ session }: { appName: string; session: EnterpriseSession }) {
  const subjects = useLegalSubjects(session);
  // A menu key: the contract ledger is the first choice on opening.
  const [selected, select] = useState('contracts');
  return (
    <AppFrame
      name="法务合规"
      navigationLabel="法务合规功能"
      hideNavigationBelow={760}
      loadingText="正在加载权限…"
      access={readAccess}
      opens={opensLegalMenu}
      selected={selected}
      onSelect={select}
      modules={legalMenuEntries.map(entry => {
        // The capital letter is needed, because JSX takes a lowercase name for an HTML tag.
        const Page = pages[entry.key];
        return {
          ...entry,
          group: entry.key === 'settings' ? '应用配置' : '法务业务',
          page: () => <Page session={session} subjects={subjects} />,
        };
      })}
      refusal={<NoAccessState title="暂未开通法务菜单" description="请联系团队管理员在应用设置的账号权限中开通模块。" />}
    />
  );
}
