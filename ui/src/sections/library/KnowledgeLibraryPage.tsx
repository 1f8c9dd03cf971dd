import { useState } from 'react';
import type { KnowledgeStorageUsage } from '../../api/library';
import { Box, fontSizes, LinearProgress, Tab, Tabs, uiColors } from '../../kit';
import { WorkspaceHead, workspaceMetrics } from '../../shared/workspace/WorkspaceHead';
import { KnowledgeBrowser } from './browser/KnowledgeBrowser';
import { formatStorageSize, usedPercent } from './knowledgeItems';
import { MemberProfileExtension } from './memberProfile/MemberProfileExtension';

interface KnowledgeLibraryPageProps {
  canManage?: boolean;
  extensionEnabled?: boolean;
  extensionLabel?: string;
  personal?: boolean;
  guideStorageScope?: string;
}

export function KnowledgeLibraryPage({
  canManage = true,
  extensionEnabled = true,
  extensionLabel = '拓展资料',
  personal = false,
  guideStorageScope = '',
}: KnowledgeLibraryPageProps) {
  const [tab, setTab] = useState('self');
  const [usage, setUsage] = useState<KnowledgeStorageUsage>();
  if ((personal && tab !== 'self') || (!extensionEnabled && tab === 'extension')) setTab('self');

  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', height: '100%', minWidth: 0, backgroundColor: uiColors.surface }}>
      <WorkspaceHead>
        <Tabs
          value={tab}
          onChange={(_, next) => setTab(next)}
          aria-label="资料库"
          sx={{ flex: 1, '& .MuiTab-root': { minHeight: workspaceMetrics.headHeight - 1, fontSize: fontSizes.body } }}
        >
          <Tab value="self" label="我的资料库" />
          {!personal && <Tab value="public" label="公开资料库" />}
          {!personal && extensionEnabled && <Tab value="extension" label={extensionLabel} />}
        </Tabs>
        {tab === 'self' && usage && <KnowledgeCapacityMeter usage={usage} />}
      </WorkspaceHead>
      {tab === 'self' && (
        <KnowledgeBrowser
          dataSource="self"
          title={personal ? '资料库' : '团队资料库'}
          readOnly={!canManage}
          personal={personal}
          guideStorageScope={guideStorageScope}
          onStorageUsage={setUsage}
        />
      )}
      {tab === 'public' && <KnowledgeBrowser dataSource="public" title="公开资料库" readOnly />}
      {tab === 'extension' && (
        <Box sx={{ flex: 1, minHeight: 0, overflowY: 'auto', p: 2 }}>
          <MemberProfileExtension />
        </Box>
      )}
    </Box>
  );
}

function KnowledgeCapacityMeter({ usage }: { usage: KnowledgeStorageUsage }) {
  return (
    <Box
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        flexShrink: 0,
        px: 1.5,
        py: 0.5,
        borderRadius: '999px',
        fontSize: fontSizes.caption,
        color: uiColors.muted,
        backgroundColor: uiColors.canvas,
      }}
    >
      资料库容量
      {!usage.unlimited && (
        <LinearProgress
          variant="determinate"
          value={usedPercent(usage)}
          aria-label="已用容量"
          sx={{ width: 88, height: 6, borderRadius: 3, backgroundColor: uiColors.border }}
        />
      )}
      <span>
        <b>{formatStorageSize(usage.usedBytes)}</b> / {usage.limitBytes > 0 ? formatStorageSize(usage.limitBytes) : '不限'}
      </span>
    </Box>
  );
}
