/*
 * Edits an asset or creates one in a form dialog, depending on whether an asset is given. The
 * asset or an empty draft fills the form, problemsOf checks it against the categories that fit its
 * type, and toPayload turns it into what useSaveAsset sends.
 */
import { useState } from 'react';
import type { Asset } from '../../../../common/api/assets';
import { assetApi } from '../../api';
import { FormDialog } from '../../kit';
import { AssetFormFields } from './AssetFormFields';
import { assetLabels, categoryChoices, draftFromAsset, emptyDraft, problemsOf, toPayload } from './assetForm';
import { useAssetCategories } from './useAssetCategories';
import { useSaveAsset } from './useSaveAsset';

/** Changes a stored asset, or makes a new one when none is given. */
export function AssetEditDialog({ asset, onClose, onSaved }: { asset?: Asset; onClose(): void; onSaved?(asset: Asset): void }) {
  const categories = useAssetCategories();
  // Set by the form fields through onBusyChange and passed to the dialog as waiting, since the
  // work itself happens inside the fields.
  const [busy, setBusy] = useState(false);
  const save = useSaveAsset(asset);
  return (
    <FormDialog
      data-asset-edit-dialog=""
      {...(asset && { 'data-asset-edit-type-locked': '' })}
      title={asset ? '编辑资产' : '新建资产'}
      subtitle={
        asset
          ? '资产类型创建后不可修改；可编辑名称、资产类别、编码、数量、备注和资产照片。数量仅可减少空闲单件。'
          : '可上传识别图片自动回填资产信息；识别图片会置顶保存为资产封面。'
      }
      width={680}
      start={asset ? draftFromAsset(asset) : emptyDraft}
      stored={
        asset && {
          entryKeys: ['fileUrl'],
          // Fetches the asset again and converts it with the same draftFromAsset as the start
          // value, so both have the same shape and can be compared.
          read: () => assetApi.getAsset(asset.id).then(draftFromAsset),
          labelOf: ([name]) => assetLabels[name],
        }
      }
      problemsOf={draft => problemsOf(draft, categoryChoices(categories.list, draft.assetType, asset?.assetCategory))}
      waiting={busy}
      onSubmit={async draft => {
        // onSaved receives the asset from the server's answer, not the draft, and isn't called on
        // failure. The outcome goes back to the dialog either way.
        const outcome = await save.run(toPayload(draft));
        if (outcome.ok) onSaved?.(outcome.value);
        return outcome;
      }}
      onClose={onClose}
    >
      {form => <AssetFormFields form={form} categories={categories} onBusyChange={setBusy} />}
    </FormDialog>
  );
}
