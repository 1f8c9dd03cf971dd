/*
 * Holds the dialogs that create, edit, install and upgrade entries of the application catalog.
 * They follow one pattern: `FormDialog` keeps the typed values and runs the problem checks, and
 * `useSave` wraps the request and its messages. Records are turned into forms and back by the
 * functions in `catalogRules`. Dialogs for existing categories and applications also supply a
 * `read` function that fetches the latest stored version in the same shape as the form. Installing
 * and upgrading send the hash of the declaration that the user was shown.
 */
import { useState } from 'react';
import {
  type ApplicationAudience,
  type ApplicationCategoryFields,
  type CatalogApplication,
  type CatalogCustomApplication,
  enterpriseApi,
  type SaasSharePreview,
} from '../../../api';
import {
  Box,
  Button,
  DefinedFields,
  type FieldDefinition,
  FormDialog,
  type FormStore,
  RegionalLoading,
  Stack,
  stayOpen,
  TextField,
  useSave,
  useWorkspaceWording,
} from '../../../kit';
import { AppIconTile } from '../../../shared/applications/AppIcon';
import { closeHostedView } from '../../../shared/applications/hostedViews';
import { ManifestDeclaration } from '../../../shared/applications/ManifestDeclaration';
import { SettingSwitchRow, Titled } from '../settingsControls';
import { useImageUpload } from '../useImageUpload';
import { WebPageFields } from '../WebPageFields';
import { ApplicationAudienceEditor } from './ApplicationAudienceEditor';
import {
  audienceProblem,
  catalogName,
  customProblems,
  type SettingsForm,
  settingsKeyOf,
  settingsTexts,
  toCategoryFields,
  toCustomApplication,
  toCustomForm,
  toSettings,
  toSettingsForm,
} from './catalogRules';
import { type Catalog, latestApplication, latestCategory } from './useCatalog';

interface DialogProps {
  onClose(): void;
}

/**
 * The sort order is edited as a number field but converted again on saving, so this list does not
 * have to reject blanks or fractions.
 */
const categoryFields: FieldDefinition<ApplicationCategoryFields>[] = [
  { key: 'name', label: '分类名称', required: '请填写分类名称', maxLength: 20 },
  { key: 'sortOrder', label: '排序值', type: 'number', hint: '数值越大越靠前，也可以在列表中拖动调整' },
  { key: 'enabled', label: '向成员显示该分类', type: 'switch' },
];

/**
 * Creates or edits a category. For a new one, `category` is a prepared draft that already contains
 * its key.
 */
export function CategoryDialog({ category, isNew, onClose }: DialogProps & { category: ApplicationCategoryFields; isNew: boolean }) {
  const save = useSave(
    catalogName,
    (form: ApplicationCategoryFields, call) => {
      // The order is made a whole number: "12.6" becomes 13, and a blank or unreadable entry
      // becomes 0 because `|| 0` also catches NaN.
      const fields = { ...form, name: form.name.trim(), sortOrder: Math.round(Number(form.sortOrder)) || 0 };
      // Only the creation passes a request key. The update addresses the category by the key it
      // was opened with, not by anything from the form.
      return isNew
        ? enterpriseApi.createApplicationCategory(fields, call.requestKey)
        : enterpriseApi.updateApplicationCategory(category.categoryKey, fields);
    },
    { failure: '保存分类失败' },
  );
  // A new category has nothing stored to read, so `stored` is left out for it.
  return (
    <FormDialog
      width="small"
      title={isNew ? '新建分类' : '编辑分类'}
      start={category}
      stored={isNew ? undefined : { read: () => latestCategory(category.categoryKey).then(toCategoryFields) }}
      columns={1}
      fields={categoryFields}
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}

/**
 * Here `options` is the loading state around the data, with `loading`, `value` and `reload`, and
 * not the plain data that the editor takes.
 */
interface AudienceProps {
  options: Catalog['audienceOptions'];
  value: ApplicationAudience;
  onChange(patch: Partial<ApplicationAudience>): void;
}

/**
 * Separates loading from failure. While loading it shows a spinner; afterwards a missing
 * `options.value` reaches the editor, which then shows its notice and calls `reload` on retry.
 */
function Audience({ options, value, onChange }: AudienceProps) {
  return options.loading ? (
    <RegionalLoading minHeight={120} />
  ) : (
    <ApplicationAudienceEditor value={value} options={options.value} onChange={onChange} onReload={options.reload} />
  );
}

/** Name, description and icon of a web or code application of the team. */
function DisplayFields({
  form,
  upload,
}: {
  /**
   * The form type is narrowed to reading values and setting these fields, so that the form for web
   * applications, which has more fields, fits as well as the settings form.
   */
  form: Pick<FormStore<SettingsForm>, 'values'> & { set(change: Partial<SettingsForm>): void };
  /**
   * The upload belongs to the dialog, because its `busy` flag must also hold back the dialog's
   * submission through `waiting`.
   */
  upload: ReturnType<typeof useImageUpload>;
}) {
  const { values, set } = form;
  // A finished upload only writes the new URL into the form. The application itself keeps its old
  // icon until the form is saved.
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <AppIconTile application={{ appKey: '', iconUrl: values.iconUrl }} />
        <Button variant="outlined" disabled={upload.busy} onClick={() => upload.pick(iconUrl => set({ iconUrl }))}>
          {upload.busy ? '上传中…' : '上传图标'}
        </Button>
      </Box>
      <TextField
        required
        label="应用名称"
        slotProps={{ inputLabel: { shrink: true } }}
        value={values.name}
        onChange={({ target }) => set({ name: target.value })}
      />
      <TextField
        label="应用说明"
        slotProps={{ inputLabel: { shrink: true } }}
        value={values.description}
        onChange={({ target }) => set({ description: target.value })}
      />
    </>
  );
}

