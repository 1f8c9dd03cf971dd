/*
 * Shows a summary of the team's WeCom connections and synchronised directory, with a button that
 * opens the dialog to manage them. `useWecom` loads both parts as one record, and the caller
 * passes that record in. If it couldn't be loaded, the panel shows the error and its button
 * reloads instead.
 */
import { useState } from 'react';
import { wecomApi } from '../../../api/wecom';
import { Box, Button, DepartmentIcon, fontSizes, panelRadius, Skeleton, ToneChip, uiColors, useRecord } from '../../../kit';
import { wecomData } from '../viewer';
import { listConnections } from './WecomConnectionForm';
import { WecomDialog } from './WecomDialog';

/**
 * Both requests run side by side, and if either fails the whole load fails, so connections are
 * never shown without their directory.
 */
async function loadWecom() {
  const [connections, directory] = await Promise.all([listConnections(), wecomApi.directory()]);
  return { connections, directory };
}

/** The team's WeCom connections and what has been synchronised from them. */
export const useWecom = () => useRecord(wecomData, 'wecom', loadWecom, { failureText: '加载企业微信目录失败' });

export function WecomConnectionPanel({ wecom, onSynced }: { wecom: ReturnType<typeof useWecom>; onSynced(): void }) {
  const [managing, setManaging] = useState(false);
  // While the dialog is open a reload must not bring up the placeholder, since that would remove
  // the dialog together with its state.
  if (wecom.loading && !managing) return <Skeleton role="status" aria-label="正在加载企业微信通讯录" variant="rounded" height={66} />;

  const { connections, directory } = wecom.value ?? {};
  // Counts members that are both enabled and active, so it can be lower than the total in the
  // caption. The chip with this number needs at least one connection and none in error; the length
  // is tested separately because `every` is true for an empty list.
  const accounts = directory?.members.filter(({ enabled, status }) => enabled && status === 'active').length;
  return (
    <Box
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1.5,
        px: 2,
        py: 1.25,
        border: `1px solid ${uiColors.border}`,
        borderRadius: panelRadius,
        backgroundColor: uiColors.surface,
      }}
    >
      <DepartmentIcon color="primary" />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ fontWeight: 600 }}>企业微信通讯录</Box>
        <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>
          {connections && directory
            ? `已绑定 ${connections.length} 个企业微信 · ${directory.departments.length} 个部门 · ${directory.members.length} 名成员`
            : wecom.error}
        </Box>
      </Box>
      {connections?.length === 0 && <ToneChip label="未绑定" />}
      {connections && connections.length > 0 && connections.every(({ status }) => status !== 'error') && (
        <ToneChip label={`${accounts} 个协作账号`} tone="success" />
      )}
      <Button variant="outlined" onClick={() => (connections ? setManaging(true) : wecom.reload())}>
        {connections ? '管理企业微信' : '重新加载'}
      </Button>
      {managing && connections && <WecomDialog connections={connections} onSynced={onSynced} onClose={() => setManaging(false)} />}
    </Box>
  );
}
