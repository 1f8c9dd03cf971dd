/*
 * Draws the editable fields of an asset draft, both as one ready dialog form and as parts that the
 * intake page arranges itself. The draft lives in the form store passed in: the fields show
 * `form.values` and write back through the store. Photo work runs through one `AssetPhotos` object
 * shared by the AI card, the photo list and the veil, so its busy state locks them together. Files
 * are chosen first, and the result is then handed to `recognize` or `add` on that object.
 */
import { type ReactNode, useState } from 'react';
import type { AssetType } from '../../../../common/api/assets';
import {
  AddIcon,
  AiEntryCard,
  Box,
  Button,
  ButtonBase,
  chooseFiles,
  DefinedFields,
  type FieldProps,
  type FormStore,
  fontSizes,
  NumberTextField,
  RemoveButton,
  SearchSelect,
  Spinner,
  TextField,
  ToneChip,
  Typography,
  thumbnailUrl,
  uiColors,
} from '../../kit';
import { fillStyle, thumbStyle } from './AssetImages';
import { type AssetDraft, assetTypes, categoryChoices, namePlaceholders, quantityGuidance } from './assetForm';
import type { AssetCategories } from './useAssetCategories';
import { type AssetPhotos, useAssetPhotos } from './useAssetPhotos';

/** The fields of an asset in a dialog. `AssetIntakePage` arranges the same ones for quick entry: a new field goes into both. */
export function AssetFormFields({
  form,
  categories,
  onBusyChange,
}: {
  form: FormStore<AssetDraft>;
  categories: AssetCategories;
  /**
   * Goes straight to `useAssetPhotos`. The intake page leaves that argument out and reads
   * `photos.busy` itself.
   */
  onBusyChange(busy: boolean): void;
}) {
  // Called once for the whole dialog, because the AI card, the photo list, the inert box and the
  // veil must agree on what is going on. A second call would bring a second busy state.
  const photos = useAssetPhotos(form, categories, onBusyChange);
  const draft = form.values;
  // State without a setter keeps the category that the draft had at the first render.
  // `categoryChoices` therefore still gets the stored name after the user has picked another one.
  // A new draft has no id and passes undefined.
  const [storedCategory] = useState(draft.id ? draft.assetCategory : undefined);
  // Computed anew at each render from the type now in the draft, so the choices follow a change of
  // type without an effect.
  const choices = categoryChoices(categories.list, draft.assetType, storedCategory);
  return (
    <Box sx={{ position: 'relative' }}>
      <Box inert={photos.busy} sx={{ display: 'grid', gap: 2.5, ...(photos.recognizing && { opacity: 0.45 }) }}>
        {!draft.id && (
          <AiEntry
            assetType={draft.assetType}
            photos={photos}
            title="AI 识别资产图片"
            text="仅支持固定资产；识别图片会置顶保存为补充图片，并自动识别名称、编码、类别与备注。"
            button={photos.busy ? '识别中…' : '上传识别图'}
            unavailable="虚拟资产暂不支持 AI 识别，请手动填写资产信息。"
          />
        )}
        <DefinedFields
          form={form}
          columns={2}
          fields={[
            { key: 'name', label: '资产名称', required: true, wide: true, placeholder: namePlaceholders[draft.assetType] },
            {
              key: 'assetType',
              label: '资产类型',
              required: true,
              // Gets `form.set` and not only the field's own handler, because a change of type
              // writes two fields. The id decides the lock: once an asset is stored, its type
              // stays.
              control: field => <TypeField field={field} locked={!!draft.id} onChoose={form.set} />,
            },
            { key: 'quantity', label: '数量', required: true, control: field => <QuantityField field={field} draft={draft} /> },
            {
              key: 'assetCategory',
              label: '资产类别',
              required: true,
              control: field => <AssetCategoryField field={field} choices={choices} categories={categories} />,
            },
            { key: 'code', label: '资产编码' },
            { key: 'remark', label: '备注', type: 'long', section: '备注与照片', maxLength: 1000 },
            {
              key: 'images',
              label: '资产照片',
              wide: true,
              // Ignores the field props it could take. The photos are read from the draft and
              // changed through `photos.add` and `photos.remove`.
              control: () => (
                <AssetPhotosField images={draft.images} photos={photos} helper="补充图片只保存，不触发 AI 识别；首图用于资产封面。" />
              ),
            },
          ]}
        />
      </Box>
      {photos.recognizing && <ReadingVeil title="正在识别资产照片…" />}
    </Box>
  );
}

