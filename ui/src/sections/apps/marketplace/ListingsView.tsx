/*
 * Shows the marketplace's list: search, category column, promotions and cards that load further
 * pages while scrolling. Data, filters and loading state live in the `marketplace` object from the
 * parent, so the parts drawn here read and change the same state. Opening a card or a promoted
 * application hands the listing to the parent, which shows the detail page over this view. The
 * view stays mounted meanwhile and is merely not displayed.
 */
import { useRef } from 'react';
import type { MarketplacePromotion, SaasMarketplaceListing } from '../../../../../common/api/apps';
import { enterpriseApi } from '../../../api';
import {
  Box,
  Button,
  ButtonBase,
  CoverButton,
  cardTokens,
  Divider,
  EmptyState,
  fontSizes,
  InputAdornment,
  isComposing,
  LoadMoreSentinel,
  lineClamp,
  NoticeAlert,
  oneLine,
  outsideLink,
  PageHeader,
  panelRadius,
  RegionalLoading,
  SearchIcon,
  sentenceOf,
  TextField,
  toast,
  uiColors,
  useWorkspaceWording,
  workspaceTokens,
} from '../../../kit';
import { Breadcrumb } from '../Breadcrumb';
import { DeveloperLine, ListingActionButton, type ListingActions, MarketplaceAppIcon, screenshotLook } from './listingParts';
import type { Marketplace } from './useMarketplace';

interface ListingsViewProps extends ListingActions {
  marketplace: Marketplace;
  /** True while a detail page covers the list, which keeps its scroll position. */
  hidden: boolean;
  /**
   * Leaves the marketplace through the breadcrumb.
   */
  onBack(): void;
  /**
   * Takes the whole listing, not its id, because a promoted one may be absent from the loaded
   * pages.
   */
  onOpen(listing: SaasMarketplaceListing): void;
}

/**
 * `actions` holds the props from ListingActions, passed unchanged to each card's button.
 */
export function ListingsView({ marketplace, hidden, onBack, onOpen, ...actions }: ListingsViewProps) {
  const { applications, categories, promotions, loading, loadingMore, hasMore, error } = marketplace;
  const { personal } = useWorkspaceWording();
  // The cards scroll inside this element, not in the window, so the sentinel that loads more needs
  // it as its root.
  const scroller = useRef<HTMLDivElement>(null);

  // Follows a promotion in one of two ways: to an outside address, or to a listing of the
  // marketplace. An address that outsideLink doesn't accept isn't opened, and the promotion then
  // falls back to its application, if it names one.
  async function openPromotion({ linkType, targetUrl, appId }: MarketplacePromotion) {
    // Stays false for other link types, even if they carry a target address.
    const link = linkType === 'url' && outsideLink(targetUrl);
    // noopener keeps the new tab from reaching this window. `void` discards what window.open
    // returns.
    if (link) return void window.open(link.href, '_blank', 'noopener,noreferrer');
    // With neither a usable address nor an application, the click does nothing.
    if (!appId) return;
    try {
      // The listing is looked up in the loaded pages first. It may be missing there, since those
      // depend on the search, the category and how far the user has scrolled; then it is requested
      // by its id.
      const listing =
        applications.find(({ id }) => id === appId) ??
        (await enterpriseApi.listSaasMarketplaceApplications({ appId, page: 1, pageSize: 6 })).applications[0];
      // An empty answer leaves `listing` undefined, and the list simply stays open.
      if (listing) onOpen(listing);
    } catch (failure) {
      toast.error(sentenceOf(failure, '加载应用广场失败'));
    }
  }

  // An error doesn't replace the cards: after a failed further page, the alert stands above what
  // is already loaded. The empty state requires that there is no error, so a failed first load
  // isn't presented as a search without results. While `loading` is true, promotions and cards
  // give way to the indicator; `loadingMore` affects only the sentinel below the cards. The
  // closing divider appears once no page is left.
  return (
    <Box data-application-marketplace-page="" sx={{ display: hidden ? 'none' : 'flex', flexDirection: 'column', height: '100%', pt: 2 }}>
      <Box sx={{ px: 3, pb: 1 }}>
        <Breadcrumb above={[{ label: 'AI应用', onClick: onBack }]} current="应用广场" />
        <PageHeader
          title="应用广场"
          description={personal ? '平台已审核的 AI 应用，可直接添加或升级。' : '平台已审核的团队应用，可直接添加或升级。'}
          actions={<MarketplaceSearch marketplace={marketplace} />}
        />
      </Box>
      <Box sx={{ display: 'flex', flexDirection: { xs: 'column', md: 'row' }, flex: 1, minHeight: 0 }}>
        {categories.length > 0 && <CategoryColumn marketplace={marketplace} />}
        <Box
          ref={scroller}
          sx={{
            display: 'grid',
            gridTemplateColumns: '100%',
            alignContent: 'start',
            gridAutoRows: 'max-content',
            gap: 2,
            flex: 1,
            minWidth: 0,
            overflowY: 'auto',
            px: 3,
            pb: 2,
          }}
        >
          {error && (
            <NoticeAlert
              severity="error"
              action={
                <Button size="small" color="inherit" onClick={marketplace.reload}>
                  重试
                </Button>
              }
            >
              {error}
            </NoticeAlert>
          )}
          {loading && <RegionalLoading minHeight={280} label="正在加载应用广场" />}
          {!loading && promotions.length > 0 && <Promotions promotions={promotions} onOpen={openPromotion} />}
          {!loading && !error && applications.length === 0 && (
            <EmptyState icon={<SearchIcon />} title="没有找到应用" description="换个关键词或分类试试。" />
          )}
          {!loading && applications.length > 0 && (
            <>
              <Box sx={{ display: 'grid', gridTemplateColumns: { xs: '1fr', sm: 'repeat(2, 1fr)', lg: 'repeat(3, 1fr)' }, gap: 2 }}>
                {applications.map(listing => (
                  <ListingCard key={listing.id} listing={listing} onOpen={() => onOpen(listing)} {...actions} />
                ))}
              </Box>
              <LoadMoreSentinel
                hasMore={hasMore}
                loading={loadingMore}
                failed={error !== ''}
                onLoad={marketplace.loadMore}
                label="继续滑动加载更多"
                root={scroller}
                margin={240}
              />
              {!hasMore && (
                <Divider sx={{ width: 200, mx: 'auto', fontSize: fontSizes.caption, color: uiColors.subtle }}>没有更多了</Divider>
              )}
            </>
          )}
        </Box>
      </Box>
    </Box>
  );
}

