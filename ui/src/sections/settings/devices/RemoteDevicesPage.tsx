/*
 * Shows the settings for remote control of this computer, or just a heading and an explanation
 * where there is no desktop bridge. One reading of this computer and one device list are held
 * above the tabs and passed down, so the tabs work on the same state. The folder and permission
 * tabs change settings through the shared `save`, each naming only the setting it changes.
 */
import { useState } from 'react';
import type { Qiwu } from '../../../../../common/bridge';
import { qiwu } from '../../../host/desktop';
import { AddIcon, Box, Button, confirmLeaving, DeleteIcon, isFirstClick, NoticeAlert, oneLine, PageHeader } from '../../../kit';
import { captionLook, IconAction, Rows, rowLook, SettingSwitchRow, Tabbed } from '../settingsControls';
import { DevicesTab, useDeviceList } from './DevicesTab';
import { type ThisComputer, useThisComputer } from './useThisComputer';

/**
 * `as const` keeps the keys as literals, from which the tab state takes its type. A new tab needs
 * an entry here and its own branch in `DeviceTabs`.
 */
const tabs = [
  ['devices', '设备列表'],
  ['paths', '安全路径'],
  ['permissions', '操作权限'],
] as const;

export function RemoteDevicesPage() {
  const description = qiwu
    ? '管理绑定设备及本机的 AI 访问权限。安全路径和操作权限按用户保存在本机。'
    : '该功能仅在桌面客户端可用。运行栖梧AI桌面客户端后，AI 助手可远程操作这台电脑（编码 / 命令 / 截图 / 鼠标键盘）。';
  return (
    <>
      <PageHeader heading="h2" title="远程设备" description={description} />
      {qiwu && <DeviceTabs bridge={qiwu} />}
    </>
  );
}

/**
 * The hooks below need a bridge, so they live here and not in the page, which also renders without
 * one. They sit outside the tab branches because a branch is unmounted when the user switches, and
 * its state would go with it.
 */
function DeviceTabs({ bridge }: { bridge: Qiwu }) {
  const [tab, setTab] = useState<(typeof tabs)[number][0]>('devices');
  const computer = useThisComputer(bridge);
  const list = useDeviceList();
  return (
    <Tabbed name="remote" label="远程设备设置" tabs={tabs} value={tab} onChange={setTab}>
      {tab === 'devices' && <DevicesTab bridge={bridge} computer={computer} list={list} onOpenPermissions={() => setTab('permissions')} />}
      {tab === 'paths' && <FoldersTab bridge={bridge} computer={computer} />}
      {tab === 'permissions' && <PermissionsTab bridge={bridge} computer={computer} />}
    </Tabbed>
  );
}

/**
 * Each change sends the complete list of folders, not the difference.
 */
function FoldersTab({ bridge, computer: { security, save } }: { bridge: Qiwu; computer: ThisComputer }) {
  // Settings that haven't loaded look like an empty list. The add button is therefore disabled
  // until `security` exists; otherwise the chosen folders alone would be sent as the complete
  // list.
  const folders = security?.allowedDirs ?? [];
  async function add() {
    const chosen = await bridge.pickFolders();
    // Choosing nothing saves nothing. The set drops exact repeats and keeps the order: `/a`, `/b`
    // plus `/b`, `/c` gives `/a`, `/b`, `/c`. Rows use the folder as their key, so a repeat would
    // clash there too.
    if (chosen.length > 0) await save({ allowedDirs: [...new Set([...folders, ...chosen])] });
  }
  return (
    <>
      <PageHeader
        level="section"
        title="可访问的文件夹"
        description="AI 可读写以下文件夹。其他路径由“操作权限”控制，敏感文件始终受保护。"
      />
      <Rows>
        {folders.map(folder => (
          <Box key={folder} sx={{ ...rowLook, py: 0.75 }}>
            <Box title={folder} sx={{ ...oneLine, flex: 1, fontFamily: 'monospace' }}>
              {folder}
            </Box>
            <IconAction
              label={`移除${folder}`}
              onClick={event => isFirstClick(event) && save({ allowedDirs: folders.filter(other => other !== folder) })}
            >
              <DeleteIcon />
            </IconAction>
          </Box>
        ))}
        {folders.length === 0 && <Box sx={{ ...rowLook, color: 'text.secondary' }}>暂未添加文件夹，默认隔离目录仍可用。</Box>}
      </Rows>
      <Button variant="outlined" startIcon={<AddIcon />} disabled={!security} onClick={add} sx={{ justifySelf: 'start' }}>
        添加文件夹
      </Button>
    </>
  );
}

/**
 * While the settings are unknown, both switches show as off and can't be used, so that "off" isn't
 * yet a statement about the computer. The app's own switches and the system's grants are separate:
 * `missingGrants` drives the last notice whatever the switches say. Its restart is passed to
 * `confirmLeaving` as a callback, not run directly by the click.
 */
function PermissionsTab({ bridge, computer: { security, missingGrants, save } }: { bridge: Qiwu; computer: ThisComputer }) {
  return (
    <>
      <PageHeader level="section" title="本机操作权限" description="设置 AI 在这台电脑上可以执行的操作。" />
      <SettingSwitchRow
        label="允许启动应用"
        desc="允许启动软件和跨目录读写，敏感文件仍受保护。"
        checked={!!security?.allowOpenApps}
        disabled={!security}
        onChange={allowOpenApps => save({ allowOpenApps })}
      />
      <SettingSwitchRow
        label="允许截图与鼠标键盘操作"
        desc="需系统授权；关闭后仅支持文件和命令操作。"
        checked={!!security?.allowComputerUse}
        disabled={!security}
        onChange={allowComputerUse => save({ allowComputerUse })}
      />
      {security?.allowOpenApps && (
        <NoticeAlert severity="warning" colorMode="semantic">
          已允许打开应用：AI 可读写电脑上大部分文件并启动应用；敏感文件（.env/.ssh/密钥）始终禁止，危险命令与高危动作仍会拦截/确认。
        </NoticeAlert>
      )}
      {missingGrants.length > 0 && (
        <NoticeAlert severity="warning" colorMode="semantic">
          <b>请完成系统授权以使用相关功能：</b>
          <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1, mt: 1 }}>
            {missingGrants.map(({ kind, label }) => (
              <Button key={kind} variant="outlined" onClick={() => bridge.openPermission(kind)}>
                授权{label}
              </Button>
            ))}
            <Button variant="contained" onClick={() => confirmLeaving(() => void bridge.restartApp())}>
              重启并生效
            </Button>
            <Box sx={captionLook}>授权后需重启应用。</Box>
          </Box>
        </NoticeAlert>
      )}
    </>
  );
}
