/*
 * Collects the materials for a public listing and submits a version of the application for review.
 * prepareListing must run first: it loads what the dialog needs and returns the draft that
 * ListingDialog is opened with. Images are uploaded as soon as they are chosen, and the form keeps
 * just their URLs. On submission, a newer release is first published as a version, and the texts
 * and URLs are then sent for that version.
 */
import type { DeveloperMarketplaceCategory, DeveloperSaasApplication } from '../../../../common/api/developer';
import { enterpriseApi } from '../../api';
import { qiwu } from '../../host/desktop';
import {
  AddIcon,
  Avatar,
  Box,
  Button,
  chooseImageFiles,
  DefinedFields,
  FieldGroup,
  FormDialog,
  type FormStore,
  ImageIcon,
  Link,
  outsideLink,
  panelRadius,
  RemoveButton,
  Stack,
  toast,
  uiColors,
  uploadImageByCredential,
  useSave,
} from '../../kit';
import {
  introductionPageUrl,
  listingProblems,
  listingStateOf,
  type MarketplaceSubmissionForm,
  maxImages,
  toListingForm,
} from './listingRules';

/**
 * Everything the dialog needs before it can open. The categories hold enabled ones only, and an
 * empty experienceUrl means there is no page to show.
 */
export interface ListingDraft {
  application: DeveloperSaasApplication;
  categories: DeveloperMarketplaceCategory[];
  /** The published introduction page, if there is one. The platform links it by itself. */
  experienceUrl: string;
}
type Form = FormStore<MarketplaceSubmissionForm>;

/**
 * Width and height must both equal this. The hint and the error message spell the number out
 * themselves, so change them together.
 */
const iconSize = 512;

/**
 * Both lists load in parallel, and if either fails no draft is made. The introduction page is
 * optional, so trouble in looking it up does not stop the listing.
 */
export async function prepareListing(application: DeveloperSaasApplication): Promise<ListingDraft> {
  const [{ categories }, { releases }] = await Promise.all([
    enterpriseApi.listDeveloperSaasMarketplaceCategories(),
    enterpriseApi.listCodeReleases(),
  ]);
  // The published release wins over the latest version, which matches the version named in the
  // dialog's subtitle.
  const releaseId = (application.latestPublishedRelease ?? application.latestVersion)?.sourceReleaseId;
  // The project is compared too, so a release that merely has the same id in another project is
  // not taken.
  const release = releases.find(({ id, projectId }) => id === releaseId && projectId === application.sourceProjectId);
  const address = introductionPageUrl(release?.deploymentUrl);
  // Outside the desktop host qiwu is undefined and a failing lookup counts as false. Either way
  // the address stays empty and the dialog shows the hint for a missing page.
  const published = address && (await qiwu?.code.hasPublishedIntroduction(address).catch(() => false));
  return { application, categories: categories.filter(({ status }) => status === 'enabled'), experienceUrl: published ? address : '' };
}

/** The materials with which a version goes to the platform's review. */
export function ListingDialog({ application, categories, experienceUrl, onClose }: ListingDraft & { onClose(): void }) {
  const { id, name, sourceProjectId: projectId, latestVersion, latestPublishedRelease } = application;
  const submit = useSave(
    'shared-applications',
    async (form: MarketplaceSubmissionForm, call) => {
      // A retry after a failed submission must not publish twice. call.once keeps the version from
      // the first attempt, so if publishing worked and submitting failed, the next click goes
      // straight to submitting. With no newer release waiting, the existing latest version is
      // used, so one must exist.
      const { version } = listingStateOf(application).newerReleaseWaiting
        ? await call.once('version', () =>
            enterpriseApi.publishSaasApplicationVersion({ projectId, ...latestPublishedRelease! }, call.requestKey),
          )
        : { version: latestVersion! };
      // Spread after the form below, so the trimmed texts replace the typed ones.
      const texts = { description: form.description.trim(), introduction: form.introduction.trim() };
      await enterpriseApi.submitSaasMarketplaceVersion(id, { ...form, ...texts, appVersionId: version.id }, call.requestKey);
    },
    { success: '已提交公开上架审核，当前线上版本不受影响', failure: '提交公开上架审核失败' },
  );
  // Two separate saves, so an icon upload does not block the button for adding pictures. They name
  // no ledger because they change nothing but this form.
  const uploadIcon = useSave([], uploadListingIcon, { failure: '应用头像上传失败' });
  const addImages = useSave([], addIntroductionImages, { failure: '简介图片上传失败' });
  const options = categories.map(({ key, name }) => ({ value: key, label: name }));

  // While either upload runs, the form is told to wait, because a URL it is going to send has not
  // arrived yet.
  return (
    <FormDialog
      title="提交公开上架"
      subtitle={`${name} ${(latestPublishedRelease ?? latestVersion)?.displayVersion}`}
      start={toListingForm(application, categories)}
      problemsOf={listingProblems}
      waiting={uploadIcon.busy || addImages.busy}
      submitText="提交审核"
      busyText="提交中…"
      onSubmit={submit.run}
      onClose={onClose}
    >
      {form => (
        <Stack spacing={2}>
          <DefinedFields
            form={form}
            columns={1}
            fields={[
              { key: 'description', label: '应用描述', type: 'long', required: true, hint: `${form.values.description.length} / 120` },
              { key: 'categoryKey', label: '应用分类', type: 'select', required: true, options },
              { key: 'introduction', label: '应用介绍', type: 'long' },
            ]}
          />
          <FieldGroup title="应用头像" hint="512×512 像素">
            <Box sx={{ display: 'flex', alignItems: 'center', gap: 2 }}>
              <Avatar variant="rounded" src={form.values.iconUrl || undefined} alt="应用头像" sx={{ width: 64, height: 64 }}>
                <ImageIcon />
              </Avatar>
              <Button
                variant="outlined"
                disabled={uploadIcon.busy}
                onClick={async () => uploadIcon.run({ form, files: await chooseImageFiles() })}
              >
                {uploadIcon.busy ? '上传中…' : '上传头像'}
              </Button>
            </Box>
          </FieldGroup>
          <IntroductionImages
            form={form}
            busy={addImages.busy}
            onAdd={async () => addImages.run({ form, files: await chooseImageFiles(true) })}
          />
          <FieldGroup
            title="介绍页"
            hint={experienceUrl ? '随当前正式版本自动关联' : '当前正式版本没有介绍页，可在 AI 编程中生成后重新发布'}
          >
            {experienceUrl && <Link {...outsideLink(experienceUrl)}>{experienceUrl}</Link>}
          </FieldGroup>
        </Stack>
      )}
    </FormDialog>
  );
}

