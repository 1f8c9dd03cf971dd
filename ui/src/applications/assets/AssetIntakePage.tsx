/*
 * Lets assets be typed in one after another while earlier ones are still being sent. The page
 * holds a list of entries and mounts a form for each, but only the first entry that isn't being
 * saved draws anything. A submit marks its entry, which brings up the next form, and puts the
 * request at the end of a promise chain. A saved entry is dropped from the list. A failed one is
 * unmarked in its old place and so is shown again, before anything typed later.
 */
import { useEffect, useRef, useState } from 'react';
import type { AssetType } from '../../../../common/api/assets';
import {
  Box,
  Button,
  DefinedFields,
  FormFooter,
  ModulePage,
  type Outcome,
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

/** An asset that isn't stored yet. */
interface Entry {
  /**
   * Identifies the entry in `replace` and as the React key. Copies with another `saving` keep it,
   * and with it the mounted form; a new key means an empty form.
   */
  key: string;
  /**
   * True from the submit until the result is there, including the time spent waiting for those
   * before it.
   */
  saving: boolean;
}
const newEntry = (): Entry => ({ key: crypto.randomUUID(), saving: false });

/** Enters one asset after another from the keyboard. `AssetFormFields` has the same fields for a dialog: a new field goes into both. */
export function AssetIntakePage() {
  // Loaded here and shared by the entries, so that the next form doesn't begin by loading
  // categories.
  const categories = useAssetCategories();
  /** Oldest first. Each has a form of its own, so that the next asset can be entered while others are being saved. */
  const [entries, setEntries] = useState(() => [newEntry()]);
  // The oldest unsaved entry wins, so a failed asset comes before the one begun after it.
  // `replace` sees to it that there is one.
  const shown = entries.find(entry => !entry.saving);
  /** Whether the asset before has been saved. */
  const previous = useRef(Promise.resolve(true));

  // Puts any number of entries in the place of one: none when it was saved, one otherwise. Marking
  // the only entry A gives A and a new one; dropping A later leaves the other.
  function replace(old: Entry, ...next: Entry[]) {
    // Works on the current list and not the one from the render, because a save ends long after
    // the render that started it.
    setEntries(now => {
      const entries = now.flatMap(entry => (entry.key === old.key ? next : entry));
      // Keeps a form on screen at all times. `every` is also true for an empty list, so that case
      // gets a new entry as well.
      return entries.every(entry => entry.saving) ? [...entries, newEntry()] : entries;
    });
  }
  /** Saves one after the other. If one fails, those behind it come back too, so that they can't overtake it. */
  async function save(entry: Entry, send: () => Promise<Outcome>) {
    // Comes before any waiting, so that the next form is there at once.
    replace(entry, { ...entry, saving: true });
    // A false result skips `send` and is passed on. With three queued, a failure of the first
    // makes the other two false without a request.
    const saving = previous.current.then(async isSaved => isSaved && (await send()).ok);
    previous.current = saving;
    const isSaved = await saving;
    // Only the last in the queue starts a new chain. Without this a single failure would block
    // every later save; done by an earlier one, it would let those behind it go ahead.
    if (previous.current === saving) previous.current = Promise.resolve(true);
    // `entry` is the object from before the submit, with `saving` still false. Putting it back
    // unmarks it, and its form still holds what was typed.
    replace(entry, ...(isSaved ? [] : [entry]));
  }

  return (
    <ModulePage data-asset-intake-page="" title="录资产" description="键盘连续录入；固定资产支持通过照片 AI 识别。">
      {entries.map(entry => (
        <AssetEntry
          key={entry.key}
          categories={categories}
          shown={entry === shown}
          saving={entries.some(({ saving }) => saving)}
          onSave={send => void save(entry, send)}
          onReset={() => replace(entry, newEntry())}
        />
      ))}
    </ModulePage>
  );
}

interface EntryProps {
  categories: AssetCategories;
  shown: boolean;
  /** Some asset is being saved. The keyboard can be ahead of it. */
  saving: boolean;
  /**
   * Takes a function, not a promise, so that the request starts only when its turn comes.
   */
  onSave(send: () => Promise<Outcome>): void;
  /**
   * Swaps in an entry with a new key. The old form goes away with its component, so no field has
   * to be cleared by hand.
   */
  onReset(): void;
}

function AssetEntry({ categories, shown, saving, onSave, onReset }: EntryProps) {
  const form = useForm(emptyDraft);
  // Also runs for entries that are hidden, so an asset on its way still counts as an unsaved edit.
  useUnsavedEdits(form.changed, { staysOpen: true });
  const photos = useAssetPhotos(form, categories);
  const { run, error } = useSaveAsset();
  const panel = useRef<HTMLDivElement>(null);
  const name = useRef<HTMLInputElement>(null);
  useEffect(() => {
    // When an asset comes back because it couldn't be saved, the user may be typing the next one.
    if (!shown || error) return;
    // Selecting the name as well means that typing replaces it. Since the effect depends on
    // `shown` and `error`, it doesn't disturb someone already typing in this entry when another
    // one has been saved.
    name.current?.focus();
    name.current?.select();
  }, [shown, error]);

  const draft = form.values;
  const choices = categoryChoices(categories.list, draft.assetType);
  // Feeds the footer, the save button and the check in `submit`, so that the three agree.
  const missing = missingFields(draft, choices);

  function submit() {
    // The shortcut doesn't go through the button, so the conditions are checked again here.
    // `saving` is left out on purpose of the queue: the keyboard may submit while another asset is
    // being saved, whereas the button waits. The draft is the one of this render, so later typing
    // can't change what is sent.
    if (!photos.busy && missing.length === 0) onSave(() => run(toPayload(draft)));
  }
  useWindowShortcut(panel, 'ctrl+enter', submit);

  // Has to stay below all the hooks. A hidden entry keeps its form, photos and error only because
  // they still run.
  if (!shown) return null;
  // There are two degrees of locking. Recognition makes all fields inert, since it may fill them
  // in; a plain upload disables the type, photo, reset and save buttons but lets typing go on. The
  // toggle group reports null when the chosen type is pressed again, and that is ignored so that a
  // type stays set and the category isn't lost.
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
            disabled={photos.busy}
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
                    <AssetPhotosField images={draft.images} photos={photos} helper="补充图片只保存，不触发 AI 识别；可上传任意数量。" />
                  ),
                },
              ]}
            />
          </Box>
        </Box>
        <FormFooter issues={missing}>
          <Button variant="outlined" color="inherit" disabled={photos.busy} onClick={onReset}>
            重置
          </Button>
          <Button variant="contained" disabled={photos.busy || saving || missing.length > 0} onClick={submit}>
            {saving ? '保存中…' : '保存资产'}
          </Button>
        </FormFooter>
        {photos.recognizing && <ReadingVeil title="AI 正在读照片…">大约十几秒，别关页面</ReadingVeil>}
      </PersonnelPanel>
    </Box>
  );
}
