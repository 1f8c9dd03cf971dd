/*
 * Lets an application be upgraded from its panel: a badge opens a confirmation, confirming sends
 * the request, and an accepted upgrade is handed to the tracker of running upgrades. The hook
 * holds the state for both dialogs, and the badge and the dialogs read it through the `Upgrade`
 * object. Once an upgrade is under way, the badge and the confirmation both lead to a progress
 * notice instead. State that no longer fits the application list is cleared during rendering.
 */
import { useState } from 'react';
import type { AiApplication } from '../../../../../common/api/apps';
import { enterpriseApi } from '../../../api';
import {
  Box,
  Button,
  Dialog,
  DialogActions,
  DialogButtons,
  DialogContent,
  fontSizes,
  NoticeAlert,
  OverlayFrame,
  Stack,
  useFrozenView,
  useSave,
} from '../../../kit';
import { DataFlowList } from '../../../shared/applications/ManifestDeclaration';
import { capabilityLine } from '../../../shared/applications/manifestTexts';
import { ProgressView } from './ProgressView';
import type { RunningUpgrades } from './useRunningUpgrades';

export type Upgrade = ReturnType<typeof useUpgrade>;

/** Upgrading a marketplace application from its panel, and which of the two dialogs about it is open. */
export function useUpgrade(applications: AiApplication[], running: RunningUpgrades) {
  // Both dialogs are remembered by application key and not by object, so each render looks up the
  // current data in the list.
  const [confirmingKey, setConfirmingKey] = useState('');
  const [noticeKey, setNoticeKey] = useState('');
  const save = useSave(
    'saas-applications',
    async (application: AiApplication) => {
      // Present because `upgradeOpenApplication`, the only caller of this save, checks for it
      // first.
      const version = application.availableVersion!;
      await enterpriseApi.upgradeSaasApplication(application.id, version.id, version.manifestHash);
      // Reached only when the server has accepted the request; a rejected upgrade is never
      // followed.
      running.follow(application, version);
    },
    { idOf: ({ id }) => id, failure: '应用升级失败' },
  );
  // Joins two phases without a gap: the request still being sent, known from `busyIds`, and the
  // accepted upgrade, known from the tracker.
  const isUpgrading = (application: AiApplication) =>
    application.source === 'saas' && (running.isUpgrading(application) || save.busyIds.has(application.id));
  // The notice closes when the upgrade that it reports has ended.
  const noticeOpen = applications.some(application => application.appKey === noticeKey && isUpgrading(application));
  // Setting state during rendering makes React render again at once. The condition is false after
  // the reset, so this cannot loop.
  if (noticeKey && !noticeOpen) setNoticeKey('');
  const confirmed = applications.find(({ appKey }) => appKey === confirmingKey);
  // While the upgrade runs the key is kept, and the notice takes the place of the confirmation. If
  // it ends with the update still available, as after a failure, the confirmation shows again; if
  // no update is left, the key is cleared.
  if (confirmed && !confirmed.updateAvailable && !isUpgrading(confirmed)) setConfirmingKey('');

  return {
    confirmingKey,
    noticeOpen,
    isUpgrading,
    isRequired: running.isRequired,
    ask: ({ appKey }: AiApplication) => setConfirmingKey(appKey),
    showNotice: ({ appKey }: AiApplication) => setNoticeKey(appKey),
    close() {
      setConfirmingKey('');
      setNoticeKey('');
    },
    upgradeOpenApplication(application: AiApplication) {
      // Checked at the moment of confirming, because the list may have changed while the dialog
      // was open.
      if (application.updateAvailable && application.availableVersion) void save.run(application);
    },
  };
}

export function UpgradeBadge({ application, upgrade }: { application: AiApplication; upgrade: Upgrade }) {
  const upgrading = upgrade.isUpgrading(application);
  // Shown only for an active marketplace application. A running upgrade keeps the badge even when
  // `updateAvailable` is already false.
  if (application.source !== 'saas' || application.deploymentStatus !== 'active' || !(application.updateAvailable || upgrading))
    return null;
  return (
    <Button
      data-saas-upgrade-action=""
      size="small"
      variant="contained"
      color="error"
      aria-label={`有新版本，可升级至 ${application.availableVersion?.displayVersion || '新版本'}`}
      onClick={() => (upgrading ? upgrade.showNotice(application) : upgrade.ask(application))}
      sx={{ flexShrink: 0, height: 24, minHeight: 24, px: 1, fontSize: fontSizes.caption }}
    >
      {upgrading ? '升级中' : '有新版本'}
    </Button>
  );
}

/** The confirmation of an upgrade, and the notice that one is under way. */
export function UpgradeDialogs({ selected, upgrade }: { selected?: AiApplication; upgrade: Upgrade }) {
  // The confirmation belongs to the selected application only. Selecting another one hides it
  // without clearing the key.
  const confirming = selected?.appKey === upgrade.confirmingKey ? selected : undefined;
  // Must stay above the returns below, since React needs the same hooks in the same order on every
  // render.
  useFrozenView('browser-dialog:saas-management', selected?.source === 'saas' && (confirming !== undefined || upgrade.noticeOpen));
  // Checked before the confirmation, so an application that is already upgrading cannot be
  // confirmed a second time.
  if (upgrade.noticeOpen || (confirming && upgrade.isUpgrading(confirming))) return <UpgradingNotice onClose={upgrade.close} />;
  if (!confirming) return null;

  // Without an available version all three are undefined, and the title, the notes and the
  // declaration each fall back to a general text.
  const { displayVersion, releaseNotes, manifest } = confirming.availableVersion ?? {};
  return (
    <OverlayFrame
      title={`确认升级至 ${displayVersion || '最新版本'}`}
      onClose={upgrade.close}
      footer={
        <DialogButtons
          color={confirming.updateRequired ? 'error' : 'primary'}
          onCancel={upgrade.close}
          onConfirm={() => upgrade.upgradeOpenApplication(confirming)}
        >
          确认升级
        </DialogButtons>
      }
    >
      <Stack spacing={1.5}>
        <NoticeAlert severity="info">新版本的能力和数据声明需要由团队管理员重新确认。</NoticeAlert>
        <div>
          <Box component="h3" sx={{ m: 0, mb: 0.5, fontSize: fontSizes.body, fontWeight: 600 }}>
            更新说明
          </Box>
          <Box sx={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>{releaseNotes || '开发者未填写更新说明。'}</Box>
        </div>
        {manifest && <div>{capabilityLine(manifest)}</div>}
        {manifest ? <DataFlowList manifest={manifest} /> : <NoticeAlert severity="info">这是历史版本，沿用旧版安全声明。</NoticeAlert>}
      </Stack>
    </OverlayFrame>
  );
}

/**
 * Closing this only hides it; the upgrade continues and the badge can open the notice again.
 */
function UpgradingNotice({ onClose }: { onClose(): void }) {
  return (
    <Dialog open maxWidth="xs" fullWidth onClose={onClose} slotProps={{ paper: { 'aria-label': '应用正在升级中' } }}>
      <DialogContent>
        <ProgressView label="应用正在升级中" title="应用正在升级中" lines={['你可以关闭离开', '独立部署应用整体升级需要 10 分钟左右']} />
      </DialogContent>
      <DialogActions>
        <Button variant="text" color="inherit" onClick={onClose}>
          关闭
        </Button>
      </DialogActions>
    </Dialog>
  );
}