/** Typing doesn't search, but changing the category applies the typed text. */
function MarketplaceSearch({ marketplace: { search, setSearch, reload, loading } }: { marketplace: Marketplace }) {
  // Sits inside the text field, so its key events bubble up to the field's handler.
  const button = (
    <InputAdornment position="end">
      <Button size="small" variant="text" disabled={loading} onClick={reload} sx={{ minWidth: 0, mr: -1 }}>
        搜索
      </Button>
    </InputAdornment>
  );
  // Enter searches only when pressed in the input itself. On the button inside the field, Enter
  // already causes a click, and without the instanceof check it would search twice. An Enter that
  // confirms a candidate of an input method is ignored too, as it belongs to the typing.
  return (
    <TextField
      value={search}
      placeholder="搜索应用或开发者"
      onChange={event => setSearch(event.target.value)}
      onKeyDown={event => event.key === 'Enter' && event.target instanceof HTMLInputElement && !isComposing(event) && void reload()}
      slotProps={{ htmlInput: { 'aria-label': '搜索应用或开发者' }, input: { endAdornment: button } }}
      sx={{ width: 280 }}
    />
  );
}

/**
 * Lets the user narrow the list to one category. It is rendered only when categories exist, so the
 * entry for everything never stands alone.
 */
function CategoryColumn({ marketplace: { categories, selectedCategory, chooseCategory } }: { marketplace: Marketplace }) {
  // The added first entry has an empty key, which stands for no category: it is pressed while
  // selectedCategory is empty, and choosing it clears the filter. The entries run in a scrollable
  // row on narrow screens and in a column from `md` on, where the heading is shown as well.
  // aria-pressed both announces the choice and selects its styling, so the two can't diverge.
  return (
    <Box
      component="nav"
      aria-label="应用分类"
      sx={{
        display: 'flex',
        flexDirection: { md: 'column' },
        gap: 0.25,
        flexShrink: 0,
        width: { md: 164 },
        pl: 3,
        pb: 1,
        overflow: 'auto',
      }}
    >
      <Box
        component="h2"
        sx={{
          display: { xs: 'none', md: 'block' },
          m: 0,
          px: 1.5,
          py: 1,
          fontSize: fontSizes.caption,
          fontWeight: 500,
          color: uiColors.subtle,
        }}
      >
        应用分类
      </Box>
      {[{ key: '', name: '全部' }, ...categories].map(({ key, name }) => (
        <ButtonBase
          key={key}
          aria-pressed={key === selectedCategory}
          onClick={() => chooseCategory(key)}
          sx={{
            justifyContent: 'flex-start',
            flexShrink: 0,
            height: 36,
            px: 1.5,
            font: 'inherit',
            borderRadius: panelRadius,
            '&:hover': { backgroundColor: uiColors.surface },
            '&[aria-pressed="true"]': {
              fontWeight: 600,
              color: workspaceTokens.navActiveText,
              backgroundColor: workspaceTokens.navActiveBg,
            },
          }}
        >
          {name}
        </ButtonBase>
      ))}
    </Box>
  );
}