/**
 * The order of the pictures counts, since the first one becomes the cover. Removing a picture
 * moves the later ones up, so removing the first makes the second the cover.
 */
function IntroductionImages({ form, busy, onAdd }: { form: Form; busy: boolean; onAdd(): void }) {
  const images = form.values.introductionImages;
  // Shared by the pictures and the add button, so the button fills exactly the place of the next
  // picture.
  const tile = { width: 160, height: 90, borderRadius: panelRadius };
  return (
    <FieldGroup title="介绍图片" hint="1 至 6 张，第 1 张是应用广场封面">
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1.5 }}>
        {images.map((image, index) => (
          <Box key={`${index}:${image.url}`} sx={{ position: 'relative' }}>
            <Box
              component="img"
              src={image.url}
              alt={`介绍图片 ${index + 1}`}
              sx={{ ...tile, display: 'block', objectFit: 'contain', backgroundColor: uiColors.canvas }}
            />
            <RemoveButton
              corner
              label={`移除介绍图片 ${index + 1}`}
              onClick={() => form.set({ introductionImages: images.toSpliced(index, 1) })}
            />
          </Box>
        ))}
        <Button
          variant="outlined"
          color="inherit"
          startIcon={<AddIcon />}
          disabled={busy}
          onClick={onAdd}
          sx={{ ...tile, borderStyle: 'dashed' }}
        >
          {busy ? '上传中…' : '添加图片'}
        </Button>
      </Box>
    </FieldGroup>
  );
}

/**
 * A browser that cannot tell a file's type reports an empty string, which fails here as well.
 */
const isImage = ({ type }: File) => type.startsWith('image/');

/**
 * Checks type and size before uploading, so an unsuitable file costs no upload. The form changes
 * last, and any failure leaves the previous icon in place.
 */
async function uploadListingIcon({ form, files: [file] }: { form: Form; files: File[] }) {
  // No file means that the choice was cancelled, which is not an error.
  if (!file) return;
  if (!isImage(file)) throw new Error('请选择图片文件');
  const { width, height } = await readImageSize(file);
  if (width !== iconSize || height !== iconSize) throw new Error(`图片尺寸为 ${width}×${height}，请上传 512×512 图片`);
  form.set({ iconUrl: await uploadImageByCredential(file, 'saas-marketplace-icons') });
}

/** Adds all chosen images that fit within the limit, or none of them. */
async function addIntroductionImages({ form, files }: { form: Form; files: File[] }) {
  if (files.length === 0) return;
  // With four pictures present and five chosen, 6 - 4 leaves two places: the first two are taken
  // and the other three dropped. Math.max matters because a negative end would make slice count
  // from the back and still return files.
  const taken = files.slice(0, Math.max(0, maxImages - form.values.introductionImages.length));
  if (taken.length === 0) return toast.info('图文简介最多上传 6 张图片');
  // Looks at the taken files alone, so a wrong file beyond the limit does not reject the rest.
  if (!taken.every(isImage)) throw new Error('图文简介仅支持图片文件');
  // The URLs come back in the order chosen, whichever upload ends first. One failure rejects them
  // all before the form is touched.
  const urls = await Promise.all(taken.map(file => uploadImageByCredential(file, 'saas-marketplace-introductions')));
  // Pictures may have been removed during the upload, so the new ones are added to the list as it
  // is now, and the limit is applied once more.
  form.set(now => ({ introductionImages: [...now.introductionImages, ...urls.map(url => ({ url }))].slice(0, maxImages) }));
}

/**
 * Decodes the file in the browser to learn its real pixel size. A file with an image type but
 * unreadable content is reported as such here.
 */
async function readImageSize(file: File): Promise<{ width: number; height: number }> {
  const image = new Image();
  image.src = URL.createObjectURL(file);
  try {
    await image.decode();
    return { width: image.naturalWidth, height: image.naturalHeight };
  } catch {
    throw new Error('图片无法读取，请重新选择');
  } finally {
    // Runs after success and failure alike, since an object URL keeps the file in memory until it
    // is revoked.
    URL.revokeObjectURL(image.src);
  }
}
