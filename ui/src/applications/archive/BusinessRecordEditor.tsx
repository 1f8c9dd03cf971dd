/*
 * Shows the dialog in which one shareholder, key person or licence is added or edited, and saves
 * it. The kind picks the field group from fieldsOf and the conversions and requests from
 * recordKinds. The editor creates the form store and shares it with the field group, which writes
 * into it directly. On submit an edited record is first laid over a fresh read of the stored one
 * and then saved; a new record is saved as it stands. The dialog closes itself once the save has
 * succeeded.
 */
import { type ReactNode, useState } from 'react';
import { enterpriseApi, uploadLicenseFile } from '../../api';
import {
  Box,
  Button,
  Checkbox,
  chooseFiles,
  DateField,
  DefinedFields,
  DescriptionIcon,
  DialogButtons,
  type FieldDefinition,
  FormControlLabel,
  type FormStore,
  findInList,
  OverlayFrame,
  oneLine,
  panelRadius,
  TextField,
  Typography,
  UploadIcon,
  uiColors,
  useForm,
  useOverStored,
  useSave,
} from '../../kit';
import { type RecordForm, type RecordKind, type RegistryRecords, recordKinds } from './recordKinds';

interface FieldsProps<Kind extends RecordKind> {
  form: FormStore<RecordForm<Kind>>;
  /**
   * Reports an upload to the editor, which owns the save button and holds it back while the file
   * is on its way.
   */
  onUploadingChange(uploading: boolean): void;
}

const remarkField = ({ value, onChange }: { value: string; onChange(text: string): void }) => (
  <TextField
    label="备注"
    fullWidth
    multiline
    minRows={2}
    value={value}
    onChange={event => onChange(event.target.value)}
    slotProps={{ inputLabel: { shrink: true } }}
  />
);

const shareholderFields: FieldDefinition<RecordForm<'shareholder'>>[] = [
  { key: 'shareholderName', label: '股东名称', required: true, wide: true },
  { key: 'shareholderType', label: '股东类型' },
  { key: 'ownershipRatio', label: '持股比例（%）', type: 'number' },
  { key: 'subscribedCapital', label: '认缴出资（万元）', type: 'number' },
  { key: 'paidCapital', label: '实缴出资（万元）', type: 'number' },
  { key: 'remark', label: '备注', wide: true, control: remarkField },
];

const personnelFields: FieldDefinition<RecordForm<'personnel'>>[] = [
  { key: 'name', label: '姓名', required: true },
  { key: 'position', label: '职务' },
  {
    key: 'isCurrent',
    label: '当前任职',
    // A missing value counts as ticked, since undefined !== false is true; an explicit false
    // clears the box.
    control: ({ value, onChange }) => <TickBox label="当前任职" checked={value !== false} onChange={onChange} />,
  },
  { key: 'remark', label: '备注', wide: true, control: remarkField },
];

/**
 * Supplies layOver with the label of a form key. Both lists contain remark with the same label, so
 * it does not matter there that the later entry wins.
 */
const labels: Partial<Record<string, string>> = {
  ...Object.fromEntries([...shareholderFields, ...personnelFields].map(({ key, label }) => [key, label])),
  imageUrl: '证照文件',
  validUntil: '有效期截止日期',
  isLongTerm: '长期有效',
};

/**
 * The mapped type makes a new RecordKind without fields a compile error. The editor calls these
 * entries as plain functions, so a hook placed directly in one would become a hook of the editor;
 * LicenseFields has hooks and is therefore rendered as an element.
 */
const fieldsOf: { [Kind in RecordKind]: (props: FieldsProps<Kind>) => ReactNode } = {
  shareholder: ({ form }) => <DefinedFields form={form} fields={shareholderFields} columns={2} />,
  personnel: ({ form }) => <DefinedFields form={form} fields={personnelFields} columns={2} />,
  license: props => <LicenseFields {...props} />,
};

