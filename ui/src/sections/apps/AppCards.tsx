/*
 * Draws applications as cards, either in titled grid sections or as a row of launcher cards that
 * behave like tabs. Both kinds share their look and the icon with its unread badge. The caller
 * supplies the applications and the counts, and gets the clicked application back through onOpen.
 * The cards don't check access or upgrades themselves.
 */
import type { AiApplication } from '../../../../common/api/apps';
import {
  Badge,
  Box,
  ButtonBase,
  brandColor,
  ChevronRightIcon,
  CoverButton,
  cardTokens,
  fontSizes,
  lineClamp,
  oneLine,
  panelRadius,
  TaskDoneIcon,
  uiColors,
} from '../../kit';
import { AppIconTile, type IconComponent } from '../../shared/applications/AppIcon';
import { ApprovalIcon } from './icons';

/**
 * Counts by appKey. A key may be missing, which the cards treat as zero.
 */
type UnreadCounts = Readonly<Record<string, number>>;

interface ApplicationsProps {
  applications: AiApplication[];
  unreadCounts: UnreadCounts;
  /**
   * Receives the whole application, so the caller can judge its access and source before opening
   * it.
   */
  onOpen(application: AiApplication): void;
}

/** The icons of the entries that this client defines itself. */
const ownIcons: Record<string, IconComponent> = { 'task-collaboration': TaskDoneIcon, 'approval-management': ApprovalIcon };

/** An application's icon with its unread notices: their number, or on a tab a dot. */
export function BadgedIcon({ application, unreadCount, compact }: { application: AiApplication; unreadCount: number; compact?: boolean }) {
  // The source is checked as well as the key, so an application from elsewhere with the same key
  // doesn't get the client's own icon.
  const Icon = application.source === 'desktop' ? ownIcons[application.appKey] : undefined;
  // Zero hides the badge. A count of 120 is drawn as 99+, or as a plain dot when compact.
  return (
    <Badge color="error" variant={compact ? 'dot' : 'standard'} badgeContent={unreadCount || undefined} invisible={!unreadCount} max={99}>
      <AppIconTile application={{ ...application, Icon }} compact={compact} />
    </Badge>
  );
}

/**
 * Spread first into both kinds of card, so their own entries can override it. With minWidth 0 a
 * card may become narrower than its text, which the shortened lines rely on.
 */
const cardLook = {
  justifyContent: 'flex-start',
  gap: 1.5,
  minWidth: 0,
  font: 'inherit',
  textAlign: 'left',
  borderRadius: panelRadius,
  border: cardTokens.border,
  backgroundColor: uiColors.surface,
  transition: 'border-color 160ms, box-shadow 160ms',
  '&:hover': { borderColor: brandColor.main, boxShadow: cardTokens.hoverShadow },
} as const;
const descriptionLook = { mt: 0.25, fontSize: fontSizes.caption, lineHeight: 1.5, color: uiColors.subtle } as const;

/**
 * An empty list would still draw the heading with a 0 beside it, so empty categories have to be
 * left out by the caller.
 */
export function AppCategorySection({ name, applications, unreadCounts, onOpen }: ApplicationsProps & { name: string }) {
  return (
    <Box component="section" aria-label={name} sx={{ mb: 3 }}>
      <Box component="h2" sx={{ m: 0, mb: 1.25, fontSize: fontSizes.body, fontWeight: 600 }}>
        {name}
        <Box component="span" sx={{ ml: 1, fontSize: fontSizes.caption, fontWeight: 400, color: uiColors.subtle }}>
          {applications.length}
        </Box>
      </Box>
      <Box sx={{ display: 'grid', gridTemplateColumns: { xs: '1fr', sm: 'repeat(2, 1fr)', lg: 'repeat(4, 1fr)' }, gap: 1.5 }}>
        {applications.map(application => (
          <AppCard key={application.appKey} application={application} unreadCount={unreadCounts[application.appKey]} onOpen={onOpen} />
        ))}
      </Box>
    </Box>
  );
}

/**
 * A missing count arrives as undefined and becomes 0 here.
 */
function AppCard({
  application,
  unreadCount = 0,
  onOpen,
}: { application: AiApplication; unreadCount?: number } & Pick<ApplicationsProps, 'onOpen'>) {
  // The card is a plain box with a single button laid over it, so a click anywhere opens the
  // application and assistive technology finds one button named 打开 plus the name. The relative
  // position makes the box the frame for that button. The height is fixed, which is why the
  // description is cut after two lines.
  return (
    <Box sx={{ ...cardLook, position: 'relative', display: 'flex', alignItems: 'center', height: 92, pl: 2, pr: 1 }}>
      <BadgedIcon application={application} unreadCount={unreadCount} />
      <Box component="span" sx={{ flex: 1, minWidth: 0 }}>
        <Box component="span" data-app-card-title="" sx={{ ...oneLine, display: 'block', fontWeight: 600, color: uiColors.textStrong }}>
          {application.name}
        </Box>
        <Box component="span" sx={{ ...descriptionLook, ...lineClamp(2) }}>
          {application.description}
        </Box>
      </Box>
      <ChevronRightIcon sx={{ fontSize: 18, color: uiColors.subtle }} />
      <CoverButton data-app-card={application.source} aria-label={`打开${application.name}`} onClick={() => onOpen(application)} />
    </Box>
  );
}

/** For a team with so few applications that it needs no home view. */
export function LauncherCards({ applications, unreadCounts, selectedKey, onOpen }: ApplicationsProps & { selectedKey?: string }) {
  // Many cards scroll sideways instead of wrapping, so the row stays one card high above the
  // application.
  return (
    <Box role="tablist" aria-label="AI 应用切换" sx={{ display: 'flex', gap: 1.5, pb: 1.5, overflowX: 'auto' }}>
      {applications.map(application => {
        const { appKey, name, description } = application;
        // The coloured border follows aria-selected itself, so the look can't differ from the
        // announced state. Without a selectedKey no card is marked.
        return (
          <ButtonBase
            key={appKey}
            role="tab"
            aria-selected={appKey === selectedKey}
            onClick={() => onOpen(application)}
            sx={{ ...cardLook, width: 320, p: 1.5, '&[aria-selected="true"]': { borderColor: brandColor.main } }}
          >
            <BadgedIcon application={application} unreadCount={unreadCounts[appKey] ?? 0} />
            <Box component="span" sx={{ display: 'grid' }}>
              <Box component="span" sx={{ ...oneLine, fontWeight: 600 }}>
                {name}
              </Box>
              <Box component="span" sx={{ ...oneLine, ...descriptionLook }}>
                {description}
              </Box>
            </Box>
          </ButtonBase>
        );
      })}
    </Box>
  );
}
