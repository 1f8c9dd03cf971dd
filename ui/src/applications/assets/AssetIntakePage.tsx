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
  toast,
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
  const photos = useAssetPhotos(form, categories);
  const save = useSaveAsset();
  useUnsavedEdits(form.changed || save.busy, { staysOpen: true });
  const panel = useRef<HTMLDivElement>(null);
  const name = useRef<HTMLInputElement>(null);
  /** Entered while an asset was saved that failed: it is shown again once that asset is sent. */
  const waiting = useRef(emptyDraft);
  const failedName = useRef('');
  useEffect(() => name.current?.focus(), []);

  const draft = form.values;
  const choices = categoryChoices(categories.list, draft.assetType);
  const missing = missingFields(draft, choices);
  const busy = photos.busy || save.busy;

  async function submit() {
    if (photos.busy || missing.length > 0) return;
    if (save.busy) return void toast.info('上一件资产还在保存，请稍候再保存这一件');
    const field = document.activeElement;
    // Instead of sending the failed asset again, the user may have entered the one that waits.
    const waitingName = waiting.current.name;
    const isEntered = waitingName && draft.name !== failedName.current && draft.name.startsWith(waitingName);
    const next = isEntered ? emptyDraft : waiting.current;
    waiting.current = emptyDraft;
    // All fields are free for the next asset at once. It is typed in the same input, so that an input method isn't interrupted.
    form.reset(emptyDraft, next);
    photos.forget();
    name.current?.focus();
    const { ok } = await save.run(toPayload(draft));
    if (ok) return;
    // What the user goes on typing doesn't belong to this asset. A field may take over its text only when it is left.
    const active = document.activeElement;
    if (active instanceof HTMLElement && panel.current?.contains(active)) active.blur();
    failedName.current = draft.name;
    form.set(entered => {
      waiting.current = entered;
      return draft;
    });
    if (waiting.current === next) setTimeout(() => field instanceof HTMLElement && field.focus());
  }
  useWindowShortcut(panel, 'ctrl+enter', submit);

  return (
    <Box
      ref={panel}
      // The second click of a double click must not take the focus from the next name.
      onMouseDown={event => {
        if (save.busy && !(event.target as Element).closest('input, textarea')) event.preventDefault();
      }}
      sx={{ display: 'grid', gap: 2, maxWidth: 720, mx: 'auto' }}
    >
      <Box inert={save.busy}>
        <AiEntry
          assetType={draft.assetType}
          photos={photos}
          title="AI 识别资产照片"
          text="上传 1 张识别图片，自动识别名称、编码、固定资产类别与备注；该图也会置顶保存为补充图片。"
          button={photos.recognizing ? 'AI 识别中…' : '上传照片识别'}
          unavailable="虚拟资产暂不支持 AI 识别，请手动录入资产信息。"
        />
      </Box>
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
            onChange={({ target }) => form.set({ name: target.value })}
            slotProps={{ htmlInput: { 'aria-label': '资产名称', maxLength: 200 } }}
            sx={{ '& .MuiOutlinedInput-root': { height: 52, fontSize: 18, fontWeight: 600 } }}
          />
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
                    <Box inert={save.busy}>
                      <AssetPhotosField images={draft.images} photos={photos} helper="补充图片只保存，不触发 AI 识别；可上传任意数量。" />
                    </Box>
                  ),
                },
              ]}
            />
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
