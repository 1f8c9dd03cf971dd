/*
 * Shows what an application version declares: its platform capabilities, its data level and the
 * outside receivers of its data. The declaration chooses its wording by workspace and action,
 * takes its summary lines from `manifestTexts`, and leaves the receivers to `DataFlowList`. That
 * list is exported as well and needs nothing but a manifest. It only displays: confirming is up to
 * the component around it.
 */
import { useId } from 'react';
import type { SaasDataFlow, SaasVersion, SaasVersionManifest } from '../../../../common/api/apps';
import { Box, codeTable, Divider, fontSizes, NoticeAlert, Stack, ToneChip, uiColors, useWorkspaceWording } from '../../kit';
import { capabilityLine, dataLevelLine, ownerLine } from './manifestTexts';

const destinationTypes = codeTable({ external_database: ['外部数据库'], third_party_application: ['第三方应用'] }, '外部服务');

/** Everything that an administrator confirms by adding a version or upgrading to it. */
export function ManifestDeclaration({ version, action }: { version: SaasVersion; action: 'install' | 'upgrade' }) {
  // `personal` switches the note on key custody so that it does not mention team members, and
  // `accountContext` names who is confirming in the install text.
  const { personal, accountContext } = useWorkspaceWording();
  // A version may have no manifest. The capability, data level and receiver lines are then
  // replaced by a warning that the older policy applies, so that missing information is not
  // mistaken for an empty declaration.
  const { manifest, displayVersion } = version;
  return (
    <Stack spacing={1.5}>
      <NoticeAlert severity="info">
        {action === 'upgrade'
          ? '升级会使用最新审核版本，新版本的平台能力、数据范围和外发策略需要重新确认。'
          : `添加即表示${accountContext}确认该版本的平台能力、数据范围和外发策略。后续声明发生变化时，升级前需要重新确认。`}
      </NoticeAlert>
      {manifest ? (
        <>
          <Box sx={{ fontWeight: 600 }}>版本 {displayVersion}</Box>
          <div>{capabilityLine(manifest)}</div>
          <div>{dataLevelLine(manifest)}</div>
          <DataFlowList manifest={manifest} />
          <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>
            {personal
              ? '账号配置：栖梧能力密钥由平台托管，不会下发给应用。'
              : '团队配置：栖梧能力密钥由平台托管，不会下发给应用或团队成员。'}
          </Box>
        </>
      ) : (
        <NoticeAlert severity="warning">该历史版本没有结构化声明，将按旧版安全策略{action === 'upgrade' ? '升级' : '安装'}。</NoticeAlert>
      )}
    </Stack>
  );
}

/** The receivers outside the platform to which a version sends data. */
export function DataFlowList({ manifest: { dataFlows = [] } }: { manifest: SaasVersionManifest }) {
  // Gives each list its own heading id, so two lists on one page do not share a label. The hook
  // stands before the early return because hooks must run in the same order on every render.
  const headingId = useId();
  // A manifest without `dataFlows` gets an empty list by default and ends here too. The message
  // says only that nothing was declared, not that nothing is sent.
  if (dataFlows.length === 0) return <NoticeAlert severity="success">该版本未声明向开发者或第三方传输企业数据。</NoticeAlert>;
  return (
    <Box component="section" aria-labelledby={headingId}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, mb: 1 }}>
        <Box component="h3" id={headingId} sx={{ m: 0, fontSize: fontSizes.body, fontWeight: 600 }}>
          外部数据传输
        </Box>
        <ToneChip tone="warning" label={`${dataFlows.length} 个接收方`} />
      </Box>
      <Stack spacing={1.25} divider={<Divider />}>
        {dataFlows.map(flow => (
          <DataFlow key={flow.id} flow={flow} />
        ))}
      </Stack>
    </Box>
  );
}

/**
 * Shows one receiver. A transfer that the application requires gets the warning tone, an optional
 * one the neutral tone. The address line is left out when there is no origin, and the data
 * categories are joined with 、, so two of them read as 'A、B'.
 */
function DataFlow({ flow }: { flow: SaasDataFlow }) {
  return (
    <Box sx={{ display: 'grid', gap: 0.25, fontSize: 13, color: uiColors.muted, overflowWrap: 'anywhere' }}>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1, mb: 0.25 }}>
        <Box component="b" sx={{ fontSize: fontSizes.body, color: uiColors.text }}>
          {flow.destinationName}
        </Box>
        <ToneChip table={destinationTypes} code={flow.destinationType} />
        <ToneChip tone={flow.required ? 'warning' : 'neutral'} label={flow.required ? '使用所必需' : '可选传输'} />
      </Box>
      <div>{ownerLine(flow)}</div>
      {flow.destinationOrigin && <div>接收地址：{flow.destinationOrigin}</div>}
      <div>用途：{flow.purpose}</div>
      <div>传输数据：{flow.dataCategories.join('、')}</div>
    </Box>
  );
}