/**
 * A strip of banners that scrolls sideways. Each takes the full width and snaps to the start, so
 * one banner is in view at rest.
 */
function Promotions({ promotions, onOpen }: { promotions: MarketplacePromotion[]; onOpen(promotion: MarketplacePromotion): void }) {
  // The image has an empty alternative text because the title and subtitle over it already name
  // the button. The gradient darkens the left side, where the white text stands, so that it stays
  // readable on bright pictures.
  return (
    <Box component="section" aria-label="推荐应用" sx={{ display: 'flex', gap: 2, overflowX: 'auto', scrollSnapType: 'x mandatory' }}>
      {promotions.map(promotion => (
        <ButtonBase
          key={promotion.id}
          onClick={() => onOpen(promotion)}
          sx={{ flex: '0 0 100%', height: 140, overflow: 'hidden', font: 'inherit', borderRadius: panelRadius, scrollSnapAlign: 'start' }}
        >
          <Box component="img" src={promotion.imageUrl} alt="" sx={{ width: '100%', height: '100%', objectFit: 'cover' }} />
          <Box
            component="span"
            sx={{
              position: 'absolute',
              inset: 0,
              display: 'grid',
              alignContent: 'center',
              gap: 0.5,
              px: 4,
              textAlign: 'left',
              color: 'common.white',
              background: 'linear-gradient(to right, rgb(0 0 0 / 45%), transparent)',
            }}
          >
            <Box component="b" sx={{ fontSize: fontSizes.metric }}>
              {promotion.title}
            </Box>
            {promotion.subtitle}
          </Box>
        </ButtonBase>
      ))}
    </Box>
  );
}

/**
 * One card of the list. The upper area and the screenshot both open the details, while the button
 * in the corner installs or upgrades without opening them.
 */
function ListingCard({ listing, onOpen, ...actions }: ListingActions & { listing: SaasMarketplaceListing; onOpen(): void }) {
  // Only the first introduction image is shown; without one the card ends after its upper part.
  const { name, description, introductionImages } = listing;
  // The action button is a sibling of the covering button, not its child, since buttons must not
  // be nested, and its z-index keeps it clickable on top. It lies over the name's line, so the
  // name reserves space on its right. The description is fixed at 36px, two lines of 18px, which
  // keeps the developer line at the same height on every card even if the text is short or
  // missing.
  return (
    <Box
      component="article"
      aria-label={name}
      sx={{
        position: 'relative',
        minWidth: 0,
        overflow: 'hidden',
        border: cardTokens.border,
        borderRadius: panelRadius,
        backgroundColor: uiColors.surface,
        '&:hover': { boxShadow: cardTokens.softShadow },
      }}
    >
      <Box sx={{ position: 'relative', display: 'flex', alignItems: 'flex-start', gap: 1.5, p: 2 }}>
        <MarketplaceAppIcon listing={listing} size={48} />
        <Box
          component="span"
          sx={{
            display: 'grid',
            gridTemplateColumns: '100%',
            gap: 0.75,
            flex: 1,
            minWidth: 0,
            fontSize: fontSizes.caption,
            color: uiColors.subtle,
          }}
        >
          <Box component="b" sx={{ ...oneLine, pr: 9, fontSize: 15, lineHeight: '26px', fontWeight: 600, color: uiColors.textStrong }}>
            {name}
          </Box>
          <Box component="span" sx={{ ...lineClamp(2), height: 36, lineHeight: '18px' }}>
            {description || '开发者暂未填写应用介绍'}
          </Box>
          <DeveloperLine listing={listing} />
        </Box>
        <CoverButton aria-label={`查看${name}详情`} onClick={onOpen} />
      </Box>
      <Box sx={{ position: 'absolute', top: 14, right: 16, zIndex: 2 }}>
        <ListingActionButton listing={listing} {...actions} />
      </Box>
      {introductionImages[0] && (
        <ButtonBase aria-label={`查看${name}产品截图`} onClick={onOpen} sx={{ display: 'block', width: '100%', px: 2, pb: 2 }}>
          <Box
            component="img"
            src={introductionImages[0].url}
            alt={`${name}产品截图`}
            loading="lazy"
            sx={{ ...screenshotLook, borderRadius: panelRadius }}
          />
        </ButtonBase>
      )}
    </Box>
  );
}
