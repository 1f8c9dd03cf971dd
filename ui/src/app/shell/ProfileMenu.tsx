/*
 * Shows the user's wallet balance, personal actions and teams in a menu beside the avatar.
 * Mounting it loads the teams and the wallet in two independent requests, and their rows appear
 * once the values are there. Personal actions close the menu before they run, while choosing
 * another team leaves it open, so that the rows can show the progress given by switchingTo.
 */
import { useEffect, useState } from 'react';
import { authApi, type EnterpriseChoice, type EnterpriseSession } from '../../api';
import { walletApi, walletTotalCents } from '../../api/wallet';
import {
  Box,
  CheckIcon,
  Divider,
  fontSizes,
  formatYuanFromCents,
  MemberAvatar,
  Menu,
  MenuItem,
  oneLine,
  Spinner,
  uiColors,
} from '../../kit';
import { sidebarMetrics } from './AppSidebar';

interface ProfileMenuProps {
  anchor: HTMLElement;
  session: EnterpriseSession;
  unread: number;
  ambassadorActive: boolean;
  /**
   * Id of the team being entered; while set, every team row is disabled and the matching one shows
   * a spinner.
   */
  switchingTo?: string;
  onClose(): void;
  onOpenNotices(): void;
  onEditProfile(): void;
  onNewAccount(): void;
  onOpenWallet(): void;
  onOpenAmbassador(): void;
  onSwitchTeam(choice: EnterpriseChoice): void;
  onLogout(): void;
}

/** The personal menu, opened from the user's avatar. */
export function ProfileMenu(props: ProfileMenuProps) {
  const { anchor, session, unread, switchingTo, onClose } = props;
  const { teams, walletCents } = usePersonalFacts();
  // Wraps an action into a click handler that calls onClose first.
  const and = (run: () => void) => () => {
    onClose();
    run();
  };
  return (
    <Menu
      open
      anchorEl={anchor}
      onClose={onClose}
      anchorOrigin={{ vertical: 'bottom', horizontal: 'right' }}
      transformOrigin={{ vertical: 'bottom', horizontal: 'left' }}
      slotProps={{ paper: { sx: { width: sidebarMetrics.profileMenuWidth, ml: 1.5 } }, list: { 'aria-label': '个人菜单' } }}
      sx={{ '& .MuiMenuItem-root': { justifyContent: 'space-between', gap: 1 } }}
    >
      <Box role="presentation" sx={{ display: 'flex', alignItems: 'center', gap: 1.25, px: 1, py: 1 }}>
        <MemberAvatar name={session.user.displayName} url={session.user.avatarUrl} size={36} />
        <Box sx={{ minWidth: 0 }}>
          <Box sx={{ ...oneLine, fontWeight: 600, color: uiColors.textStrong }}>{session.user.displayName}</Box>
          <Box sx={{ ...oneLine, fontSize: fontSizes.caption, color: uiColors.subtle }}>{session.enterpriseName}</Box>
        </Box>
      </Box>
      {walletCents !== undefined && (
        <MenuItem data-opens-page="" onClick={and(props.onOpenWallet)}>
          钱包余额
          <Box component="span" sx={{ fontFamily: '"Roboto", "Helvetica Neue", Arial, sans-serif', fontVariantNumeric: 'tabular-nums' }}>
            {formatYuanFromCents(walletCents)}
          </Box>
        </MenuItem>
      )}
      <Divider />
      <MenuItem autoFocus onClick={and(props.onOpenNotices)}>
        通知中心
        {unread > 0 && <Box sx={{ fontSize: fontSizes.caption, color: 'error.main' }}>{unread} 条未读</Box>}
      </MenuItem>
      <MenuItem onClick={and(props.onEditProfile)}>编辑个人资料</MenuItem>
      <MenuItem onClick={and(props.onNewAccount)}>创建新账号</MenuItem>
      {props.ambassadorActive && (
        <MenuItem data-opens-page="" onClick={and(props.onOpenAmbassador)}>
          代理中心
        </MenuItem>
      )}
      {teams.length > 1 && [
        <Divider key="divider" />,
        <Box key="title" role="presentation" sx={{ px: 1, pt: 0.5, fontSize: fontSizes.caption, color: uiColors.subtle }}>
          切换团队
        </Box>,
        ...teams.map(team => (
          <MenuItem
            key={team.enterpriseId}
            selected={team.enterpriseId === session.enterpriseId}
            disabled={switchingTo !== undefined}
            onClick={() => (team.enterpriseId === session.enterpriseId ? onClose() : props.onSwitchTeam(team))}
          >
            <Box component="span" sx={oneLine}>
              {team.enterpriseName}
            </Box>
            {team.enterpriseId === session.enterpriseId && (
              <Box component="span" sx={{ display: 'flex' }}>
                <CheckIcon titleAccess="当前团队" sx={{ fontSize: 16 }} />
              </Box>
            )}
            {team.enterpriseId === switchingTo && <Spinner placement="inline" aria-label="正在切换" />}
          </MenuItem>
        )),
      ]}
      <Divider />
      <MenuItem onClick={and(props.onLogout)}>退出登录</MenuItem>
    </Menu>
  );
}

/** Loaded when the menu opens; values that fail to load are not shown. */
function usePersonalFacts() {
  // Stays empty until loaded; the team part needs at least two entries, so a user with one team
  // sees no switcher.
  const [teams, setTeams] = useState<EnterpriseChoice[]>([]);
  // Undefined hides the row, while a loaded balance of 0 is shown.
  const [walletCents, setWalletCents] = useState<number>();
  // The empty dependency list suits a menu that AppShell mounts anew at each opening, so each
  // opening asks again.
  useEffect(() => {
    // Keeps an answer that arrives after the menu has closed from setting state.
    let cancelled = false;
    // Given as the rejection handler, so one failed request is swallowed without touching the
    // other or raising an unhandled rejection.
    const ignore = () => {};
    authApi.listEnterprises().then(answer => !cancelled && setTeams(answer.enterprises ?? []), ignore);
    // A response without a wallet leaves the row hidden; otherwise the parts are summed, as 5
    // withdrawable and 7 pending cents to 12.
    walletApi.getWallet().then(({ wallet }) => !cancelled && wallet && setWalletCents(walletTotalCents(wallet)), ignore);
    return () => {
      cancelled = true;
    };
  }, []);
  return { teams, walletCents };
}