function TypeField({
  field,
  locked,
  onChoose,
}: {
  field: FieldProps<AssetType>;
  locked: boolean;
  onChoose(change: Partial<AssetDraft>): void;
}) {
  // A read-only text field can still be focused and its text copied, which a disabled one wouldn't
  // allow. It shows the label of the type, or a dash if there is none.
  if (locked)
    return (
      <TextField
        fullWidth
        label={field.label}
        value={assetTypes.label(field.value) || '—'}
        helperText="创建后不可修改"
        slotProps={{ inputLabel: { shrink: true }, htmlInput: { readOnly: true } }}
        sx={{ '& .MuiOutlinedInput-root': { backgroundColor: uiColors.canvas } }}
      />
    );
  // `onChange` has to come after the spread so that it replaces the field's own handler. The
  // category is emptied in the same change, since the choices depend on the type. Going from a
  // fixed asset in 电子设备 to a virtual one sets `assetType` to 'virtual' and `assetCategory` to '',
  // so the required category has to be picked again.
  return (
    <SearchSelect
      {...field}
      options={assetTypes.options}
      onChange={type => onChoose({ assetType: type as AssetType, assetCategory: '' })}
    />
  );
}

/** The quantity field; for a stored asset it also shows how many units may be removed. */
export function QuantityField({ field, draft }: { field: FieldProps<string>; draft: AssetDraft }) {
  // Takes the whole draft and not just the typed text, since the limit for a stored asset depends
  // on more than this field.
  const guidance = quantityGuidance(draft);
  // The field's own error comes first, and the guidance fills in only when there is none. The
  // helper text is passed either way. Quantities are whole units, hence no decimals.
  return <NumberTextField {...field} maxDecimals={0} error={field.error || guidance.error} helperText={guidance.text} />;
}

/**
 * Picks a category by name and explains an empty list. While loading, the field is disabled. With
 * nothing to choose from afterwards, it gives the reason and a button to load again, which also
 * helps when a category has been added in the settings meanwhile. The name serves as both value
 * and label, because that is what the draft holds.
 */
export function AssetCategoryField({
  field,
  choices,
  categories: { loading, failed, reload },
}: {
  field: FieldProps<string>;
  choices: string[];
  categories: AssetCategories;
}) {
  // This can also be true while the list is still loading. That is why the helper text asks for
  // `loading` first and the button checks it too; otherwise the reason would flash up before the
  // answer is there.
  const none = choices.length === 0;
  // Used only when there is nothing to choose. A failed load with choices at hand shows no message
  // here.
  const reason = failed ? '资产类别加载失败，请重新加载。' : '请先在应用设置中添加资产类别';
  return (
    <Box>
      <SearchSelect
        {...field}
        options={choices.map(name => ({ value: name, label: name }))}
        chosenLabel={field.value}
        disabled={loading}
        helperText={loading ? '正在加载资产类别…' : none ? reason : undefined}
      />
      {!loading && none && (
        <Button data-asset-category-reload="" onClick={() => void reload()}>
          重新加载资产类别
        </Button>
      )}
    </Box>
  );
}

/** The button for AI recognition, or the reason why it is unavailable. */
export function AiEntry({
  assetType,
  photos,
  title,
  text,
  button,
  unavailable,
}: {
  assetType: AssetType;
  photos: AssetPhotos;
  title: string;
  text: string;
  button: string;
  /**
   * Takes the place of the whole card, so it should tell the user what to do instead.
   */
  unavailable: string;
}) {
  // Asks for 'fixed' rather than excluding 'virtual', so a further type would get the text and no
  // button until it is allowed here.
  if (assetType !== 'fixed')
    return (
      <Box
        data-asset-ai-unavailable=""
        sx={{ px: 2, py: 1.5, borderRadius: '8px', backgroundColor: uiColors.canvas, color: uiColors.muted }}
      >
        {unavailable}
      </Box>
    );
  // Without `multiple`, the chooser is asked for a single picture, unlike the one in
  // `AssetPhotosField`. A notice left by the photo hook stays inside the card, next to the button
  // it belongs to.
  return (
    <AiEntryCard
      data-asset-ai-entry=""
      title={title}
      text={text}
      button={button}
      busy={photos.busy}
      onOpen={async () => photos.recognize(await chooseFiles({ accept: 'image/*' }))}
    >
      {photos.notice && <ToneChip tone="warning" label={photos.notice} sx={{ mt: 0.75 }} />}
    </AiEntryCard>
  );
}

