/*
 * Manages the team's WeCom connections: syncing, adding, editing and unbinding. The `editing`
 * state decides whether the list or the form is shown. Syncs run through a save of their own,
 * whose busy state locks the sync buttons and is passed to the form. The connections come from the
 * caller, so the list changes when the cached WeCom data is reloaded.
 */
import { type ReactNode, useState } from 'react';
import { type WecomConnection, wecomApi } from '../../../api/wecom';
import {
  AddIcon,
  Box,
  Button,
  Chip,
  confirm,
  DepartmentIcon,
  EmptyBlock,
  fontSizes,
  NoticeAlert,
  OverlayFrame,
  oneLine,
  panelRadius,
  Spinner,
  toast,
  uiColors,
  useRefresh,
  useSave,
} from '../../../kit';
import { formatSyncTime, syncStatusLabel } from '../../../shared/directory';
import { SyncIcon } from '../icons';
import { wecomData } from '../viewer';
import { WecomConnectionForm, wecomFrame } from './WecomConnectionForm';

/**
 * Takes the place of a connection's id when all are synced, so the sync-all button has a busy
 * state of its own.
 */
const allConnections = 'all';
const unbindQuestion = {
  title: '解除绑定',
  message: '解除绑定后，该企业微信将不再参与同步；不会影响企业微信内的数据，也不会删除已经同步到本系统的部门和成员。',
  confirmText: '解除绑定',
  busyText: '处理中…',
  danger: true,
};

/** Shows the list of connections, or the form for one of them. */
export function WecomDialog({ connections, onSynced, onClose }: { connections: WecomConnection[]; onSynced(): void; onClose(): void }) {
  // Undefined shows the list, 'new' an empty form, and a connection the form filled from it.
  const [editing, setEditing] = useState<WecomConnection | 'new'>();
  const refresh = useRefresh(wecomData);
  // Saved under a separate name, not that of the WeCom data, so the reload is left to `refresh`
  // below, which also covers failures.
  const sync = useSave(
    'wecom-sync',
    async (id: string) => {
      // Reloads after a failure too: the connection then holds its reason.
      const { result } = await wecomApi.sync(id === allConnections ? undefined : id).finally(() => {
        // Runs before the result is looked at. After a failure the error still travels on to
        // `useSave`, which reports it.
        refresh();
        onSynced();
      });
      // A sync can succeed for some connections and fail for others without throwing, so the
      // counts decide the message. With 3 succeeded and 1 failed, the error toast names both
      // numbers.
      if (result.failed > 0) toast.error(`同步完成，${result.succeeded} 个成功、${result.failed} 个失败`);
      else toast.success(`已同步 ${result.departments} 个部门、${result.members} 名成员`);
    },
    { failure: '同步失败', idOf: id => id },
  );
  // Uses the cache name of the WeCom data, so the unbound connection disappears from the list
  // after the reload.
  const unbind = useSave(wecomData, (id: string) => wecomApi.deleteConnection(id), {
    success: '已解除企业微信绑定，已同步数据继续保留',
    failure: '解除绑定失败',
  });
  // Button props for one sync target. Any running sync disables all the sync buttons, but the
  // spinner appears just on the one that started it.
  const syncing = (id: string) => ({
    disabled: sync.busy,
    startIcon: sync.busyIds.has(id) ? <Spinner placement="inline" color="inherit" /> : <SyncIcon />,
    onClick: () => sync.run(id),
  });
  const add = () => setEditing('new');

  // The form replaces the list instead of lying over it. The hooks stay above this return, as
  // React needs them in the same order for both views, and a sync in progress isn't interrupted by
  // the switch.
  if (editing)
    return (
      <WecomConnectionForm
        connection={editing === 'new' ? undefined : editing}
        syncing={sync.busy}
        onBack={() => setEditing(undefined)}
        onClose={onClose}
      />
    );
  return (
    <OverlayFrame
      {...wecomFrame}
      title="管理企业微信"
      busy={sync.busy}
      onClose={onClose}
      footer={
        connections.length > 0 && (
          <>
            <Button startIcon={<AddIcon />} sx={{ mr: 'auto' }} onClick={add}>
              新增企业微信
            </Button>
            <Button color="inherit" disabled={sync.busy} onClick={onClose}>
              关闭
            </Button>
            <Button variant="contained" {...syncing(allConnections)}>
              同步全部
            </Button>
          </>
        )
      }
    >
      {connections.length === 0 ? (
        <EmptyBlock
          icon={<DepartmentIcon />}
          text="尚未绑定企业微信"
          hint="绑定后可同步部门和成员，并用于团队任务协作。"
          actionText="新增企业微信"
          onAction={add}
        />
      ) : (
        <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1.5 }}>
          {connections.map(connection => (
            <ConnectionCard key={connection.id} connection={connection}>
              <Button variant="outlined" {...syncing(connection.id)}>
                同步此连接
              </Button>
              <Button color="inherit" onClick={() => setEditing(connection)}>
                编辑连接
              </Button>
              <Button color="error" onClick={() => confirm(unbindQuestion, () => unbind.run(connection.id))}>
                解除绑定
              </Button>
            </ConnectionCard>
          ))}
          <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>
            解除绑定只会停止后续同步，不会影响企业微信内的数据，也不会删除已经同步到本系统的部门和成员。
          </Box>
        </Box>
      )}
    </OverlayFrame>
  );
}

/**
 * The heading falls back to the Corp ID when there is no name. The reason of the last failed sync
 * appears below the card, where it arrives with the reload that follows each sync. The buttons are
 * passed in as children, so the card needs to know nothing of syncing or editing.
 */
function ConnectionCard({ connection, children }: { connection: WecomConnection; children: ReactNode }) {
  const { organizationName, corpId, agentId, lastSyncAt, lastSyncError } = connection;
  return (
    <>
      <Box
        sx={{
          display: 'grid',
          gridTemplateColumns: 'minmax(0, 1fr)',
          gap: 1,
          p: 2,
          border: `1px solid ${uiColors.border}`,
          borderRadius: panelRadius,
        }}
      >
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
          <Box sx={{ ...oneLine, fontWeight: 600 }}>{organizationName || corpId}</Box>
          <Chip {...syncStatusLabel(connection)} />
        </Box>
        <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted, overflowWrap: 'anywhere' }}>
          Corp ID：{corpId} · AgentId：{agentId || '未配置'} · 最近同步：{formatSyncTime(lastSyncAt)}
        </Box>
        <Box sx={{ display: 'flex', gap: 1 }}>{children}</Box>
      </Box>
      {lastSyncError && (
        <NoticeAlert severity="warning" colorMode="semantic">
          {lastSyncError}
        </NoticeAlert>
      )}
    </>
  );
}
