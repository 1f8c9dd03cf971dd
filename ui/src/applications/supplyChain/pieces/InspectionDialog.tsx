/*
 * Lets the user decide what happens to held goods and sends the decision to the server through
 * `useBooking`. The form starts as a full release without a quantity; the other decisions also ask
 * how much is unqualified, which must be above 0 and at most what is held. The quantity shown and
 * checked comes from the booking's record, while the caller's `heldQty` only supplies the figure
 * at opening.
 */
import { type DecimalInput, exceeds, isPositive } from '../../../../../common/decimal';
import { type InspectionDecision, supplyChainApi } from '../../../api/supplyChain';
import { type FieldDefinition, FormDialog, useBooking } from '../../../kit';
import { quantityText } from './cellTexts';
import { supplyData } from './supplyData';

type Decision = InspectionDecision['decision'];
interface Form {
  decision: Decision;
  unqualifiedQty: number | null;
  remark: string;
}

const decisions = [
  { value: 'RELEASE', label: '全部合格，放行' },
  { value: 'ISOLATE', label: '不合格品隔离' },
  { value: 'SCRAP', label: '不合格品报废出库' },
  { value: 'RETURN', label: '不合格品退回供应商' },
];

interface Props {
  /**
   * Without `returnable`, the RETURN decision is not offered.
   */
  inspection: { id: string; subject: string; heldQty: DecimalInput; returnable?: boolean };
  /** Reads how much is held now. */
  readHeldQty(): Promise<DecimalInput>;
  success(decision: Decision): string;
  failure: string;
  onClose(): void;
}

/** Records the decision on goods that await inspection or are isolated. */
export function InspectionDialog({ inspection, readHeldQty, success, failure, onClose }: Props) {
  const { id, subject, returnable } = inspection;
  const decide = useBooking(supplyData, {
    opened: inspection.heldQty,
    read: readHeldQty,
    // The rest of what is held passes as qualified, and a colleague may just have isolated it.
    figures: heldQty => heldQty,
    // A quantity typed for another decision can still be in the form after a switch to RELEASE. If
    // 3 was typed under SCRAP, the request for RELEASE still carries 0.
    send: (form: Form, key) =>
      supplyChainApi.decideQualityInspection(id, { ...form, unqualifiedQty: form.decision === 'RELEASE' ? 0 : form.unqualifiedQty }, key),
    success: (_, form) => success(form.decision),
    failure,
  });
  const heldQty = decide.record;
  const fields: FieldDefinition<Form>[] = [
    {
      key: 'decision',
      label: '检验结论',
      type: 'select',
      required: true,
      options: decisions.filter(({ value }) => returnable || value !== 'RETURN'),
    },
    {
      key: 'unqualifiedQty',
      label: '不合格数量',
      type: 'number',
      required: true,
      hint: '其余数量按合格放行',
      shown: form => form.decision !== 'RELEASE',
    },
    { key: 'remark', label: '检验说明', type: 'long' },
  ];
  // With 10 held, a quantity of 10 passes the check below, while 0 or 10.5 is refused. RELEASE
  // skips it, so its empty quantity blocks nothing.
  return (
    <FormDialog<Form>
      title="质量检验"
      subtitle={`${subject} · 待处理 ${quantityText(heldQty)}`}
      width="small"
      start={{ decision: 'RELEASE', unqualifiedQty: null, remark: '' }}
      fields={fields}
      problemsOf={({ decision, unqualifiedQty }) => [
        decision !== 'RELEASE' &&
          (!isPositive(unqualifiedQty) || exceeds(unqualifiedQty, heldQty)) && [
            'unqualifiedQty',
            `不合格数量需大于 0 且不超过 ${quantityText(heldQty)}`,
          ],
      ]}
      submitText="确认"
      onSubmit={decide}
      onClose={onClose}
    />
  );
}
