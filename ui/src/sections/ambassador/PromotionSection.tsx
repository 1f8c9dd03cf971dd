/*
 * Chooses between inviting customers and inviting agents, loads the code for that choice and feeds
 * both to the poster panel. The user's wish and the ambassador's rights give the view, the view
 * gives the kind, and the kind with a refresh counter forms the record id. A change of either
 * therefore leads to another code.
 */
import { useState } from 'react';
import { type AmbassadorRecord, ambassadorApi } from '../../api/ambassador';
import { sentenceOf, ToggleButton, ToggleButtonGroup, toast, useRecord } from '../../kit';
import { AmbassadorCard } from './ambassadorLayout';
import { initialPromotionView, type PromotionView } from './ambassadorTexts';
import { PromotionPosterPanel } from './PromotionPosterPanel';
import { codeSquare, composePosterImage, downloadDataUrl, resolvePosterUrl } from './poster';

/**
 * The keys are the values of the toggle, while kind is what the API and the choice of poster use.
 */
const promotions = {
  customer: { kind: 'general', title: '邀请客户', description: '客户扫码注册后即归属于你，付费产生的佣金会计入你的钱包。' },
  agent: { kind: 'agent-invite', title: '邀请代理', description: '伙伴扫码后成为你的代理，可在“我的代理”中查看他们的业绩。' },
};

export function PromotionSection({ ambassador }: { ambassador: AmbassadorRecord }) {
  const { canInviteCustomers, canInviteAgents } = ambassador;
  // Undefined until the user chooses. The view is worked out from it and the rights on each
  // render, not stored.
  const [asked, setAsked] = useState<PromotionView>();
  // One counter serves both views: after a click general/0 becomes general/1, and a later switch
  // asks for agent-invite/1.
  const [refreshes, setRefreshes] = useState(0);
  const view = initialPromotionView(asked, canInviteCustomers, canInviteAgents);
  const { kind, title, description } = promotions[view];
  // Without an active status the record below has no id, so no code is requested.
  const disabled = ambassador.status !== 'active';
  const posterUrl = resolvePosterUrl(ambassador, kind);
  // A refresh changes the record id, so the old code can't be shown or downloaded while the new one loads.
  const answer = useRecord(
    'ambassador-code',
    disabled ? undefined : `${kind}/${refreshes}`,
    () => ambassadorApi.getPromotionCode({ kind }),
    { once: true },
  );
  const code = answer.value?.code;

  // A failure ends here as a toast, which is why the caller can let go of the promise.
  async function downloadPoster(codeImageUrl: string) {
    try {
      await composePosterImage(posterUrl, codeImageUrl, `${title}海报.png`, codeSquare.top);
    } catch (error) {
      toast.error(sentenceOf(error, '海报生成失败'));
    }
  }

  // The toggle is drawn only when there is a choice to make. A click on the selected button of an
  // exclusive group reports null, which is ignored so that one view stays selected.
  const choice = canInviteCustomers && canInviteAgents && (
    <ToggleButtonGroup exclusive fullWidth size="small" aria-label="海报类型" value={view} onChange={(_, next) => next && setAsked(next)}>
      <ToggleButton value="customer">{promotions.customer.title}</ToggleButton>
      <ToggleButton value="agent">{promotions.agent.title}</ToggleButton>
    </ToggleButtonGroup>
  );
  return (
    <AmbassadorCard title="推广海报" subtitle="带有你专属二维码的海报" control={choice}>
      <PromotionPosterPanel
        title={title}
        description={description}
        posterUrl={posterUrl}
        code={code}
        loading={answer.loading}
        disabled={disabled}
        error={answer.error}
        onRefresh={() => setRefreshes(refreshes + 1)}
        onDownload={() => code && downloadDataUrl(code.imageDataUrl, `${title}二维码.png`)}
        onPoster={() => code && void downloadPoster(code.imageDataUrl)}
      />
    </AmbassadorCard>
  );
}
