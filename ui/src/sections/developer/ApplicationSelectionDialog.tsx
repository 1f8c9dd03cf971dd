/*
 * Shows a searchable, paged radio list of applications and hands the chosen one to the caller.
 * Typing changes the search text, which is the list's reset key, and the sentinel at the end of
 * the scroller asks for further pages. Only the id of the choice is kept; the application itself
 * is looked up among the loaded items, and confirming needs that lookup to succeed. The caller
 * does the actual opening and reports it back through `confirming`.
 */
import { useEffect, useRef, useState } from 'react';
import type { DeveloperSaasApplication } from '../../../../common/api/developer';
import { enterpriseApi } from '../../api';
import {
  Avatar,
  Box,
  DialogButtons,
  failingWith,
  fontSizes,
  LoadMoreSentinel,
  OverlayFrame,
  oneLine,
  panelRadius,
  Radio,
  RegionalLoading,
  SearchField,
  toast,
  useInfiniteList,
  workspaceTokens,
} from '../../kit';

interface ApplicationSelectionDialogProps {
  confirming: boolean;
  onConfirm(application: DeveloperSaasApplication): void;
  /** The team has no application that could be opened. */
  onNone(): void;
  onClose(): void;
}

const loadFailure = '可开放应用加载失败，请稍后重试';
const note = { py: 2, textAlign: 'center', fontSize: fontSizes.caption, color: 'text.secondary' } as const;

/** Chooses the published code application that is to be offered to other teams. */
export function ApplicationSelectionDialog({ confirming, onConfirm, onNone, onClose }: ApplicationSelectionDialogProps) {
  const [search, setSearch] = useState('');
  const [selectedId, setSelectedId] = useState('');
  const scroller = useRef<HTMLDivElement>(null);
  const { items, loading, hasMore, failed, error, loadMore } = useInfiniteList({
    name: 'sharing-candidates',
    resetKey: search,
    errorMessage: loadFailure,
    report: 'caller',
    async fetchPage(page) {
      // The failure text is picked when the request starts: page 1 gets the general message, which
      // replaces the list, and later pages get the one for the toast.
      const { applications, pagination } = await enterpriseApi
        .listDeveloperSaasApplications({
          page,
          pageSize: 20,
          scope: 'candidates',
          search,
        })
        .catch(failingWith(page > 1 ? '更多应用加载失败，请稍后重试' : loadFailure));
      // Page 2 of 3 gives true and page 3 of 3 gives false; with 0 pages in total, page 1 also
      // gives false, so an empty result ends the loading.
      return { items: applications, hasMore: pagination.page < pagination.totalPages };
    },
  });
  // Undefined while nothing is chosen or when the chosen id is not among the loaded items; the
  // confirm button is then disabled.
  const selected = items.find(({ id }) => id === selectedId);
  // Having no items is not enough: during a load, or while more pages remain, the list may still
  // fill.
  const empty = items.length === 0 && !loading && !hasMore;
  // A search without matches keeps the dialog open and shows a text; only an empty list without a
  // search text is reported to the caller. `onNone` is left out of the dependencies, so a new
  // callback from the parent does not report again.
  useEffect(() => {
    if (empty && !search) onNone();
  }, [empty, search]);
  // A failed first page is shown in place of the list.
  const nextPageError = failed && items.length > 0 ? error : undefined;
  // Being in an effect keyed by the text, the toast does not repeat when the dialog re-renders
  // with the same error.
  useEffect(() => {
    if (nextPageError) toast.error(nextPageError);
  }, [nextPageError]);

  return (
    <OverlayFrame
      title="选择应用"
      subtitle="选择一个已正式发布的应用，开放为第三方 AI 应用"
      busy={confirming}
      onClose={onClose}
      footer={
        <DialogButtons busy={confirming} disabled={!selected} onCancel={onClose} onConfirm={() => selected && onConfirm(selected)}>
          {confirming ? '开放中…' : '确认开放'}
        </DialogButtons>
      }
    >
      <SearchField
        value={search}
        apply="typing"
        waitMs={300}
        placeholder="搜索应用名称"
        label="搜索应用"
        onSearch={text => {
          setSearch(text);
          // Without this, an application chosen under the earlier search would be selected again
          // as soon as it turned up in the new results.
          setSelectedId('');
        }}
      />
      <Box ref={scroller} role="radiogroup" aria-label="可选择的应用" sx={{ minHeight: 220, maxHeight: 420, mt: 1.5, overflowY: 'auto' }}>
        {items.map(application => (
          <Candidate
            key={application.id}
            application={application}
            selected={application === selected}
            onSelect={() => setSelectedId(application.id)}
          />
        ))}
        {items.length === 0 && error && <Box sx={{ ...note, color: 'error.main' }}>{error}</Box>}
        {items.length === 0 && loading ? (
          <RegionalLoading />
        ) : (
          <LoadMoreSentinel hasMore={hasMore} loading={loading} failed={failed} onLoad={loadMore} root={scroller} margin={96} />
        )}
        {empty && <Box sx={{ ...note, py: 10 }}>{search ? '没有匹配的应用' : '暂无可选择的应用'}</Box>}
        {items.length > 0 && !hasMore && <Box sx={note}>已加载全部上线应用</Box>}
      </Box>
    </OverlayFrame>
  );
}

/**
 * The row is a label around its radio, so a click anywhere on it selects the application. The
 * avatar falls back to the first character of the name, taken by code point so that an emoji or a
 * rare Chinese character is not cut in half.
 */
function Candidate({ application, selected, onSelect }: { application: DeveloperSaasApplication; selected: boolean; onSelect(): void }) {
  const { name, description, iconUrl, latestVersion } = application;
  return (
    <Box
      component="label"
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1.5,
        p: 1.25,
        cursor: 'pointer',
        borderRadius: panelRadius,
        backgroundColor: selected ? workspaceTokens.navActiveBg : undefined,
      }}
    >
      <Avatar
        variant="rounded"
        src={iconUrl || undefined}
        alt=""
        sx={{ width: 44, height: 44, color: 'primary.main', backgroundColor: 'primary.light' }}
      >
        {[...name][0]}
      </Avatar>
      <Box sx={{ flex: 1, minWidth: 0, fontSize: fontSizes.caption, color: 'text.secondary' }}>
        <Box sx={{ display: 'flex', alignItems: 'baseline', gap: 1 }}>
          <Box component="b" sx={{ ...oneLine, fontSize: fontSizes.body, color: 'text.primary' }}>
            {name}
          </Box>
          {latestVersion?.displayVersion}
        </Box>
        <Box sx={oneLine}>{description || '暂无应用说明'}</Box>
      </Box>
      <Radio name="candidate" checked={selected} onChange={onSelect} slotProps={{ input: { 'aria-label': `选择${name}` } }} />
    </Box>
  );
}
