/*
 * Shows the form for adding a library item or editing a stored one. toForm supplies the starting
 * values, the fields in ItemFields write partial changes back through `set`, and submit then takes
 * one of two ways. New files are handed to the upload queue and count as success at once, while
 * texts, links and edits go through `save`, which waits for the API. Whether `source` is given
 * decides between the two modes: it fixes the item type, makes the title required and selects
 * update over create.
 */
import { enterpriseApi } from '../../../api';
import type { KnowledgeSource } from '../../../api/library';
import {
  Box,
  Chip,
  FormControlLabel,
  FormDialog,
  type FormStore,
  type Outcome,
  Switch,
  splitListInput,
  ToggleButton,
  ToggleButtonGroup,
  useSave,
} from '../../../kit';
import { useUploadQueue } from '../../../shared/knowledgeUpload';
import { knowledgeData, linkAddress } from '../knowledgeItems';
import { linkTo } from '../viewer/foreignContent';
import { ItemFiles } from './ItemFiles';
import { canSave, changeFiles, type FormType, type ItemForm, switchType, toForm, toPayload } from './itemForm';
import { type EditorProps, FolderSelect, locationIn, toPlace } from './location';
import { TextInput } from './TextInput';

/**
 * Labels are looked up by the first part of a field's path. Fields without an entry, such as
 * `files`, give undefined, which the Partial type makes callers expect.
 */
const labels: Partial<Record<string, string>> = {
  folderId: '所在文件夹',
  title: '资料标题',
  content: '内容',
  url: '链接地址',
  tags: '标签',
  isActive: '启用资料',
};
/**
 * Fetches the item again by its id, so the dialog can compare against what is stored now and not
 * against the `source` prop it was opened with.
 */
const readSource = async ({ id, spaceId }: KnowledgeSource) =>
  (await enterpriseApi.getKnowledgeSource(id, { dataSource: 'self', spaceId })).source;

/** Creates an item from files, a text or a link, or edits one. New files are left to the upload queue. */
export function KnowledgeItemDialog({ source, ...editor }: EditorProps & { source?: KnowledgeSource }) {
  const { addFilesToUploadQueue } = useUploadQueue();
  const save = useSave(
    knowledgeData,
    (form: ItemForm, call) => {
      // Creating and updating send the same fields. `source` is passed along because an edited
      // item keeps its stored type.
      const fields = toPayload(form, editor.knowledgeBases, source);
      // The update takes its id from `stored`, not from the `source` prop, so it addresses the
      // item that `store` hands to the callback.
      return call.store(
        source && { source },
        key => enterpriseApi.createKnowledgeSource(fields, key),
        stored => enterpriseApi.updateKnowledgeSource(stored.source.id, fields),
      );
    },
    { failure: '资料保存失败' },
  );
  // Editing a file item is not an upload: just its title, tags, folder and switch change, so it
  // goes through `save` like a text.
  const uploads = (form: ItemForm) => !source && form.sourceType === 'file';

  async function submit(form: ItemForm): Promise<Outcome> {
    if (uploads(form)) {
      // The title may be blank here, because canSave does not ask for one with new files. Neither
      // `content` nor `url` is passed on.
      addFilesToUploadQueue(form.files, {
        ...toPlace(form),
        title: form.title.trim(),
        tags: splitListInput(form.tags),
        isActive: form.isActive,
      });
      return { ok: true, value: undefined };
    }
    if (form.sourceType === 'url' && form.url !== source?.url && !linkTo(linkAddress(form)))
      return { ok: false, error: '链接地址无效，请填写网址', reported: false, cause: undefined };
    // onSaved runs after a successful outcome only; a failed one is returned so that the form can
    // deal with it.
    const outcome = await save.run(form);
    if (outcome.ok) editor.onSaved?.();
    return outcome;
  }

  // Used for the starting values and for the item read again, so both have the same shape and can
  // be compared field by field.
  const toItemForm = (item?: KnowledgeSource) => toForm(locationIn(editor, item?.spaceId, item?.folderId || editor.defaultFolderId), item);
  return (
    <FormDialog
      title={source ? '编辑知识资料' : '新增知识资料'}
      subtitle="文件、文本和链接会沉淀到资料库，生成前可被检索并带入上下文。"
      width={680}
      start={toItemForm(source)}
      stored={source && { read: () => readSource(source).then(toItemForm), labelOf: ([name]) => labels[name] }}
      ready={form => canSave(form, source !== undefined)}
      submitText={form => (uploads(form) && form.files.length > 1 ? `添加 ${form.files.length} 个文件` : '保存资料')}
      busyText="保存中"
      onSubmit={submit}
      onClose={editor.onClose}
    >
      {form => <ItemFields form={form} editor={editor} source={source} />}
    </FormDialog>
  );
}

/**
 * The wording follows titleAfter: one new file can name the item, whereas several files go by
 * their own names.
 */
function titleLabel({ sourceType, files }: ItemForm, editing: boolean): string {
  if (editing || sourceType !== 'file') return '资料标题';
  return files.length > 1 ? '标题（多文件时各用文件名）' : '标题（可选，默认使用文件名）';
}

/**
 * File changes use the function form of `set`, so they build on the latest values even if several
 * arrive before the next render. The type buttons report null when the selected one is pressed
 * again; that is ignored, so one type stays chosen.
 */
function ItemFields({
  form: { values, set },
  editor,
  source,
}: {
  form: FormStore<ItemForm>;
  editor: EditorProps;
  source?: KnowledgeSource;
}) {
  const { sourceType } = values;
  // Split in the same way as on submit, so the chips preview the tags that will be sent.
  const tags = splitListInput(values.tags);
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2.25 }}>
      <FolderSelect editor={editor} location={values} onChange={set} />
      <ToggleButtonGroup
        exclusive
        fullWidth
        size="small"
        color="primary"
        aria-label="资料类型"
        disabled={source !== undefined}
        value={sourceType}
        onChange={(_, type: FormType | null) => type && set(switchType(values, type))}
      >
        <ToggleButton value="file">文件</ToggleButton>
        <ToggleButton value="text">文本</ToggleButton>
        <ToggleButton value="url">链接</ToggleButton>
      </ToggleButtonGroup>
      <TextInput
        label={titleLabel(values, source !== undefined)}
        required={source !== undefined || sourceType !== 'file'}
        value={values.title}
        onChange={title => set({ title })}
      />
      {sourceType === 'text' && (
        <TextInput label="内容" required minRows={9} value={values.content} onChange={content => set({ content })} />
      )}
      {sourceType === 'url' && (
        <TextInput label="链接地址" required placeholder="https://..." value={values.url} onChange={url => set({ url })} />
      )}
      {sourceType === 'file' && (
        <ItemFiles
          stored={source}
          files={values.files}
          onAdd={added => set(now => changeFiles(now, [...now.files, ...added]))}
          onRemove={index => set(now => changeFiles(now, now.files.toSpliced(index, 1)))}
        />
      )}
      <TextInput
        label="标签"
        minRows={2}
        placeholder="多个标签可用逗号或换行分隔"
        value={values.tags}
        onChange={text => set({ tags: text })}
      />
      {tags.length > 0 && (
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.75, mt: -1 }}>
          {tags.map((tag, index) => (
            <Chip key={index} label={tag} />
          ))}
        </Box>
      )}
      <FormControlLabel label="启用资料" control={<Switch checked={values.isActive} onChange={(_, isActive) => set({ isActive })} />} />
    </Box>
  );
}
