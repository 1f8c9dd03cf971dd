/*
 * Loads the user's own ambassador record and shows one of four sections, chosen in the navigation.
 * The record decides what is on offer: canInviteAgents adds the agents entry, and a status other
 * than active makes the member lists readonly. The page also owns the ref of the layout's panel,
 * which the list sections take as their scroll root.
 */
import { useRef, useState } from 'react';
import { enterpriseApi } from '../../api';
import {
  AmbassadorIcon,
  Box,
  CenterSectionNav,
  Chip,
  MembersIcon,
  PageHeader,
  QrCodeIcon,
  RecordBody,
  ReportIcon,
  useRecord,
} from '../../kit';
import { CenterLayout } from '../../shared/center/CenterLayout';
import { AmbassadorPageSkeleton } from './ambassadorLayout';
import { levelBadgeStyle, levelLabel } from './ambassadorTexts';
import { CustomersSection } from './CustomersSection';
import { MembersSection } from './MembersSection';
import { PromotionSection } from './PromotionSection';

const sections = [
  { value: 'promotion', label: '推广海报', icon: QrCodeIcon },
  { value: 'customers', label: '我的客户', icon: ReportIcon },
  { value: 'members', label: '我的成员', icon: MembersIcon },
  { value: 'agents', label: '我的代理', icon: AmbassadorIcon },
];

async function readAmbassador() {
  const { ambassador } = await enterpriseApi.getAmbassadorMe();
  // An answer without an ambassador counts as a failed load, so the sections can rely on having a
  // record.
  if (!ambassador) throw new Error('你还不是当前团队的代理');
  return ambassador;
}

export function AmbassadorPage() {
  const record = useRecord('ambassador', 'me', readAmbassador);
  const [section, setSection] = useState('promotion');
  const panel = useRef<HTMLDivElement>(null);
  // This return has to stay below the hooks, because React needs the same hooks in the same order
  // on each render.
  if (record.loading) return <AmbassadorPageSkeleton />;

  // After a failed load there is no value. The empty object then still lets the title and the
  // navigation be drawn, without the level badge and the agents entry.
  const { level, canInviteAgents } = record.value ?? {};
  const title = (
    <Box component="span" sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
      代理中心
      {record.value && (
        <Chip
          component="span"
          size="small"
          label={levelLabel(level)}
          style={{ ...levelBadgeStyle(level), color: 'white', borderRadius: 999 }}
        />
      )}
    </Box>
  );
  // The other three entries are kept whatever the rights are.
  const offered = sections.filter(({ value }) => value !== 'agents' || canInviteAgents);
  return (
    <CenterLayout
      header={<PageHeader title={title} description="分享专属海报，查看客户、成员与代理的推广业绩" />}
      nav={<CenterSectionNav label="代理中心分类" items={offered} value={section} onChange={setSection} />}
      panelRef={panel}
    >
      <RecordBody record={record} failureTitle="代理中心加载失败">
        {ambassador => (
          <>
            {section === 'promotion' && <PromotionSection ambassador={ambassador} />}
            {section === 'customers' && <CustomersSection scrollRoot={panel} />}
            {(section === 'members' || section === 'agents') && (
              <MembersSection kind={section} readonly={ambassador.status !== 'active'} scrollRoot={panel} />
            )}
          </>
        )}
      </RecordBody>
    </CenterLayout>
  );
}