/**
 * Both dialogs upload under this one category, so icons of web and code applications are filed
 * alike.
 */
const iconCategory = 'enterprise-application-icons';

/** Without an `appKey`, `application` holds only the category and sort order of a new application. */
export function CustomApplicationDialog({
  application,
  catalog: { categories, audienceOptions },
  onClose,
}: DialogProps & { application: Partial<CatalogApplication>; catalog: Catalog }) {
  // The state lives here because two places need it: the fields show the region picker, and
  // `FormDialog` hides itself meanwhile. The picker is a child of the form, so the dialog must be
  // hidden and not closed.
  const [picking, setPicking] = useState(false);
  const upload = useImageUpload(iconCategory, '图标上传失败');
  // The presence of `appKey` decides between editing and creating. The cast relies on callers
  // passing a complete application whenever they pass a key.
  const stored = application.appKey ? (application as CatalogApplication) : undefined;
  // `call.store` is given both ways of saving, create and update, and each returns the saved
  // application. Both send the form through `toCustomApplication`, so trimming is the same for
  // either.
  const save = useSave(
    catalogName,
    (form: CatalogCustomApplication, call) =>
      call.store(
        stored,
        async key => (await enterpriseApi.createCatalogCustomApplication(toCustomApplication(form), key)).application,
        async ({ appKey }) => {
          // The hosted view is closed only after the update has succeeded; if the request throws,
          // the line below is not reached and an open view stays as it was.
          const { application: saved } = await enterpriseApi.updateCatalogCustomApplication(appKey, toCustomApplication(form));
          await closeHostedView(saved);
          return saved;
        },
      ),
    { failure: '保存应用失败' },
  );
  const options = categories.map(({ categoryKey, name }) => ({ value: categoryKey, label: name }));
  // For a new application `toCustomForm` fills the gaps: a start of category "tools" and order 30
  // becomes a form that is enabled, visible to all and without single sign-on. Labels and the read
  // function are passed only when there is a stored application to compare with.
  return (
    <FormDialog
      title={stored ? '编辑网页应用' : '添加网页应用'}
      start={toCustomForm(application)}
      stored={stored && { ...settingsTexts(categories), read: () => latestApplication(stored.appKey).then(toCustomForm) }}
      hidden={picking}
      waiting={upload.busy}
      problemsOf={customProblems}
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => (
        <Stack spacing={2}>
          <DisplayFields form={form} upload={upload} />
          <DefinedFields
            form={form}
            columns={1}
            fields={[
              { key: 'entryPage', label: '访问地址', required: true, placeholder: 'https://' },
              { key: 'categoryKey', label: '所属分类', required: true, type: 'select', options },
            ]}
          />
          <WebPageFields
            url={form.values.entryPage}
            value={form.values}
            providers={['dudarez', 'qiwu']}
            picking={picking}
            onPicking={setPicking}
            onChange={form.set}
          />
          <SettingSwitchRow
            label="在 AI 应用中显示"
            desc="关闭后保留配置，成员看不到该应用"
            checked={form.values.enabled}
            onChange={enabled => form.set({ enabled })}
          />
          <Audience options={audienceOptions} value={form.values} onChange={form.set} />
        </Stack>
      )}
    </FormDialog>
  );
}

/**
 * Edits the audience of an application that is not a web application. A code application
 * additionally gets its name, description and icon.
 */
