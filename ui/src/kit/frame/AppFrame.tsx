import Box from '@mui/material/Box';
import { type ComponentType, createContext, type ReactNode, useContext, useId, useState } from 'react';
import { useRecord } from '../data';
import { AppContextActions, fontSizes, LoadFailure, oneLine, RegionalLoading, uiColors, workspaceTokens } from '../layout';
import { canStayOpen, confirmLeaving } from '../overlay/unsavedEdits';
import { jsonStorage } from '../storage/jsonStorage';
import { ModuleNavigation } from './ModuleNavigation';
import { ModulePages } from './ModulePages';
import { NoAccessState } from './NoPermissionNotice';

/** What the signed-in member may do in an application. */
export interface AppAccess {
  allowed: boolean;
  manageable: boolean;
  menuKeys: string[];
}

export interface AppModule {
  key: string;
  label: string;
  icon: ComponentType<{ sx?: object }>;
  /** Called only while the module is shown; a lazy component loads then. */
  page(): ReactNode;
  hint?: string;
  group?: string;
  /** Not in the navigation: only `selected` leads to it. */
  unlisted?: boolean;
}

export interface AppFrameProps {
  name: string;
  /** If set, the application's name is shown above the page, with this text below it. */
  subtitle?: string;
  /** Accessible name of the navigation. */
  navigationLabel?: string;
  /** Below this width the navigation is hidden; by default the modules are shown in a row above the page instead. */
  hideNavigationBelow?: number;
  modules: readonly AppModule[];
  access(): Promise<AppAccess>;
  /** How long the loaded rights are reused when the application is reopened. */
  accessFreshMs?: number;
  /** Applies until the rights are loaded, for members whose rights are already known. */
  startAccess?: AppAccess;
  /** By default: the granted keys, plus `settings` for managers. */
  opens?(module: AppModule, access: AppAccess): boolean;
  /** With `onSelect` the host keeps the chosen module. */
  selected?: string;
  onSelect?(key: string): void;
  /** Storage key under which the selection is remembered between visits. */
  rememberAs?: string;
  /** Shown while the rights are loading. */
  loadingText?: string;
  /** Shown if the rights could not be loaded; defaults to a text with the application's name. */
  failureTitle?: string;
  /** What a member without any module sees. */
  refusal?: ReactNode;
  /** A function gives the actions of the module that is shown; `leave` asks before `go` replaces a page with edits. */
  headerActions?: ReactNode | ((shown: AppModule, access: AppAccess, leave: (go: () => void) => void) => ReactNode);
  underNavigation?: ReactNode;
  /** A view that is not a module; it replaces the page. */
  children?: ReactNode;
  [marker: `data-${string}`]: string;
}

const noAccess: AppAccess = { allowed: false, manageable: false, menuKeys: [] };
const Access = createContext(noAccess);

/** The rights of the application around this page. */
export const useAppAccess = (): AppAccess => useContext(Access);

const opensByKey = (module: AppModule, { allowed, manageable, menuKeys }: AppAccess) =>
  module.key === 'settings' ? manageable : allowed && menuKeys.includes(module.key);

