/*
 * Draws the fixed rail at the left: draggable rows, a scrolling list of menu entries, sections
 * pinned to the foot, and the user's avatar button. It holds no state; the caller decides what is
 * listed and selected, and clicks go back through two callbacks, one with a section id and one
 * with the pressed button as the menu's anchor. Listed and foot entries share RailButton, wrapped
 * in a tooltip that may add props to it, and EntryIcon picks the picture of a listed entry.
 */
import type { ReactNode } from 'react';
import { NavIcon } from '../../host/menu/NavIcon';
import type { SidebarItem } from '../../host/menu/navigation';
import type { Section } from '../../host/sections';
import { WindowControls } from '../../host/WindowControls';
import { Badge, Box, ButtonBase, brandColor, cleanTokens, Divider, MemberAvatar, oneLine, radii, Skeleton, uiColors } from '../../kit';
import { AssistantAvatar } from '../../shared/assistant/AssistantAvatar';
import { BrandWordmark } from './BrandWordmark';
import { NavTooltip } from './NavTooltip';
import { RailScroller } from './RailScroller';

/**
 * Sizes in pixels, exported because the personal menu takes its width from here. topSpace is
 * turned into a px string where it is used, since a bare number in sx padding is multiplied by the
 * theme's spacing: with the default of 8, 4 would become 32 pixels.
 */
export const sidebarMetrics = {
  width: 80,
  brandFontSize: 16,
  assistantAvatarSize: 36,
  assistantBorderWidth: 2,
  navigationItemMinHeight: 60,
  navigationIconSize: 24,
  navigationLabelSize: 11,
  profileRowHeight: 44,
  profileAvatarSize: 36,
  profileMenuWidth: 248,
  topSpace: 4,
  dragRowHeight: 16,
  brandRowHeight: 40,
} as const;
const size = sidebarMetrics;

interface AppSidebarProps {
  items: SidebarItem[];
  /**
   * Compared with the ids of both listed and foot entries; an id in neither list selects nothing.
   */
  active: string;
  /**
   * While false, skeletonCount placeholders stand in for the items, which are ignored.
   */
  ready: boolean;
  skeletonCount: number;
  userAvatar?: string;
  displayName: string;
  /**
   * Drives the dot on the avatar, which shows no number; the count is given in the button's label,
   * so 3 adds “，3 条未读通知” and 0 adds nothing.
   */
  unread: number;
  /** Sections shown at the bottom of the rail, above the user's avatar. */
  footItems: Section[];
  onNavigate(sectionId: string): void;
  /**
   * Gets the button itself, even when the click lands on the picture inside it.
   */
  onOpenProfile(anchor: HTMLElement): void;
}

/** The navigation at the left of the window. */
export function AppSidebar(props: AppSidebarProps) {
  const { items, active, ready, skeletonCount, userAvatar, displayName, unread, onNavigate } = props;
  return (
    <Box
      component="aside"
      data-clean-sidebar=""
      sx={{
        display: 'flex',
        flexDirection: 'column',
        flexShrink: 0,
        width: size.width,
        height: '100%',
        pt: `${size.topSpace}px`,
        pb: 1,
        overflow: 'hidden',
        borderRight: `1px solid ${uiColors.border}`,
        backgroundColor: uiColors.surface,
      }}
    >
      <Box sx={{ ...row, minHeight: size.dragRowHeight, WebkitAppRegion: 'drag' }}>
        <WindowControls />
      </Box>
      <Box sx={{ ...row, minHeight: size.brandRowHeight, WebkitAppRegion: 'drag' }}>
        <BrandWordmark size={size.brandFontSize} weight={700} />
      </Box>
      <RailScroller label="主导航">
        {ready
          ? items.map(item => (
              <NavTooltip key={item.id} label={item.label}>
                <RailButton
                  label={item.label}
                  selected={active === item.id}
                  onClick={() => onNavigate(item.id)}
                  icon={<EntryIcon item={item} />}
                />
              </NavTooltip>
            ))
          : Array.from({ length: skeletonCount }, (_, index) => <Skeleton key={index} variant="rounded" height={38} />)}
      </RailScroller>
      {props.footItems.map(({ id, label, icon: Icon }) => (
        <Box key={id} sx={{ px: 1, pt: 1 }}>
          <NavTooltip label={label}>
            <RailButton
              data-developer-center-nav={id === 'developer' ? '' : undefined}
              label={label}
              selected={active === id}
              onClick={() => onNavigate(id)}
              minHeight={62}
              bordered
              icon={
                <Box
                  sx={{
                    display: 'grid',
                    placeItems: 'center',
                    width: 28,
                    height: 28,
                    borderRadius: '8px',
                    backgroundColor: uiColors.canvas,
                  }}
                >
                  <Icon sx={{ fontSize: 20 }} />
                </Box>
              }
            />
          </NavTooltip>
        </Box>
      ))}
      <Divider sx={{ mx: 1.5, my: 1 }} />
      <Box sx={{ px: 1 }}>
        <ButtonBase
          data-sidebar-profile=""
          aria-haspopup="menu"
          aria-label={`${displayName}，打开个人菜单${unread ? `，${unread} 条未读通知` : ''}`}
          onClick={event => props.onOpenProfile(event.currentTarget)}
          sx={{
            width: '100%',
            minHeight: size.profileRowHeight,
            borderRadius: `${radii.control}px`,
            '&:hover': { backgroundColor: uiColors.canvas },
          }}
        >
          <Badge variant="dot" color="error" overlap="circular" invisible={unread === 0}>
            <MemberAvatar name={displayName} url={userAvatar} size={size.profileAvatarSize} />
          </Badge>
        </ButtonBase>
      </Box>
    </Box>
  );
}

