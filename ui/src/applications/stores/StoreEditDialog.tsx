/*
 * Edits a store's name, status and picture in a dialog. A chosen picture is uploaded at once, but
 * only its address enters the form; the store itself changes when the form is submitted.
 */
import { type StoreFields, type StoreRecord, storesApi } from '../../api/stores';
import {
  Box,
  Button,
  chooseFiles,
  DefinedFields,
  type FieldDefinition,
  FormDialog,
  type FormStore,
  Typography,
  toast,
  uploadImageByCredential,
  useSave,
} from '../../kit';
import { StoreAvatar } from './StoreAvatar';
import { storeStatuses } from './storeTexts';

/**
 * Serves both as the filter of the file chooser and for the check afterwards.
 */
const pictureTypes = ['image/jpeg', 'image/png', 'image/webp'];
/**
 * 2 × 1024 × 1024 = 2,097,152 bytes; a file of exactly this size is accepted.
 */
const maxBytes = 2 * 1024 * 1024;

/**
 * Used for the starting values and for the reread store, so both have the same shape and only
 * editable fields.
 */
const toForm = ({ storeName, avatarUrl, storeStatus }: StoreRecord): StoreFields => ({ storeName, avatarUrl, storeStatus });

const fields: FieldDefinition<StoreFields>[] = [
  { key: 'storeName', label: '店铺名称', required: '请填写店铺名称' },
  { key: 'storeStatus', label: '店铺状态', type: 'select', required: true, options: storeStatuses.options },
];

export function StoreEditDialog({ store, onClose }: { store: StoreRecord; onClose(): void }) {
  const save = useSave(
    'stores',
    (form: StoreFields) => storesApi.updateStore(store.id, { ...form, storeName: form.storeName.trim(), avatarUrl: form.avatarUrl.trim() }),
    { success: '店铺信息已更新', failure: '店铺保存失败' },
  );
  // No record name is given, since an upload alone changes no store.
  const upload = useSave([], (file: File) => uploadImageByCredential(file, 'store-avatars'), {
    success: '店铺头像上传成功',
    failure: '店铺头像上传失败',
  });

  // Checks type and size before uploading, so a refused file costs no transfer and leaves the
  // present picture in the form.
  async function choosePicture(form: FormStore<StoreFields>) {
    const [file] = await chooseFiles({ accept: pictureTypes.join(',') });
    // Nothing was chosen.
    if (!file) return;
    // Checked again because the chooser's filter is only a hint, which users can switch off in
    // many browsers.
    if (!pictureTypes.includes(file.type)) return toast.error('店铺头像仅支持 JPG、PNG 或 WebP 图片');
    if (file.size > maxBytes) return toast.error('店铺头像不能超过 2MB');
    const outcome = await upload.run(file);
    // After a failure the form keeps its previous picture.
    if (outcome.ok) form.set({ avatarUrl: outcome.value });
  }

  // `waiting` tells the dialog about a running upload, whose address is not yet in the form.
  return (
    <FormDialog
      title="编辑店铺"
      width="small"
      start={toForm(store)}
      stored={{ read: () => storesApi.getStore(store.id).then(toForm) }}
      fields={fields}
      waiting={upload.busy}
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => (
        <>
          <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
            <StoreAvatar avatarUrl={form.values.avatarUrl} storeName={form.values.storeName} />
            <Button variant="outlined" disabled={upload.busy} onClick={() => choosePicture(form)}>
              {upload.busy ? '上传中…' : '上传头像'}
            </Button>
            {form.values.avatarUrl && (
              <Button variant="text" color="inherit" disabled={upload.busy} onClick={() => form.set({ avatarUrl: '' })}>
                移除头像
              </Button>
            )}
          </Box>
          <Typography component="p" variant="caption" color="textSecondary" sx={{ mt: 1, mb: 2.5 }}>
            支持 JPG、PNG、WebP，不超过 2MB
          </Typography>
          <DefinedFields form={form} fields={fields} />
        </>
      )}
    </FormDialog>
  );
}
