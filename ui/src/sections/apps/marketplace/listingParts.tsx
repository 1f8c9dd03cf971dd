/*
 * Stateless pieces for displaying a marketplace listing: its action button, its icon, its
 * developer with a badge, and the style for its screenshots. The button takes its wording and
 * enabled state from the listing together with the caller's answers about busy and installed, and
 * hands the click back to the caller. The developer line reduces the listing's two identity fields
 * to one kind, which selects the badge from a table.
 */
import type { SaasMarketplaceListing } from '../../../../../common/api/apps';
import { Box, Button, brandColor, cleanTokens, oneLine, statusTones, uiColors } from '../../../kit';
import { OfficialIcon, UnverifiedIcon, VerifiedIcon, VerifiedPersonIcon } from '../icons';

export interface ListingActions {
  isBusy(listing: SaasMarketplaceListing): boolean;
  /** Whether the team has the latest version. */
  isInstalled(listing: SaasMarketplaceListing): boolean;
  onAction(listing: SaasMarketplaceListing): void;
}

export function ListingActionButton({
  listing,
  isBusy,
  isInstalled,
  onAction,
  large,
}: ListingActions & { listing: SaasMarketplaceListing; large?: boolean }) {
  // An existing installation only selects the upgrade wording and look. Whether it is current
  // comes from `isInstalled`: an outdated one offers '升级', a current one shows a disabled '已添加'.
  const { installation } = listing;
  const verb = installation ? '升级' : '添加';
  const busy = isBusy(listing);
  // Busy takes precedence, so the progress label stays until the work ends even if the listing
  // already counts as installed.
  const done = !busy && isInstalled(listing);
  return (
    <Button
      size={large ? 'large' : 'small'}
      variant={installation ? 'outlined' : 'contained'}
      disabled={busy || done}
      onClick={() => onAction(listing)}
      sx={installation && { '&, &:hover': { backgroundColor: uiColors.surface } }}
    >
      {busy ? `${verb}中…` : done ? '已添加' : verb}
    </Button>
  );
}

export function MarketplaceAppIcon({
  listing: { name, iconUrl },
  size = 64,
}: {
  listing: SaasMarketplaceListing;
  size?: number | { xs: number; sm: number };
}) {
  // Shared by the image and the letter fallback so both take the same space. The radius is a
  // percentage and scales with the size, about 14 pixels at 64.
  const look = { flexShrink: 0, width: size, height: size, borderRadius: '22%', backgroundColor: cleanTokens.color.brandSoft };
  // The icon is decorative, so the image has an empty alt text and the fallback is hidden from
  // screen readers. Without an icon address the first character of the name is shown; spreading
  // the string splits it by code point, so a leading emoji made of a surrogate pair is not cut in
  // half.
  if (iconUrl) return <Box component="img" src={iconUrl} alt="" sx={{ ...look, objectFit: 'cover' }} />;
  return (
    <Box
      component="span"
      aria-hidden
      sx={{ ...look, display: 'grid', placeItems: 'center', fontSize: 22, fontWeight: 600, color: brandColor.main }}
    >
      {[...name][0]}
    </Box>
  );
}

const badges = new Map([
  ['official', { Icon: OfficialIcon, title: '官方服务商', short: '官方', tone: statusTones.warning }],
  ['enterprise', { Icon: VerifiedIcon, title: '企业认证开发者', short: '企业', tone: statusTones.info }],
  ['personal', { Icon: VerifiedPersonIcon, title: '个人认证开发者', short: '个人', tone: statusTones.success }],
]);

function DeveloperBadge({ kind }: { kind: string }) {
  const badge = badges.get(kind);
  // Any kind without an entry in the table, not just one specific value, is shown as unverified.
  if (!badge) return <UnverifiedIcon titleAccess="未认证" sx={{ fontSize: 16, color: uiColors.subtle }} />;
  const { Icon, title, short, tone } = badge;
  return (
    <Box
      component="span"
      role="img"
      data-developer-identity={kind}
      aria-label={title}
      title={title}
      sx={{
        display: 'inline-flex',
        alignItems: 'center',
        gap: 0.25,
        flexShrink: 0,
        px: 0.5,
        borderRadius: '4px',
        fontSize: 11,
        lineHeight: '18px',
        color: tone.color,
        backgroundColor: tone.background,
      }}
    >
      <Icon sx={{ fontSize: 13 }} />
      {short}
    </Box>
  );
}

/** A listing's developer with their verification badge. */
export function DeveloperLine({ listing }: { listing: SaasMarketplaceListing }) {
  // The official flag wins over the verification type: an official provider whose type is
  // 'personal' still gets the '官方' badge.
  return (
    <Box component="span" sx={{ display: 'flex', alignItems: 'center', gap: 0.75, minWidth: 0 }}>
      <DeveloperBadge kind={listing.officialServiceProvider ? 'official' : listing.developerVerificationType} />
      <Box component="span" sx={oneLine}>
        {listing.developerEnterpriseName}
      </Box>
    </Box>
  );
}

/** A whole screenshot in a frame of 16 to 9. */
export const screenshotLook = {
  display: 'block',
  width: '100%',
  aspectRatio: '16 / 9',
  objectFit: 'contain',
  backgroundColor: uiColors.canvas,
} as const;
