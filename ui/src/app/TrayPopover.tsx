import { type ComponentType, type ReactNode, useEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import type { TrayAction } from '../../../common/bridge';
import { authApi, type EnterpriseSession, enterpriseApi } from '../api';
import { qiwu } from '../host/desktop';
import { findSection } from '../host/sections';
import { Box, ButtonBase, Divider, MemberAvatar, OpenWindowIcon, oneLine, RegionalLoading, SignOutIcon, uiColors } from '../kit';
import { AssistantAvatar } from '../shared/assistant/AssistantAvatar';

const shortcuts = [
  ['wubao', '梧宝'],
  ['library', '资料库'],
  ['browser', '浏览器'],
] as const;
const keyOf = (section: string) => `builtin:${section}`;

/** The small window beside the tray icon: the signed-in user and shortcuts into the main window. */
export function TrayPopover() {
  const [loading, setLoading] = useState(true);
  const [session, setSession] = useState<EnterpriseSession>();
  const [hiddenKeys, setHiddenKeys] = useState<string[]>([]);
  const outer = useRef<HTMLDivElement>(null);

  useEffect(() => {
    let newest = 0;
    /** With a request id, the main process waits for this refresh to finish before it shows the window. */
    async function refresh(prepareId?: number) {
      const mine = ++newest;
      setLoading(true);
      const { me, hidden } = await readPerson();
      // Drawn at once, so that the window appears with its new content and height.
      if (mine === newest)
        flushSync(() => {
          setSession(me);
          setHiddenKeys(hidden);
          setLoading(false);
        });
      if (typeof prepareId === 'number') qiwu?.trayReady(prepareId);
    }
    void refresh();
    const stop = qiwu?.onTrayPrepare(refresh);
    return () => {
      newest = -1;
      stop?.();
    };
  }, []);

  // Keep the window as tall as its content.
  useEffect(() => {
    const element = outer.current;
    if (!element) return;
    const report = () => qiwu?.trayResize(Math.ceil(element.getBoundingClientRect().height));
    report();
    const observer = new ResizeObserver(report);
    observer.observe(element);
    return () => observer.disconnect();
  });

  return (
    <Box ref={outer} sx={{ display: 'flow-root', backgroundColor: uiColors.surface }}>
      {loading ? (
        <RegionalLoading minHeight={160} />
      ) : session ? (
        <Person session={session} hiddenKeys={hiddenKeys} />
      ) : (
        <>
          <Box sx={{ display: 'grid', justifyItems: 'center', gap: 1, py: 2.5, color: uiColors.muted }}>
            <AssistantAvatar size={44} />
            尚未登录
          </Box>
          <Divider />
          <Box sx={{ p: 0.75 }}>
            <TrayRow action="open" label="打开主界面" icon={<OpenWindowIcon />} />
            <TrayRow action="quit" label="退出应用" icon={<SignOutIcon />} danger />
          </Box>
        </>
      )}
    </Box>
  );
}

/** The signed-in user and the menu entries that their team hides. If the menu can't be loaded, no shortcut is shown. */
async function readPerson(): Promise<{ me?: EnterpriseSession; hidden: string[] }> {
  try {
    const me = await authApi.getMe();
    const menu = await enterpriseApi.getDesktopNav().catch(() => undefined);
    return { me, hidden: menu?.hiddenBuiltinKeys ?? shortcuts.map(([section]) => keyOf(section)) };
  } catch {
    return { hidden: [] };
  }
}

function Person({ session: { user }, hiddenKeys }: { session: EnterpriseSession; hiddenKeys: string[] }) {
  const name = user.displayName || '用户';
  const rows = shortcuts.filter(([section]) => !hiddenKeys.includes(keyOf(section)));
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, px: 2, py: 1.5 }}>
        <MemberAvatar name={name} url={user.avatarUrl} size={40} />
        <Box sx={{ ...oneLine, fontWeight: 600 }}>{name}</Box>
      </Box>
      <Divider />
      {rows.length > 0 && (
        <>
          <Box sx={{ p: 0.75 }}>
            {rows.map(([section, label]) => (
              <TrayRow key={section} action={section} label={label} icon={iconOf(section)} />
            ))}
          </Box>
          <Divider />
        </>
      )}
      <Box sx={{ p: 0.75 }}>
        <TrayRow action="quit" label="退出应用" icon={<SignOutIcon />} />
      </Box>
    </>
  );
}

function iconOf(section: string): ReactNode {
  if (section === 'wubao') return <AssistantAvatar size={22} />;
  const Icon: ComponentType<{ sx?: object }> = findSection(section)!.icon;
  return <Icon />;
}

function TrayRow({ action, label, icon, danger = false }: { action: TrayAction; label: string; icon: ReactNode; danger?: boolean }) {
  return (
    <ButtonBase
      onClick={() => void qiwu?.trayAction(action).catch(() => {})}
      sx={{
        display: 'flex',
        justifyContent: 'flex-start',
        gap: 1.25,
        width: '100%',
        minHeight: 40,
        px: 1.25,
        borderRadius: 1,
        color: danger ? 'error.main' : uiColors.text,
        '& .MuiSvgIcon-root': { fontSize: 20, mx: '1px', color: danger ? 'error.main' : uiColors.subtle },
        '&:hover': { backgroundColor: uiColors.canvas },
      }}
    >
      {icon}
      {label}
    </ButtonBase>
  );
}