/** The frame of a business application: loads the member's rights and shows the permitted modules, one page at a time. */
export function AppFrame(props: AppFrameProps) {
  const { name, modules, startAccess, opens = opensByKey, rememberAs, refusal } = props;
  const frame = useId();
  const placeOf = (key: string) => `${frame} ${key}`;
  const read = useRecord('app-access', name, props.access, props.accessFreshMs);
  const access = read.value ?? startAccess;
  const [kept, setKept] = useState<string | undefined>(() =>
    rememberAs ? jsonStorage.get<string | undefined>(rememberAs, undefined) : undefined,
  );

  if (read.error !== undefined && !read.value)
    return (
      <LoadFailure
        title={props.failureTitle ?? `${name}加载失败`}
        description={read.error}
        onReload={read.reload}
        sx={{ minHeight: 420 }}
      />
    );
  if (!access) return <RegionalLoading minHeight={420} label={props.loadingText} />;

  const open = modules.filter(module => opens(module, access));
  const listed = open.filter(module => !module.unlisted);
  if (listed.length === 0) return refusal ?? <NoAccessState title={`当前暂无${name}权限`} description="请联系团队管理员开通。" />;

  const wanted = props.selected ?? kept;
  const shown = open.find(module => module.key === wanted) ?? listed[0];
  const select = (key: string) => {
    props.onSelect?.(key);
    setKept(key);
    if (rememberAs) jsonStorage.set(rememberAs, key);
  };
  const markers = Object.fromEntries(Object.entries(props).filter(([name]) => name.startsWith('data-')));
  const actions =
    typeof props.headerActions === 'function'
      ? props.headerActions(shown, access, go => confirmLeaving(go, placeOf(shown.key)))
      : props.headerActions;
  return (
    <Access value={access}>
      <WorkspaceShell
        {...props}
        headerActions={actions}
        placeOf={placeOf}
        markers={markers}
        modules={listed}
        shown={shown}
        onSelect={select}
      />
    </Access>
  );
}

function WorkspaceShell({
  name,
  subtitle,
  navigationLabel = `${name}导航`,
  hideNavigationBelow,
  modules,
  shown,
  onSelect,
  headerActions,
  underNavigation,
  children,
  markers,
  placeOf,
}: Pick<AppFrameProps, 'name' | 'subtitle' | 'navigationLabel' | 'hideNavigationBelow' | 'modules' | 'underNavigation' | 'children'> & {
  headerActions: ReactNode;
  shown: AppModule;
  onSelect(key: string): void;
  markers: object;
  placeOf(key: string): string;
}) {
  function leaveFor(key: string) {
    const place = placeOf(shown.key);
    const keepsPage = key === shown.key ? !children : canStayOpen(place);
    if (keepsPage) onSelect(key);
    else confirmLeaving(() => onSelect(key), place);
  }
  return (
    <Box
      data-workspace-shell=""
      {...markers}
      sx={{ display: 'flex', flexDirection: 'column', width: '100%', height: '100%', minHeight: 0 }}
    >
      {subtitle ? <AppHeader name={name} subtitle={subtitle} actions={headerActions} /> : <AppContextActions actions={headerActions} />}
      <Box
        data-workspace-body=""
        sx={{
          display: 'flex',
          flexDirection: { xs: 'column', md: 'row' },
          gap: { xs: 1, md: workspaceTokens.navContentGap },
          flex: 1,
          minHeight: 0,
        }}
      >
        <ModuleNavigation
          label={navigationLabel}
          modules={modules}
          shown={shown}
          onSelect={leaveFor}
          hideBelow={hideNavigationBelow}
          isRaised={!!headerActions && !subtitle}
          under={underNavigation}
        />
        <Box
          component="section"
          aria-label={shown.label}
          sx={{
            flex: 1,
            minWidth: 0,
            minHeight: 0,
            overflow: 'hidden',
            border: `1px solid ${workspaceTokens.shellBorder}`,
            borderRadius: workspaceTokens.shellRadius,
            backgroundColor: workspaceTokens.shellBg,
          }}
        >
          <ModulePages shown={shown} view={children} placeOf={placeOf} />
        </Box>
      </Box>
    </Box>
  );
}

/** The application's name on one low line, so that it doesn't compete with the title of the page below it. */
export function AppHeader({ name, subtitle, actions }: { name: string; subtitle: string; actions?: ReactNode }) {
  return (
    <Box component="header" sx={{ display: 'flex', alignItems: 'center', gap: 1.5, flexShrink: 0, minHeight: 32, px: 1, pb: 0.5 }}>
      <Box component="h1" sx={{ m: 0, flexShrink: 0, fontSize: fontSizes.body, fontWeight: 600, color: uiColors.textStrong }}>
        {name}
      </Box>
      <Box sx={{ ...oneLine, flex: 1, fontSize: fontSizes.caption, color: uiColors.muted }}>{subtitle}</Box>
      {actions}
    </Box>
  );
}