export function ApplicationSettingsDialog({
  application,
  catalog,
  onClose,
}: DialogProps & { application: CatalogApplication; catalog: Catalog }) {
  // This flag governs both the display fields and the check for an empty name. They must go
  // together, or a user could be stopped by a field that is not on screen.
  const ownCode = application.source === 'code';
  const upload = useImageUpload(iconCategory, '头像上传失败');
  // `application` is the version as opened; `toSettings` compares the form with it to find out
  // which display fields were changed.
  const save = useSave(
    catalogName,
    (form: SettingsForm) => enterpriseApi.updateCatalogApplication(settingsKeyOf(application), toSettings(application, form)),
    { failure: '保存应用设置失败' },
  );
  return (
    <FormDialog
      title="应用设置"
      subtitle={application.name}
      start={toSettingsForm(application)}
      stored={{ ...settingsTexts(catalog.categories), read: () => latestApplication(application.appKey).then(toSettingsForm) }}
      waiting={upload.busy}
      problemsOf={form => [ownCode && !form.name.trim() && ['', '请填写应用名称'], audienceProblem(form)]}
      onSubmit={save.run}
      onClose={onClose}
    >
      {form => (
        <Stack spacing={2}>
          {ownCode && <DisplayFields form={form} upload={upload} />}
          <Audience options={catalog.audienceOptions} value={form.values} onChange={form.set} />
        </Stack>
      )}
    </FormDialog>
  );
}

/** A code is looked up first, and its application added only after its declaration has been shown. */
export function ShareCodeDialog({ onClose }: DialogProps) {
  const { applicationTitle } = useWorkspaceWording();
  // The preview doubles as the step of the dialog: while it is undefined, submitting looks the
  // code up, and once it is set, submitting installs. Button texts follow the same test.
  const [preview, setPreview] = useState<SaasSharePreview>();
  // Looking up a code changes nothing in the catalog, so no data name is given here, unlike in the
  // saves around it.
  const resolve = useSave([], async (code: string) => setPreview(await enterpriseApi.resolveSaasShareCode(code)), {
    failure: '开通码无法使用',
  });
  // May run only once `preview` is set, which the submit handler checks first. The hash sent is
  // that of the version displayed, so the request refers to the declaration the user confirmed.
  const install = useSave(
    catalogName,
    (code: string, call) => enterpriseApi.installSaasApplication(code, preview!.version.manifestHash, call.requestKey),
    {
      // An application that was already there is not an error: `created` is false then, and the
      // message says so.
      success: ({ created, installation: { name } }) => (created ? `已添加“${name}”` : `“${name}”已在${applicationTitle}中`),
      failure: '添加应用失败',
    },
  );
  // Runs when the code field is edited. Without it, a code changed after the lookup would be sent
  // with the hash of the earlier application. The empty object means that no other form field
  // changes along with it.
  const forgetPreview = () => {
    setPreview(undefined);
    return {};
  };
  // The lookup resolves to `stayOpen`, which keeps the dialog for the second step. The
  // installation does not, so its success ends the dialog. Both steps trim the code, so they send
  // the same text.
  return (
    <FormDialog
      title="使用开通码添加应用"
      start={{ code: '' }}
      problemsOf={({ code }) => [!code.trim() && ['code', '请输入应用开通码']]}
      submitText={preview ? '确认并添加' : '查询'}
      busyText={preview ? '添加中…' : '查询中…'}
      onSubmit={({ code }) => (preview ? install.run(code.trim()) : resolve.run(code.trim()).then(() => stayOpen))}
      onClose={onClose}
    >
      {form => (
        <Stack spacing={2}>
          <DefinedFields
            form={form}
            columns={1}
            fields={[{ key: 'code', label: '应用开通码', hint: '向应用的开发者索取', also: forgetPreview }]}
          />
          {preview && (
            <Titled title={preview.name}>
              {preview.developerEnterpriseName} · {preview.description}
            </Titled>
          )}
          {preview && <ManifestDeclaration version={preview.version} action="install" />}
        </Stack>
      )}
    </FormDialog>
  );
}

export function UpgradeDialog({ application, onClose }: DialogProps & { application: CatalogApplication }) {
  // Must be opened only for an application that has an available version; the row's menu offers it
  // under `updateAvailable`.
  const version = application.availableVersion!;
  // Id, hash and the declaration below all come from this one `version` object, so what is shown
  // and what is requested cannot drift apart. Without a display version the message falls back to
  // a general wording.
  const upgrade = useSave(catalogName, () => enterpriseApi.upgradeSaasApplication(application.id, version.id, version.manifestHash), {
    success: `已升级至 ${version.displayVersion || '最新版本'}`,
    failure: '应用升级失败',
  });
  // The form has no fields and starts empty; it serves purely as a confirmation around the
  // declaration.
  return (
    <FormDialog
      title={`确认升级「${application.name}」`}
      start={{}}
      submitText="确认升级"
      busyText="升级中…"
      onSubmit={upgrade.run}
      onClose={onClose}
    >
      {() => <ManifestDeclaration version={version} action="upgrade" />}
    </FormDialog>
  );
}
