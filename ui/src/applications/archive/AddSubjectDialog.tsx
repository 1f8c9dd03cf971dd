/*
 * Adds an enterprise from typed data or recognized screenshots, optionally followed by a paid fill
 * from registry data. Recognition fills the two inputs and keeps the remaining known fields for
 * submission. A fill needs a credit estimate first, and its suggested limit is what travels with
 * the order. The save then stores the subject, runs the fill if a limit was given, and reports to
 * the parent.
 */
import { useState } from 'react';
import type { ArchiveProfileFields, BusinessDataScope } from '../../../../common/api/archive';
import { type ArchiveSubject, enterpriseApi, type RequestKey } from '../../api';
import {
  Box,
  Checkbox,
  DialogButtons,
  FileDrop,
  FormControlLabel,
  isRefusal,
  OverlayFrame,
  TextField,
  Typography,
  toast,
  useSave,
} from '../../kit';
import { useQuote, useScreenshotReading } from './archiveData';
import { EnterpriseIcon } from './icons';
import { knownProfileFields } from './profileForm';

const raisedLabel = { inputLabel: { shrink: true } };

/** What 智能补录 asks the registry provider for. */
const fillScopes: BusinessDataScope[] = ['base', 'shareholders', 'personnel', 'investments'];

export function AddSubjectDialog({
  quoteSubjectId,
  onAdded,
  onClose,
}: {
  /** The new subject has no id yet, so the estimate is requested for this subject instead. */
  quoteSubjectId: string;
  /**
   * `filled` is true only if the paid fill returned a result.
   */
  onAdded(subject: ArchiveSubject, filled: boolean): void;
  onClose(): void;
}) {
  const [name, setName] = useState('');
  const [code, setCode] = useState('');
  // Holds recognized fields that have no input here as well; they are sent along on submit. A
  // further reading replaces the whole set, but a name or code it lacks leaves the input as it
  // was.
  const [recognized, setRecognized] = useState<Partial<ArchiveProfileFields>>();
  const [ticked, setTicked] = useState(false);
  // The tick is kept apart from its effect. Clearing the code unticks the box and drops the
  // estimate's scopes; typing a code again brings the tick back.
  const fills = ticked && !!code.trim();
  const estimate = useQuote(fills ? fillScopes : [], quoteSubjectId);
  const { add, adding } = useAddSubject(onAdded);
  const reading = useScreenshotReading('enterprise-archive-intake', '企业信息识别失败', fields => {
    const known = knownProfileFields(fields);
    setRecognized(known);
    if (known.name) setName(known.name);
    if (known.unifiedSocialCreditCode) setCode(known.unifiedSocialCreditCode.toUpperCase());
    toast.success(`已识别 ${Object.keys(known).length} 项企业资料，请确认后添加`);
  });

  function submit() {
    const creditLimit = estimate.quote?.suggestedCreditLimit;
    // A requested fill goes ahead only with a known limit, so the order cannot be sent before
    // there is a price.
    if (!fills || creditLimit !== undefined) {
      // The inputs come after the recognized fields, so the user's corrections win. An emptied
      // code overrides the recognized one with undefined.
      void add({ ...recognized, name: name.trim(), unifiedSocialCreditCode: code.trim() || undefined }, creditLimit);
      return;
    }
    // The click adds nothing here: it explains the wait and, unless an estimate is already under
    // way, requests a new one. The user has to press the button again once the price is there.
    toast.info(estimate.quoting ? '正在计算算力估值' : '正在重新计算算力估值');
    if (!estimate.quoting) void estimate.reload();
  }

  const price = estimate.quote
    ? `最多消耗 ${estimate.quote.suggestedCreditLimit} 算力，按实际成功调用扣除`
    : (estimate.error ?? '正在计算算力估值');
  const footer = (
    <DialogButtons busy={adding} disabled={!name.trim() || reading.busy} onConfirm={submit}>
      {adding ? '添加中…' : '添加'}
    </DialogButtons>
  );
  return (
    <OverlayFrame
      title="添加企业"
      subtitle="填写企业名称，或从工商信息截图中识别"
      icon={<EnterpriseIcon />}
      busy={adding}
      unsaved={!!(name || code || recognized)}
      footer={footer}
      onClose={onClose}
    >
      <Box inert={adding} sx={{ display: 'grid', gap: 2 }}>
        <FileDrop
          intake={reading.intake}
          paste="page"
          title="选择、拖入或粘贴截图"
          hint={recognized ? `已识别 ${Object.keys(recognized).length} 项企业资料` : '营业执照或工商信息截图，最多 5 张'}
          busyText="正在识别…"
          disabled={reading.busy || adding}
        />
        <TextField
          slotProps={raisedLabel}
          label="企业名称"
          required
          autoFocus
          value={name}
          onChange={event => setName(event.target.value)}
        />
        <TextField slotProps={raisedLabel} label="统一社会信用代码" value={code} onChange={event => setCode(event.target.value)} />
        <div>
          <FormControlLabel
            label="智能补录"
            disabled={!code.trim()}
            checked={fills}
            onChange={(_, on) => setTicked(on)}
            control={<Checkbox size="small" />}
          />
          <Typography component="p" variant="caption" color={estimate.error ? 'error' : 'textSecondary'}>
            {fills ? price : '按统一社会信用代码查询工商信息、股东、主要人员与对外投资，会消耗算力'}
          </Typography>
        </div>
      </Box>
    </OverlayFrame>
  );
}

type NewSubject = Partial<ArchiveProfileFields> & { name: string };

/** Returns nothing on failure. After a lost response the fill may have been charged, so it is retried once with the same key. */
function paidFill(subjectId: string, creditLimit: number, requestKey: RequestKey) {
  // A function rather than a promise, so that the second attempt sends the same arguments and key.
  // A refusal is final and is not repeated.
  const ask = () => enterpriseApi.paidQueryBusinessData(fillScopes, creditLimit, subjectId, requestKey);
  return ask()
    .catch(error => (isRefusal(error) ? undefined : ask()))
    .catch(() => undefined);
}

/** Adding has succeeded once the subject exists, even if the paid fill fails. */
function useAddSubject(onAdded: (subject: ArchiveSubject, filled: boolean) => void) {
  const save = useSave(
    [],
    async ({ fields, creditLimit }: { fields: NewSubject; creditLimit?: number }, call) => {
      // Supplies two ways to save: creating the subject under a key, and writing the fields to one
      // that already has an id.
      const subject = await call.store<ArchiveSubject>(
        undefined,
        async key => (await enterpriseApi.createArchiveSubject(fields, key)).subject,
        async ({ id }) => (await enterpriseApi.updateArchiveSubjectProfile(id, fields)).profile,
      );
      // The test is for undefined, not for truthiness, so a limit of 0 still starts the fill. Both
      // a skipped and a failed fill end up falsy; the messages below tell them apart by the limit.
      const fill = creditLimit !== undefined && (await paidFill(subject.id, creditLimit, call.requestKey));
      onAdded(subject, !!fill);
      if (fill) toast.success(`智能补录完成，消耗 ${fill.creditCost ?? 0} 算力`);
      else if (creditLimit === undefined) toast.success('企业已添加，请继续完善档案');
      else toast.warning('基础信息已添加，智能补录失败，可在企业信息中继续完善');
    },
    { failure: '企业添加失败' },
  );
  return { add: (fields: NewSubject, creditLimit?: number) => save.run({ fields, creditLimit }), adding: save.busy };
}
