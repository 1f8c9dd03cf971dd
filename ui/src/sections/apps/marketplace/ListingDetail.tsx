/*
 * Shows one marketplace listing in full: a hero with the action button, a row of facts,
 * screenshots, and the texts its developer wrote. Everything is derived from the listing on each
 * render, and the component keeps no state of its own. The action callbacks aren't used here but
 * handed through the hero to the button. Optional parts are left out or replaced by a fallback
 * text when the developer supplied nothing.
 */
import type { ReactNode } from 'react';
import type { MarketplaceCategory, SaasMarketplaceListing } from '../../../../../common/api/apps';
import {
  Box,
  Button,
  cardTokens,
  fontSizes,
  lineClamp,
  OpenInNewIcon,
  outsideLink,
  panelRadius,
  uiColors,
  useImagePreview,
} from '../../../kit';
import { Breadcrumb } from '../Breadcrumb';
import { DeveloperLine, ListingActionButton, type ListingActions, MarketplaceAppIcon } from './listingParts';
import { ScreenshotCarousel } from './ScreenshotCarousel';

interface ListingDetailProps extends ListingActions {
  listing: SaasMarketplaceListing;
  categories: MarketplaceCategory[];
  /**
   * Leaves the marketplace for the AI applications, the first step of the breadcrumb.
   */
  onBack(): void;
  /**
   * Goes back one level, to the marketplace's list.
   */
  onMarketplace(): void;
}

/**
 * Adds a "v" only before a digit: "1.2.0" becomes "v1.2.0", while "v1.2.0" or "beta" stays as it
 * is.
 */
const formatVersion = (displayVersion: string) => (/^\d/.test(displayVersion) ? `v${displayVersion}` : displayVersion);

/**
 * `actions` collects the remaining props, which are the ones from ListingActions, so a new action
 * reaches the button without a change here.
 */
export function ListingDetail({ listing, categories, onBack, onMarketplace, ...actions }: ListingDetailProps) {
  const { name, description, introduction, introductionImages, marketplaceCategoryKey, latestVersion } = listing;
  const { openImagePreview } = useImagePreview();
  const version = formatVersion(latestVersion.displayVersion);
  // The title doubles as the name and alternative text in the preview. An image without a caption,
  // or with an empty one, gets a number counted from 1.
  const screenshots = introductionImages.map((image, index) => ({ ...image, title: image.caption || `${name}产品截图 ${index + 1}` }));
  // The index refers to `screenshots`, which the carousel and the preview share in the same order,
  // so the preview opens at the image that was clicked.
  const preview = (initialIndex: number) =>
    openImagePreview({
      presentation: 'screenshot',
      initialIndex,
      images: screenshots.map(({ url, title }) => ({ src: url, name: title, alt: title })),
    });
  // The label is also the React key of its row and therefore has to be unique. A category that
  // isn't among the loaded ones is shown by its key.
  const facts: [string, ReactNode][] = [
    ['分类', categories.find(({ key }) => key === marketplaceCategoryKey)?.name ?? marketplaceCategoryKey],
    ['开发者', <DeveloperLine key="developer" listing={listing} />],
    ['版本', version],
  ];

  // The carousel is keyed by the listing's id, so it starts anew for another listing. The text
  // grid has a second column only when there are release notes; otherwise the introduction takes
  // the full width. Its pre-wrap keeps the developer's line breaks, and long unbroken strings may
  // wrap anywhere. A blank introduction falls back to the description, then to a fixed sentence.
  return (
    <Box data-application-marketplace-page="" data-marketplace-detail="" sx={{ height: '100%', overflowY: 'auto', px: 3, py: 2 }}>
      <Breadcrumb
        above={[
          { label: 'AI应用', onClick: onBack },
          { label: '应用广场', onClick: onMarketplace },
        ]}
        current={name}
      />
      <Hero listing={listing} {...actions} />
      <Box component="dl" sx={{ display: 'flex', flexWrap: 'wrap', columnGap: 8, rowGap: 1, m: 0, py: 2, borderBottom: cardTokens.border }}>
        {facts.map(([label, value]) => (
          <div key={label}>
            <Box component="dt" sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>
              {label}
            </Box>
            <Box component="dd" sx={{ m: 0, mt: 0.5, fontWeight: 500 }}>
              {value}
            </Box>
          </div>
        ))}
      </Box>
      {screenshots.length > 0 && (
        <Section title="产品截图" note={`${screenshots.length} 张 · 点击放大`}>
          <ScreenshotCarousel key={listing.id} images={screenshots} onPreview={preview} />
        </Section>
      )}
      <Box
        sx={{
          display: 'grid',
          gridTemplateColumns: { md: latestVersion.releaseNotes ? '2fr 1fr' : '1fr' },
          columnGap: 5,
          whiteSpace: 'pre-wrap',
          overflowWrap: 'anywhere',
          lineHeight: 1.75,
        }}
      >
        <Section title="应用介绍">{introduction?.trim() || description || '开发者暂未填写应用介绍'}</Section>
        {latestVersion.releaseNotes && (
          <Section title="版本说明" note={version}>
            {latestVersion.releaseNotes}
          </Section>
        )}
      </Box>
    </Box>
  );
}