/** Adds a shareholder, a key person or a licence, or edits the given one. */
export function BusinessRecordEditor<Kind extends RecordKind>(props: {
  kind: Kind;
  editing?: RegistryRecords[Kind];
  archiveSubjectId: string;
  onClose(): void;
}) {
  const { kind, editing, archiveSubjectId, onClose } = props;
  const { noun, toForm, create, update, rowsOf } = recordKinds[kind];
  // For a new record toForm receives undefined, so it has to supply the starting values too.
  const form = useForm(toForm(editing));
  const [uploading, setUploading] = useState(false);
  // Hands call.store both ways to save: creating passes on the key it is given, updating uses the
  // id of the stored record.
  const save = useSave(
    'archive-registry',
    (values: RecordForm<Kind>, call) =>
      call.store(
        editing,
        async key => (await create(values, archiveSubjectId, key)).record,
        async ({ id }) => (await update(id, values, archiveSubjectId)).record,
      ),
    { success: '记录已保存', failure: '保存失败' },
  );
  const { layOver, busy: merging } = useOverStored();
  // Reads the list again and finds the record by id, so the merge sees what is stored now and not
  // what the table showed. If layOver yields nothing, the submit stops and the form stays open
  // with its input.
  async function submit() {
    const list = async () => ({ items: rowsOf(await enterpriseApi.getBusinessData(archiveSubjectId)) });
    const merged =
      editing &&
      (await layOver(form.start, form.values, {
        read: async () => toForm(await findInList(editing.id, list)),
        labelOf: ([name]) => labels[name],
      }));
    if (editing && !merged) return;
    if ((await save.run(merged ? merged.value : form.values)).ok) onClose();
  }
  // The key test keeps forms without an imageUrl, such as a shareholder's, from being blocked; a
  // licence with an empty imageUrl cannot be confirmed.
  const lacksFile = 'imageUrl' in form.values && !form.values.imageUrl;
  const footer = (
    <DialogButtons busy={save.busy || uploading || merging} disabled={lacksFile} onConfirm={submit}>
      {save.busy ? '保存中' : '保存'}
    </DialogButtons>
  );
  // The fields are inert while merging or saving, so the input cannot drift from the values being
  // sent. An upload leaves them usable and holds back just the buttons.
  return (
    <OverlayFrame
      title={`${editing ? '编辑' : '新增'}${noun}`}
      busy={save.busy || merging}
      unsaved={form.changed}
      footer={footer}
      onClose={onClose}
    >
      <Box inert={save.busy || merging}>{fieldsOf[kind]({ form, onUploadingChange: setUploading })}</Box>
    </OverlayFrame>
  );
}

function TickBox({ label, checked, onChange }: { label: string; checked: boolean; onChange(on: boolean): void }) {
  return <FormControlLabel label={label} checked={checked} onChange={(_, on) => onChange(on)} control={<Checkbox size="small" />} />;
}

function LicenseFields({ form, onUploadingChange }: FieldsProps<'license'>) {
  const { name, imageUrl, imageFileName, validUntil, isLongTerm } = form.values;
  const upload = useSave([], (file: File) => uploadLicenseFile(file), { success: '证照文件已上传', failure: '证照上传失败' });
  // Cancelling the file choice leaves everything as it was. The form gets the new URL before the
  // upload is reported as finished, so saving is not released with the old file. A failed upload
  // keeps the earlier one.
  async function choose() {
    const [file] = await chooseFiles({ accept: 'image/*,application/pdf' });
    if (!file) return;
    onUploadingChange(true);
    const outcome = await upload.run(file);
    if (outcome.ok) form.set({ imageUrl: outcome.value.fileUrl, imageFileName: outcome.value.fileName });
    onUploadingChange(false);
  }
  // The preview is keyed by URL, so replacing the file mounts it afresh and its image-or-PDF
  // decision is made again.
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2 }}>
      <DefinedFields form={form} fields={[{ key: 'name', label: '证照名称', required: true }]} />
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <Button variant="outlined" startIcon={<UploadIcon />} disabled={upload.busy} onClick={choose} sx={{ flexShrink: 0 }}>
          {upload.busy ? '上传中' : imageUrl ? '重新上传' : '上传文件'}
        </Button>
        <Box sx={{ ...oneLine, color: imageUrl ? 'success.main' : 'text.secondary' }}>
          {imageUrl ? imageFileName || '文件已上传' : '未选择文件'}
        </Box>
      </Box>
      {imageUrl && <LicensePreview key={imageUrl} url={imageUrl} fileName={imageFileName} name={name} />}
      <Box sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 2 }}>
        <DateField label="有效期截止日期" disabled={isLongTerm} value={validUntil} onChange={day => form.set({ validUntil: day })} />
        <TickBox label="长期有效" checked={isLongTerm} onChange={on => form.set({ isLongTerm: on })} />
      </Box>
    </Box>
  );
}

/** A licence is an image or a PDF, so whatever is not named like a PDF is tried as an image. */
function LicensePreview({ url, fileName, name }: { url: string; fileName: string; name: string }) {
  // Both the file name and the URL are tested: "a.PDF" and "/a.pdf?v=1" count as PDF, "a.pdfx"
  // does not. An image that fails to load switches to the icon as well.
  const [asImage, setAsImage] = useState(![fileName, url].some(text => /\.pdf($|[?#])/i.test(text)));
  const frame = { border: `1px solid ${uiColors.border}`, borderRadius: panelRadius, backgroundColor: uiColors.canvas };
  return (
    <Box sx={{ ...frame, display: 'grid', placeContent: 'center', justifyItems: 'center', minHeight: 180, overflow: 'hidden' }}>
      {asImage ? (
        <img src={url} alt={`${name || '证照'}预览`} onError={() => setAsImage(false)} style={{ maxWidth: '100%', maxHeight: 280 }} />
      ) : (
        <>
          <DescriptionIcon fontSize="large" color="action" />
          {fileName || '证照文件'}
          <Typography variant="caption" color="textSecondary">
            文件已上传
          </Typography>
        </>
      )}
    </Box>
  );
}