/**
 * Shared by the two draggable rows; without flexShrink 0 a low window could squeeze them.
 */
const row = { display: 'flex', alignItems: 'center', justifyContent: 'center', flexShrink: 0 } as const;

/**
 * The id is tested first, so the wubao entry shows the assistant's avatar even if it has an icon
 * of its own. An icon component comes next, and NavIcon handles entries that have just a key, a
 * picture address or a name.
 */
function EntryIcon({ item }: { item: SidebarItem }) {
  if (item.id === 'wubao') return <AssistantAvatar size={size.assistantAvatarSize} ring={size.assistantBorderWidth} />;
  if (item.icon) return <item.icon sx={{ fontSize: size.navigationIconSize }} />;
  return <NavIcon iconKey={item.iconKey} iconUrl={item.iconUrl} name={item.label} size={size.navigationIconSize} />;
}

interface RailButtonProps {
  label: string;
  icon: ReactNode;
  /**
   * Also sets aria-current, so the selection is not shown by looks alone.
   */
  selected: boolean;
  /**
   * Falls back to 60; foot entries ask for 62.
   */
  minHeight?: number;
  bordered?: boolean;
  onClick(): void;
  'data-developer-center-nav'?: string;
}

/**
 * rest carries the data attribute and, on the desktop, the title and aria-label that NavTooltip
 * clones onto the button; dropping it would lose the tooltip there. It is spread first, so the
 * attributes set here win over it.
 */
function RailButton({ label, icon, selected, minHeight = size.navigationItemMinHeight, bordered, onClick, ...rest }: RailButtonProps) {
  return (
    <ButtonBase
      {...rest}
      aria-current={selected ? 'page' : undefined}
      onClick={onClick}
      sx={{
        display: 'flex',
        flexDirection: 'column',
        justifyContent: 'center',
        gap: '4px',
        width: '100%',
        minWidth: 0,
        minHeight,
        px: 0.25,
        borderRadius: `${radii.panel}px`,
        border: bordered ? `1px solid ${selected ? brandColor.main : uiColors.border}` : 0,
        color: selected ? brandColor.main : uiColors.muted,
        backgroundColor: selected ? cleanTokens.color.brandSoft : 'transparent',
        '&:hover': { backgroundColor: selected ? cleanTokens.color.brandSoft : uiColors.canvas },
      }}
    >
      {icon}
      <Box
        component="span"
        sx={{
          maxWidth: '100%',
          ...oneLine,
          fontSize: size.navigationLabelSize,
          fontWeight: selected ? 600 : 500,
          lineHeight: 1.3,
          textAlign: 'center',
        }}
      >
        {label}
      </Box>
    </ButtonBase>
  );
}