/** Covers a form while its photo is being recognised. */
export function ReadingVeil({ title, children }: { title: string; children?: ReactNode }) {
  // Fills the nearest positioned ancestor, so the parent needs `position: 'relative'`, as both
  // callers have. The veil only covers the fields for the eye and the mouse; the callers make them
  // `inert` as well, which keeps the keyboard out. The status role lets screen readers announce
  // the title.
  return (
    <Box
      role="status"
      sx={{
        position: 'absolute',
        inset: 0,
        zIndex: 2,
        display: 'grid',
        placeContent: 'center',
        justifyItems: 'center',
        gap: 1,
        borderRadius: '8px',
        backgroundColor: 'rgba(255, 255, 255, 0.82)',
      }}
    >
      <Spinner placement="region" />
      <Box sx={{ fontWeight: 600 }}>{title}</Box>
      {children && <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>{children}</Box>}
    </Box>
  );
}

/** The photos of a draft in their order; the first one is the cover. */
export function AssetPhotosField({
  images,
  photos,
  title = '资产照片',
  helper = '可上传任意数量；首图会用于资产宫格封面。',
}: {
  /**
   * Has to be the draft's own list, unfiltered and in its order, because the position in it is
   * what `photos.remove` gets.
   */
  images: AssetDraft['images'];
  photos: AssetPhotos;
  title?: string;
  helper?: string;
}) {
  // Shared by the button at the top and the dashed tile. `accept` only steers the file dialog and
  // doesn't keep other files out; in the tests a text file between two pictures is refused with a
  // message while both pictures are kept.
  const choose = async () => photos.add(await chooseFiles({ accept: 'image/*', multiple: true }));
  // The cover follows from the position alone: after `remove(0)` the former second photo is drawn
  // at index 0 and gets the border and the chip. Thumbnails are requested at 176, twice the 88
  // pixels of `thumbStyle`, so they stay sharp on dense screens.
  return (
    <Box role="group" aria-label={title}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, mb: 1 }}>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Typography variant="body1" sx={{ fontWeight: 600 }}>
            {title}
          </Typography>
          <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>{helper}</Box>
        </Box>
        <Button variant="outlined" color="inherit" disabled={photos.busy} onClick={choose}>
          {photos.uploading ? '上传中…' : '添加照片'}
        </Button>
      </Box>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1.5 }}>
        {images.map(({ fileUrl, fileName }, index) => (
          <Box key={fileUrl} sx={{ position: 'relative' }}>
            <Box sx={{ ...thumbStyle, ...(index === 0 && { borderColor: 'primary.main', borderWidth: 2 }) }}>
              <Box component="img" src={thumbnailUrl(fileUrl, 176)} alt={fileName || `${title}第 ${index + 1} 张`} sx={fillStyle} />
            </Box>
            {index === 0 && <ToneChip label="封面" tone="attention" sx={{ position: 'absolute', left: 6, bottom: 6 }} />}
            <RemoveButton corner label="删除照片" disabled={photos.busy} onClick={() => photos.remove(index)} />
          </Box>
        ))}
        <ButtonBase
          aria-label="上传照片"
          disabled={photos.busy}
          onClick={choose}
          sx={{
            ...thumbStyle,
            borderStyle: 'dashed',
            borderColor: uiColors.subtle,
            backgroundColor: uiColors.surface,
            color: uiColors.subtle,
          }}
        >
          {photos.uploading ? <Spinner placement="inline" /> : <AddIcon />}
        </ButtonBase>
      </Box>
    </Box>
  );
}
