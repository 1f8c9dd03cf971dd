/*
 * Shows a drawer with a paged list of capability groups and, after a click on one, the specs of
 * that group in its place. Both views share one scrolling container, and `selected` decides which
 * is drawn. The list hook sits above that switch, so going back does not remount it. Details need
 * no request of their own, because each group arrives with its specs.
 */
import { useEffect, useRef, useState } from 'react';
import type { DeveloperCapabilityGroup } from '../../../../common/api/developer';
import { enterpriseApi } from '../../api';
import {
  BackIcon,
  Box,
  Button,
  ClickableCard,
  codeTable,
  Divider,
  EmptyState,
  fontSizes,
  LoadMoreSentinel,
  NoticeAlert,
  OverlayFrame,
  Stack,
  ToneChip,
  useInfiniteList,
} from '../../kit';

/**
 * Each entry pairs a label with a chip tone; the last argument is a label that belongs to no
 * listed code.
 */
const classifications = codeTable({ confidential: ['机密数据', 'danger'], enterprise: ['企业数据', 'info'] }, '公开数据');
const egressPolicies = codeTable({ restricted: ['禁止外发', 'danger'], review: ['外发需审核', 'warning'] }, '允许外发');
const caption = { mt: 0.5, fontSize: fontSizes.caption, color: 'text.secondary' } as const;

/** What the team's applications may call on the platform, and the rules for its data. */
export function DeveloperCapabilityCatalog({ onClose }: { onClose(): void }) {
  // Holds the group object itself, not its id, so the detail view does not depend on looking it up
  // in the list.
  const [selected, setSelected] = useState<DeveloperCapabilityGroup>();
  const scroller = useRef<HTMLDivElement>(null);
  const { items, loading, hasMore, failed, error, loadMore } = useInfiniteList({
    name: 'developer-capabilities',
    resetKey: '',
    errorMessage: '团队能力加载失败，请稍后重试',
    report: 'caller',
    async fetchPage(page) {
      const { groups, pagination } = await enterpriseApi.listDeveloperCapabilities({ page, pageSize: 12 });
      return { items: groups, hasMore: pagination.hasMore };
    },
  });
  // Switching views removes the card or back button that was clicked, and keyboard focus would go
  // with it. The container takes the focus instead, which its tabIndex of -1 permits from code
  // without making it a tab stop. This also runs when the drawer opens. The cleanup cancels a
  // frame that is still pending when the view changes again or the drawer closes.
  useEffect(() => {
    const frame = requestAnimationFrame(() => scroller.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, [selected]);

  return (
    <OverlayFrame as="drawer" width="small" flush title="团队能力" subtitle="应用可以申请使用的平台能力" onClose={onClose}>
      <Stack ref={scroller} tabIndex={-1} spacing={1.5} sx={{ flex: 1, p: 3, overflowY: 'auto', outline: 'none' }}>
        {selected ? (
          <>
            <Button
              variant="text"
              color="inherit"
              startIcon={<BackIcon />}
              onClick={() => setSelected(undefined)}
              sx={{ alignSelf: 'flex-start' }}
            >
              全部能力
            </Button>
            <GroupSummary group={selected} />
            <Divider />
            {selected.specs.map(({ id, name, version, description, isBillable }) => (
              <div key={id}>
                {name} {version} {isBillable && <ToneChip tone="attention" label="可能计费" />}
                <Box sx={caption}>{description}</Box>
              </div>
            ))}
          </>
        ) : (
          <>
            {items.map(group => (
              <ClickableCard key={group.id} onClick={() => setSelected(group)}>
                <GroupSummary group={group} />
              </ClickableCard>
            ))}
            {failed && <NoticeAlert severity="error">{error}</NoticeAlert>}
            {items.length === 0 && !loading && !hasMore && <EmptyState title="暂无可用的团队能力" />}
            <LoadMoreSentinel hasMore={hasMore} loading={loading} failed={failed} onLoad={loadMore} root={scroller} margin={280} />
          </>
        )}
      </Stack>
    </OverlayFrame>
  );
}

/**
 * Used both inside the clickable card and at the top of the detail view, so it holds no controls
 * of its own.
 */
function GroupSummary({ group: { name, description, dataClassification, egressPolicy } }: { group: DeveloperCapabilityGroup }) {
  return (
    <div>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1, fontWeight: 600 }}>
        {name}
        <ToneChip table={classifications} code={dataClassification} />
        <ToneChip table={egressPolicies} code={egressPolicy} />
      </Box>
      <Box sx={caption}>{description}</Box>
    </div>
  );
}
