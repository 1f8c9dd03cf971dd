/*
 * Feeds uploaded files through AI recognition and lets the user correct the resulting drafts
 * before they are saved. The kind picks an entry of recognitionKinds, which supplies the wording,
 * fields, check and save call, so the component itself works alike for its ledgers. useFileIntake
 * holds the stored files, useAiReading works on them and keeps the drafts, and AiIntakeDialog
 * renders that state. Drafts refer to files by their index in files.stored; the indexes are turned
 * into attachments only on saving.
 */
import type { LegalRecognitionKind } from '../../../../common/api/legal';
import { type EnterpriseSession, enterpriseApi } from '../../api';
import {
  AiIntakeDialog,
  Box,
  CheckIcon,
  Chip,
  DefinedFields,
  FileIcon,
  type FormStore,
  failingWith,
  Typography,
  useAiReading,
  useFileIntake,
} from '../../kit';
import { entityNameOf, type LegalSubjectContext, ownerOf } from './legalSubjects';
import { blankDraft, type LegalDraft, recognitionKinds, toDraft } from './recognition';
import { uploadLegalFile } from './useLegalUpload';

interface LegalRecognitionDialogProps {
  kind: LegalRecognitionKind;
  propertyType?: string;
  session: EnterpriseSession;
  subjects: LegalSubjectContext;
  onClose(): void;
}

/** Files are read by the AI into records of one ledger, which the user corrects before they are created. */
export function LegalRecognitionDialog({ kind, propertyType = 'TRADEMARK', session, subjects, onClose }: LegalRecognitionDialogProps) {
  const { word, ledger, fields, nameOf, lacks, save } = recognitionKinds[kind];
  // The property type counts only for intellectual property. For other kinds this is undefined, so
  // the default TRADEMARK reaches neither the request nor the draft builders.
  const asked = kind === 'intellectual-property' ? propertyType : undefined;
  const files = useFileIntake({
    upload: file => uploadLegalFile(file, `legal-${kind}-recognition`),
    when: 'asked',
    accept: 'image/*,.pdf,.doc,.docx,.xls,.xlsx,.txt,.csv',
    max: 12,
    texts: { type: '部分文件格式不支持，已跳过；支持图片、PDF、Word、Excel、TXT、CSV', failed: '未知错误' },
  });
  const reading = useAiReading<(typeof files.stored)[number], LegalDraft>(ledger, files, {
    async read({ files: stored }) {
      const attachments = stored.map(({ isImage, ...file }) => ({ ...file, ...(isImage && { mimeType: 'image/*' }) }));
      const answer = await enterpriseApi
        .recognizeLegalComplianceFiles({ kind, propertyType: asked, attachments })
        .catch(failingWith('请手动填写识别结果'));
      const drafts = (answer.items ?? []).map(item => toDraft(item, asked));
      const all = stored.map((_, index) => index);
      // An answer without items still gives the user something to fill in: one blank draft linked
      // to every file, with indexes 0, 1 and 2 for three files.
      return { drafts: drafts.length ? drafts : [blankDraft(all, asked)], warnings: answer.warnings };
    },
    // Unlike the fallback in read, this makes one blank draft per file, each linked to its own
    // file: two files give the indexes [0] and [1].
    byHand: stored => stored.map((_, index) => blankDraft([index], asked)),
    problemsOf(draft, index) {
      const lack = lacks(draft);
      // A lack is a pair of field and message. The message gets the draft's position, counted from
      // 1, so that the user can find the draft among several.
      return lack ? [[lack[0], `第 ${index + 1} 条${lack[1]}`]] : [];
    },
    store: (draft, call) => {
      // The order of the indexes is kept, and an index without a stored file is dropped: with two
      // files, [1, 5] yields just the second one.
      const attachments = draft.attachmentIndexes.map(index => files.stored[index]).filter(file => file !== undefined);
      const { concreteId } = subjects;
      const entityName = entityNameOf(concreteId, subjects, session.enterpriseName);
      // archiveSubjectId and entityName both come from concreteId, so the two cannot name
      // different subjects. They stand after the spread and therefore win over fields of the same
      // name from ownerOf.
      const owner = { ...ownerOf(session), archiveSubjectId: concreteId, entityName };
      return save(draft, attachments, owner, call);
    },
    nothingFound: '文件上传失败，请重试',
    failure: 'AI 识别失败',
    storeFailure: '保存识别结果失败',
  });
  // Storing counts as reviewing, so the title and subtitle do not fall back to the upload wording
  // while the drafts are being saved.
  const reviewing = reading.step === 'review' || reading.step === 'storing';
  return (
    <AiIntakeDialog
      className="lc-next-dialog-root"
      reading={reading}
      width={960}
      title={reviewing ? `确认${word}识别结果` : `AI 识别上传${word}`}
      subtitle={
        reviewing
          ? `共识别出 ${reading.drafts.length} 条数据，请核对字段和附件归属后保存。`
          : '支持多文件选择、拖入或直接粘贴；图片走视觉识别，文档走文件解析。'
      }
      dropTitle="拖入或粘贴材料"
      dropHint={
        '最多 12 个文件；同一记录的证书、受理书、合同正文等可以一起上传\n提示：将截图复制后在此按 ⌘V / Ctrl+V，也可以直接粘贴为文件。'
      }
      chooseText="选择文件"
      startText="开始 AI 识别"
      nameOf={nameOf}
      captionOf={({ attachmentIndexes, recognitionStatus }) =>
        `关联 ${attachmentIndexes.length} 个附件 · ${recognitionStatus === 'failed' ? '待手动补充' : '待确认'}`
      }
      newDraft={() => blankDraft([], asked)}
      onClose={onClose}
    >
      {(form, index) => (
        <>
          <Section title={`第 ${index + 1} 条${word}`} hint="AI 填写内容仅作为草稿，保存前请核对原件" />
          <DefinedFields form={form} fields={fields} columns={2} />
          <Section title="关联附件" hint="只勾选能够证明或补充当前这条数据的材料" />
          <DraftFiles form={form} names={files.stored.map(file => file.name)} />
        </>
      )}
    </AiIntakeDialog>
  );
}

const Section = ({ title, hint }: { title: string; hint: string }) => (
  <Typography component="h3" variant="body1" sx={{ mb: 2, fontWeight: 600, '&:not(:first-of-type)': { mt: 3, mb: 1 } }}>
    {title}
    <Typography component="span" variant="caption" color="textSecondary" sx={{ ml: 1 }}>
      {hint}
    </Typography>
  </Typography>
);

/** Which of the uploaded files belong to the draft. */
function DraftFiles({ form, names }: { form: FormStore<LegalDraft>; names: string[] }) {
  // These are positions in names, which has the order of files.stored, so two files with the same
  // name stay distinct.
  const linked = form.values.attachmentIndexes ?? [];
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
      {names.map((name, index) => {
        // A click toggles the link. With [0, 2] linked, clicking file 2 leaves [0], while clicking
        // file 1 gives [0, 2, 1]; the saved attachments follow that order.
        const isLinked = linked.includes(index);
        return (
          <Chip
            key={index}
            variant="outlined"
            color={isLinked ? 'primary' : 'default'}
            icon={isLinked ? <CheckIcon /> : <FileIcon />}
            label={name}
            title={name}
            aria-pressed={isLinked}
            onClick={() => form.set({ attachmentIndexes: isLinked ? linked.filter(entry => entry !== index) : [...linked, index] })}
            sx={{ maxWidth: 280, height: 28 }}
          />
        );
      })}
    </Box>
  );
}