/**
 * Draws the head of the detail page. The first introduction image, blurred and darkened, serves as
 * the backdrop, which is why the text turns white just when there is such an image.
 */
function Hero({ listing, ...actions }: ListingActions & { listing: SaasMarketplaceListing }) {
  const { name, description, experienceUrl, introductionImages } = listing;
  // Undefined for a listing without images, which then gets the plain canvas colour and inherited
  // text.
  const picture = introductionImages[0]?.url;
  // The "learn more" button appears only if this yields a link, and its attributes are spread onto
  // the anchor.
  const link = outsideLink(experienceUrl);
  // `isolation` gives the box its own stacking context, so the picture at z-index -1 lies behind
  // the text but still above the box's background. The picture is enlarged by 1.2 because blurring
  // fades its edges, and `overflow` cuts off what sticks out.
  return (
    <Box
      sx={{
        position: 'relative',
        isolation: 'isolate',
        display: 'flex',
        alignItems: 'center',
        gap: 3,
        mt: 2,
        p: 4,
        overflow: 'hidden',
        borderRadius: panelRadius,
        color: picture ? 'common.white' : undefined,
        backgroundColor: picture ? uiColors.textStrong : uiColors.canvas,
      }}
    >
      {picture && (
        <Box
          component="img"
          src={picture}
          alt=""
          sx={{
            position: 'absolute',
            inset: 0,
            zIndex: -1,
            width: '100%',
            height: '100%',
            objectFit: 'cover',
            filter: 'blur(24px) brightness(0.4)',
            transform: 'scale(1.2)',
          }}
        />
      )}
      <MarketplaceAppIcon listing={listing} size={{ xs: 96, sm: 112 }} />
      <Box sx={{ minWidth: 0 }}>
        <Box component="h1" sx={{ m: 0, fontSize: fontSizes.metric, fontWeight: 600, overflowWrap: 'anywhere' }}>
          {name}
        </Box>
        <Box sx={{ ...lineClamp(4), mt: 0.5, mb: 2 }}>{description || '开发者暂未填写应用简介'}</Box>
        <Box sx={{ display: 'flex', gap: 1.5 }}>
          {link && (
            <Button
              component="a"
              {...link}
              size="large"
              variant="outlined"
              color="inherit"
              aria-label={`了解更多：${name}`}
              endIcon={<OpenInNewIcon />}
              sx={{ '&, &:hover': { color: 'inherit', borderColor: 'currentColor', backgroundColor: 'transparent' } }}
            >
              了解更多
            </Button>
          )}
          <ListingActionButton large listing={listing} {...actions} />
        </Box>
      </Box>
    </Box>
  );
}

/**
 * A titled block of the page. The title also labels the section for screen readers, and the
 * optional note stands beside it on the same baseline.
 */
function Section({ title, note, children }: { title: string; note?: string; children: ReactNode }) {
  return (
    <Box component="section" aria-label={title} sx={{ mt: 3 }}>
      <Box sx={{ display: 'flex', alignItems: 'baseline', gap: 1.5, mb: 1.5 }}>
        <Box component="h2" sx={{ m: 0, fontSize: fontSizes.subtitle, fontWeight: 600 }}>
          {title}
        </Box>
        <Box sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>{note}</Box>
      </Box>
      {children}
    </Box>
  );
}
