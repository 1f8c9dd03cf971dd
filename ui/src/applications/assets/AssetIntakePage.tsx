import { useEffect, useRef, useState } from 'react';
import type { AssetType } from '../../../../common/api/assets';
import {
  Box,
  Button,
  DefinedFields,
  FormFooter,
  ModulePage,
  PersonnelPanel,
  TextField,
  ToggleButton,
  ToggleButtonGroup,
  useForm,
  useUnsavedEdits,
  useWindowShortcut,
} from '../../kit';
import { AiEntry, AssetCategoryField, AssetPhotosField, QuantityField, ReadingVeil } from './AssetFormFields';
import { assetTypes, categoryChoices, emptyDraft, missingFields, namePlaceholders, toPayload } from './assetForm';
import { type AssetCategories, useAssetCategories } from './useAssetCategories';
import { useAssetPhotos } from './useAssetPhotos';
import { useSaveAsset } from './useSaveAsset';

/** Enters one asset after another from the keyboard. `AssetFormFields` has the same fields for a dialog: a new field goes into both. */
export function AssetIntakePage() {
  const categories = useAssetCategories();
  const [round, setRound] = useState(0);
  return (
    <ModulePage data-asset-intake-page="" title="录资产" description="键盘连续录入；固定资产支持通过照片 AI 识别。">
      <AssetEntry key={round} categories={categories} onReset={() => setRound(round + 1)} />
    </ModulePage>
  );
}

/** The form for one new asset after the other; it is remounted empty after a reset. */
function AssetEntry({ categories, onReset }: { categories: AssetCategories; onReset(): void }) {
  const form = useForm(emptyDraft);
  useUnsavedEdits(form.changed, { staysOpen: true });
  const photos = useAssetPhotos(form, categories);
  const save = useSaveAsset();
  const panel = useRef<HTMLDivElement>(null);
  const name = useRef<HTMLInputElement>(null);
  /** Typed while an asset is saved; after a failure it waits until that asset is. */
  const nextName = useRef('');
  const sentName = useRef('');
  const isTyped = useRef(false);
  useEffect(() => name.current?.focus(), []);

  const draft = form.values;
  const choices = categoryChoices(categories.list, draft.assetType);
  const missing = missingFields(draft, choices);
  const busy = photos.busy || save.busy;

  async function submit() {
    if (busy || missing.length > 0) return;
    const field = document.activeElement;
    // Instead of sending the failed asset again, the user has entered the one that waits.
    if (draft.name !== sentName.current && draft.name.startsWith(nextName.current)) nextName.current = '';
    sentName.current = draft.name;
    // Typing goes on with the next asset, in the same input, so that an input method isn't interrupted.
    isTyped.current = false;
    name.current?.focus();
    name.current?.select();
    const { ok } = await save.run(toPayload(draft));
    if (ok) {
      form.reset(emptyDraft, { ...emptyDraft, name: nextName.current });
      nextName.current = '';
      photos.forget();
    } else if (!isTyped.current) {
      // The fields are disabled while saving, which makes them lose the focus.
      setTimeout(() => field instanceof HTMLElement && field.focus());
    } else {
      // What the user goes on typing doesn't belong to this asset.
      name.current?.blur();
      form.set({ name: draft.name });
    }
  }
  useWindowShortcut(panel, 'ctrl+enter', submit);

  return (
    <Box ref={panel} sx={{ display: 'grid', gap: 2, maxWidth: 720, mx: 'auto' }}>
      <AiEntry
        assetType={draft.assetType}
        photos={photos}
        title="AI 识别资产照片"
        text="上传 1 张识别图片，自动识别名称、编码、固定资产类别与备注；该图也会置顶保存为补充图片。"
        button={photos.recognizing ? 'AI 识别中…' : '上传照片识别'}
        unavailable="虚拟资产暂不支持 AI 识别，请手动录入资产信息。"
      />
      <PersonnelPanel data-asset-intake-card="" style={{ position: 'relative', display: 'grid', gap: 2.5 }}>
        <Box inert={photos.recognizing} sx={{ display: 'grid', gap: 2.5 }}>
          <ToggleButtonGroup
            exclusive
            size="small"
            color="primary"
            aria-label="资产类型"
            value={draft.assetType}
            disabled={busy}
            onChange={(_, type: AssetType | null) => type && form.set({ assetType: type, assetCategory: '' })}
          >
            {assetTypes.options.map(({ value, label }) => (
              <ToggleButton key={value} value={value} sx={{ px: 2.5 }}>
                {label}
              </ToggleButton>
            ))}
          </ToggleButtonGroup>
          <TextField
            fullWidth
            inputRef={name}
            value={draft.name}
            placeholder={namePlaceholders[draft.assetType]}
            onChange={({ target: { value } }) => {
              if (save.busy) {
                nextName.current = value;
                isTyped.current = true;
              }
              form.set({ name: value });
            }}
            slotProps={{ htmlInput: { 'aria-label': '资产名称', maxLength: 200 } }}
            sx={{ '& .MuiOutlinedInput-root': { height: 52, fontSize: 18, fontWeight: 600 } }}
          />
          <Box inert={save.busy} sx={{ display: 'contents' }}>
            <DefinedFields
              form={form}
              columns={2}
              fields={[
                { key: 'code', label: '资产编码', placeholder: '没有可留空' },
                { key: 'quantity', label: '数量', required: true, control: field => <QuantityField field={field} draft={draft} /> },
                {
                  key: 'assetCategory',
                  label: '资产类别',
                  required: true,
                  wide: true,
                  control: field => <AssetCategoryField field={field} choices={choices} categories={categories} />,
                },
              ]}
            />
            <Box data-asset-supplemental-fields="">
              <DefinedFields
                form={form}
                fields={[
                  {
                    key: 'remark',
                    label: '备注',
                    type: 'long',
                    section: '备注与照片',
                    sectionHint: '直接补充资产说明和凭证',
                    placeholder: '补充这台资产的说明',
                    maxLength: 1000,
                  },
                  {
                    key: 'images',
                    label: '资产照片',
                    control: () => (
                      <AssetPhotosField images={draft.images} photos={photos} helper="补充图片只保存，不触发 AI 识别；可上传任意数量。" />
                    ),
                  },
                ]}
              />
            </Box>
          </Box>
        </Box>
        <FormFooter issues={missing}>
          <Button variant="outlined" color="inherit" disabled={busy} onClick={onReset}>
            重置
          </Button>
          <Button variant="contained" disabled={busy || missing.length > 0} onClick={submit}>
            {save.busy ? '保存中…' : '保存资产'}
          </Button>
        </FormFooter>
        {photos.recognizing && <ReadingVeil title="AI 正在读照片…">大约十几秒，别关页面</ReadingVeil>}
      </PersonnelPanel>
    </Box>
  );
}
