/*
 * Keeps three pieces of state about this computer in step with the bridge. Everything is read once
 * on mount; later pushes replace the status and trigger a fresh security read, while the grants
 * are polled as long as computer use is allowed. Saving writes to the same security state, so
 * reads and saves share a counter that decides whose answer may be stored.
 */
import { useEffect, useRef, useState } from 'react';
import type { Qiwu } from '../../../../../common/bridge';
import type { DeviceStatus, PermissionRecord, SecurityPatch, SecurityRecord } from '../../../../../common/bridge/topLevel';
import { onDeviceStatus } from '../../../host/desktop';
import { sentenceOf, toast } from '../../../kit';

const permissionsEveryMs = 3000;
const keepLast = () => {}; // a failed read keeps the last value

export type ThisComputer = ReturnType<typeof useThisComputer>;

/** The binding, the security settings and the system's grants of this computer, as the main process knows them. */
export function useThisComputer(bridge: Qiwu) {
  const [status, setStatus] = useState<DeviceStatus>();
  const [security, setSecurity] = useState<SecurityRecord>();
  const [permissions, setPermissions] = useState<PermissionRecord>();
  const latestRead = useRef(0);

  const readStatus = () => bridge.getStatus().then(setStatus, keepLast);
  const readPermissions = () => void bridge.getPermissions().then(setPermissions, keepLast);
  function readSecurity() {
    // With reads 1 and 2 in flight the counter is 2, so answer 1 is dropped even if it arrives
    // last.
    const read = ++latestRead.current;
    bridge.getSecurity().then(settings => read === latestRead.current && setSecurity(settings), keepLast);
  }

  useEffect(() => {
    void readStatus();
    readPermissions();
    readSecurity();
    // The settings belong to the signed-in user, who can change with any push.
    return onDeviceStatus(pushed => {
      setStatus(pushed);
      readSecurity();
    });
  }, []);

  const computerUse = security?.allowComputerUse === true;
  useEffect(() => {
    if (!computerUse) return;
    const timer = setInterval(readPermissions, permissionsEveryMs);
    // Regaining focus refreshes at once, so a grant changed in another window shows without
    // waiting for the next 3-second tick.
    window.addEventListener('focus', readPermissions);
    return () => {
      clearInterval(timer);
      window.removeEventListener('focus', readPermissions);
    };
  }, [computerUse]);

  // Until the permissions have been read the platform is undefined, so no grant is listed as
  // missing.
  const asksSystem = computerUse && permissions?.platform === 'darwin';
  const grants = [
    { kind: 'accessibility', label: '辅助功能', granted: permissions?.accessibility },
    { kind: 'screen', label: '屏幕录制', granted: permissions?.screenRecording === 'granted' },
  ];
  return {
    status,
    security,
    missingGrants: grants.filter(({ granted }) => asksSystem && !granted),
    readStatus,
    async save(patch: SecurityPatch) {
      try {
        // Placed after the spread, the id of the displayed settings wins over one in the patch.
        const saved = await bridge.setSecurity({ ...patch, securityUserId: security?.securityUserId });
        latestRead.current += 1; // a pending read would overwrite this with older settings
        setSecurity(saved);
        if (saved.warning) toast.error(saved.warning);
        else toast.success('已保存');
      } catch (error) {
        toast.error(sentenceOf(error, '保存失败'));
      }
    },
  };
}
