/*
 * Lets the user choose which parts of an archive to refresh, shows the estimated price and places
 * the paid order. The outer component owns the selection and the save, while the dialog requests a
 * quote for the current selection and hands its limit back on confirmation. A successful order
 * closes the dialog; a failed one leaves it open with the same selection.
 */
import { useState } from 'react';
import { type BusinessDataScope, businessDataScopes } from '../../../../common/api/archive';
import { enterpriseApi } from '../../api';
import { Box, Button, Checkbox, NoticeAlert, OverlayFrame, Spinner, Typography, UpdateIcon, uiColors, useSave } from '../../kit';
import { archiveData, useQuote } from './archiveData';

/** The button 更新 with its dialog; an `obstacle` disables it and is its tooltip. Credits are spent only on a price that the user has seen and confirmed. */
export function ArchiveUpdateDialog({ archiveSubjectId, obstacle }: { archiveSubjectId: string; obstacle?: string }) {
  const [open, setOpen] = useState(false);
  // Kept out here rather than in the dialog, so the selection survives closing and reopening.
  const [scopes, setScopes] = useState<BusinessDataScope[]>(['base', 'shareholders', 'investments']);
  // Outlives the dialog, so that confirming again after a lost response repeats the same request instead of paying twice.
  const update = useSave(
    archiveData,
    (order: { scopes: BusinessDataScope[]; creditLimit: number }, call) =>
      enterpriseApi.paidQueryBusinessData(order.scopes, order.creditLimit, archiveSubjectId, call.requestKey),
    { success: ({ callCount, creditCost }) => `档案更新完成，共调用 ${callCount} 次，扣除 ${creditCost} 算力`, failure: '档案更新失败' },
  );
  return (
    <>
      <Box component="span" title={obstacle}>
        <Button variant="contained" startIcon={<UpdateIcon />} disabled={!!obstacle || update.busy} onClick={() => setOpen(true)}>
          更新
        </Button>
      </Box>
      {open && (
        <QuoteDialog
          subjectId={archiveSubjectId}
          scopes={scopes}
          running={update.busy}
          onScopesChange={setScopes}
          onConfirm={async creditLimit => setOpen(!(await update.run({ scopes, creditLimit })).ok)}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}

function QuoteDialog({
  subjectId,
  scopes,
  running,
  onScopesChange,
  onConfirm,
  onClose,
}: {
  subjectId: string;
  scopes: BusinessDataScope[];
  running: boolean;
  onScopesChange(scopes: BusinessDataScope[]): void;
  /**
   * Receives the limit of the displayed quote, which becomes the ceiling of the order.
   */
  onConfirm(creditLimit: number): void;
  onClose(): void;
}) {
  const { quote, quoting, error } = useQuote(scopes, subjectId);
  const isTicked = (key: BusinessDataScope) => scopes.includes(key);
  // Flips one scope and keeps the rest, in the order of `businessDataScopes` whatever the order of
  // clicks. With base and shareholders ticked, toggling shareholders leaves base, and toggling
  // investments gives all three.
  const toggle = (toggled: BusinessDataScope) =>
    onScopesChange(businessDataScopes.map(({ key }) => key).filter(key => isTicked(key) !== (key === toggled)));
  // The 0 is only a placeholder, since the button stays disabled without a quote. The limit is
  // also the upper end of the displayed range and caps the lower one: prices of 10 and 20 with a
  // limit of 25 show 25 - 25, not 30 - 25.
  const limit = quote?.suggestedCreditLimit ?? 0;
  // Each scope costs at least one call or one page.
  const lowest = businessDataScopes.reduce((sum, { key, priceKey }) => sum + ((isTicked(key) && quote?.creditsPerCall[priceKey]) || 0), 0);

  function priceOf({ key, priceKey }: (typeof businessDataScopes)[number]) {
    // The spinner appears only before the first quote. During a later calculation the prices
    // already known stay visible.
    if (quoting && !quote) return <Spinner placement="inline" />;
    const credits = quote?.creditsPerCall[priceKey];
    // The base data is priced per call, the other scopes per page. A price missing from the quote
    // shows a dash, whereas a price of 0 is shown as such.
    return credits === undefined ? '-' : `${credits} 算力/${key === 'base' ? '次' : '页'}`;
  }
  // The first state that applies wins: a running update, then a running estimate, then an empty
  // selection.
  const confirmText = (running && '更新中') || (quoting && '计算算力中') || (scopes.length === 0 ? '请选择更新内容' : '更新档案');

  return (
    <OverlayFrame
      title="档案更新"
      subtitle="数据更新按实际成功调用消耗算力"
      closeLabel="关闭档案更新"
      busy={running}
      onClose={onClose}
      footer={
        <Button variant="contained" disabled={running || quoting || !quote} onClick={() => onConfirm(limit)}>
          {confirmText}
        </Button>
      }
    >
      <Typography sx={{ fontWeight: 600 }}>更新内容</Typography>
      <Box role="group" aria-label="档案更新内容" sx={{ mb: 2 }}>
        {businessDataScopes.map(scope => (
          <Box
            key={scope.key}
            component="label"
            sx={{ display: 'flex', alignItems: 'center', gap: 1, py: 1, borderBottom: `1px solid ${uiColors.border}` }}
          >
            <Checkbox size="small" checked={isTicked(scope.key)} disabled={running} onChange={() => toggle(scope.key)} />
            <Box sx={{ flex: 1 }}>
              {scope.label}
              <Typography component="div" variant="caption" color="textSecondary">
                {scope.description}
              </Typography>
            </Box>
            {priceOf(scope)}
          </Box>
        ))}
      </Box>
      {error && <NoticeAlert severity="error">{error}</NoticeAlert>}
      {scopes.length === 0 && <NoticeAlert severity="info">请至少选择一项更新内容。</NoticeAlert>}
      {scopes.length > 0 && !error && (
        <Box sx={{ display: 'flex', justifyContent: 'space-between' }}>
          预计消耗
          <b>{quote ? `${Math.min(lowest, limit)} - ${limit} 算力` : '- 算力'}</b>
        </Box>
      )}
    </OverlayFrame>
  );
}
