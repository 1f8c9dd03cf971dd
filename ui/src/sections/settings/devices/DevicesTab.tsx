/*
 * Shows this computer's own binding above the list of the team's bound computers, with actions to
 * stop a task or unbind a device. This computer is controlled through the bridge and other devices
 * through the server, so each action first works out which one it has. Both row actions read the
 * local status again afterwards, because the chips and buttons for this computer are drawn from
 * it.
 */
import type { Qiwu } from '../../../../../common/bridge';
import { getAuthToken } from '../../../api';
import { deviceApi, type RemoteDevice } from '../../../api/settings';
import {
  Box,
  Button,
  brandColor,
  codeTable,
  EmptyState,
  isFirstClick,
  MemberAvatar,
  PageHeader,
  RefreshIcon,
  RegionalLoading,
  ToneChip,
  uiColors,
  useLedger,
  useSave,
} from '../../../kit';
import { ComputerIcon } from '../icons';
import { borderedLook, captionLook, IconAction, Rows, rowLook, Titled } from '../settingsControls';
import type { ThisComputer } from './useThisComputer';

const platforms = codeTable({ darwin: ['macOS'], win32: ['Windows'], linux: ['Linux'] }, '未知系统');
/**
 * `stateOf` yields the last three codes; `unbound` is chosen separately in `OwnBinding`, from the
 * local status.
 */
const states = codeTable({ unbound: ['未绑定'], running: ['执行中', 'warning'], online: ['在线'], offline: ['离线'] });
/**
 * A running task outranks the connection, so `stateOf(true, false)` is `running`, not `offline`.
 * Missing values count as false.
 */
const stateOf = (running = false, online = false) => (running ? 'running' : online ? 'online' : 'offline');
const listEveryMs = 5000;

/** The team's bound computers, reloaded every few seconds. */
export function useDeviceList() {
  // The whole list arrives in one answer, and the page size is set so high that it isn't split.
  // `DevicesTab` gets the result as a prop, so whoever calls this hook decides how long the list
  // outlives the tab.
  return useLedger(
    'devices',
    async () => ({ items: (await deviceApi.listDevices()).devices }),
    {},
    {
      local: () => true,
      pageSize: Number.MAX_SAFE_INTEGER,
      failure: 'notice',
      failureText: '获取设备列表失败',
      reloadEvery: () => listEveryMs,
    },
  );
}

interface DevicesTabProps {
  list: ReturnType<typeof useDeviceList>;
  bridge: Qiwu;
  computer: ThisComputer;
  onOpenPermissions(): void;
}

export function DevicesTab(props: DevicesTabProps) {
  const { bridge, computer, list } = props;
  // Until the local status has been read there is no device id to compare with, so no row is
  // marked as this computer.
  const isThisOne = ({ id }: RemoteDevice) => id === computer.status?.deviceId;
  const stop = useSave(
    'devices',
    async (device: RemoteDevice) => {
      // The bridge stops a task on this computer directly; any other device can only be reached
      // through the server.
      await (isThisOne(device) ? bridge.stopTask() : deviceApi.stopDeviceTask(device.id));
      await computer.readStatus();
    },
    { idOf: ({ id }) => id, success: '已发送停止指令', failure: '停止任务失败' },
  );
  const unbind = useSave(
    'devices',
    async (device: RemoteDevice) => {
      // The server goes first. If it refuses, the error skips the local unbinding, and this
      // computer doesn't drop a binding that the server still holds.
      await deviceApi.unbindDevice(device.id);
      if (isThisOne(device)) await bridge.unbind();
      await computer.readStatus();
    },
    { idOf: ({ id }) => id, success: '已解绑', failure: '解绑失败' },
  );

  // `running` and `online` are taken from the same source, either the local status or the server's
  // entry, so a row doesn't mix the two. A device without a name is titled by its platform.
  function deviceRow(device: RemoteDevice) {
    const { id, name, platform } = device;
    // The server may still count a task that ended with the application.
    const { taskRunning: running, online } =
      isThisOne(device) && computer.status ? computer.status : { ...device, taskRunning: device.running };
    // Either action blocks both buttons of its own row, so a device can't be stopped and unbound
    // at once. Other rows stay usable.
    const busy = stop.busyIds.has(id) || unbind.busyIds.has(id);
    return (
      <Box key={id} sx={rowLook}>
        <ComputerIcon sx={{ color: online ? brandColor.main : uiColors.subtle }} />
        <Titled title={name || platforms.label(platform)} chips={isThisOne(device) && <ToneChip tone="attention" label="本机" />}>
          {platforms.label(platform)}
        </Titled>
        <ToneChip table={states} code={stateOf(running, online)} />
        {running && (
          <Button size="small" variant="outlined" color="warning" disabled={busy} onClick={() => stop.run(device)}>
            停止任务
          </Button>
        )}
        <Button
          size="small"
          variant="outlined"
          color="inherit"
          disabled={busy}
          onClick={event => isFirstClick(event) && unbind.run(device)}
        >
          解绑
        </Button>
      </Box>
    );
  }
  // The order matters: an error takes the place of rows that may still be there, and `read` is
  // asked only when there are none. That tells a team without devices from a list that hasn't
  // arrived yet.
  function devices() {
    if (list.error) return <Box sx={{ color: 'error.main' }}>{list.error}</Box>;
    if (list.rows.length > 0) return <Rows>{list.rows.map(deviceRow)}</Rows>;
    return list.read ? (
      <Rows>
        <EmptyState compact title="还没有绑定的电脑" description="绑定电脑后，可在这里查看和管理设备。" />
      </Rows>
    ) : (
      <RegionalLoading minHeight={144} />
    );
  }

  const refresh = (
    <IconAction label="刷新" onClick={list.reload}>
      <RefreshIcon />
    </IconAction>
  );
  return (
    <>
      <OwnBinding {...props} />
      <PageHeader level="section" title="远程设备清单" actions={refresh} />
      {devices()}
    </>
  );
}

/**
 * Draws nothing until the local status is known, so an unread status doesn't pass for an unbound
 * computer. The permission button appears as soon as one of the two capabilities is missing.
 */
function OwnBinding({ bridge, computer: { status, readStatus }, onOpenPermissions }: DevicesTabProps) {
  // `finally` reads the status after a failed sync as well, and the failure still reaches
  // `useSave`. The retry button goes away once the new status says `bound`.
  const retry = useSave('devices', () => bridge.syncAuth(getAuthToken()).finally(readStatus));
  if (!status) return null;
  const { bound, online, taskRunning, userDisplayName, deviceName, capabilities } = status;
  const available = (can: boolean) => (can ? '可用' : '不可用');
  return (
    <Box sx={{ ...rowLook, ...borderedLook, flexWrap: 'wrap', py: 2 }}>
      <MemberAvatar name={userDisplayName || '栖梧AI'} url={status.userAvatarUrl} size={40} />
      <Titled
        title={`本机 · ${userDisplayName || deviceName || '当前账号'}`}
        chips={<ToneChip dot table={states} code={bound ? stateOf(taskRunning, online) : 'unbound'} />}
      >
        {status.enterpriseName || '—'}
      </Titled>
      <Box sx={captionLook}>截图{available(capabilities.screenshot)}</Box>
      <Box sx={captionLook}>鼠标键盘{available(capabilities.input)}</Box>
      {!(capabilities.screenshot && capabilities.input) && (
        <Button variant="text" onClick={onOpenPermissions}>
          设置权限
        </Button>
      )}
      {taskRunning && (
        <Button variant="outlined" color="warning" onClick={() => bridge.stopTask()}>
          停止当前操作
        </Button>
      )}
      {!bound && (
        <Button variant="text" disabled={retry.busy} onClick={() => retry.run(undefined)}>
          {retry.busy ? '绑定中…' : '重试绑定'}
        </Button>
      )}
    </Box>
  );
}
