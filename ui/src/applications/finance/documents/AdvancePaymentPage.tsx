/*
 * Shows advances received, advances paid or both by describing them to `DocumentPage`, which
 * lists, adds, settles and deletes them through the calls given here.
 */
import { type AdvancePayment, financeApi } from '../../../api';
import { DocumentPage } from './DocumentPage';

const nouns = { all: '预收预付', receipt: '预收', payment: '预付' };

/** Money received before delivery, or paid before the goods arrived. */
export function AdvancePaymentPage({ mode = 'all' }: { mode?: keyof typeof nouns }) {
  // The noun is the stem of the title and description: mode `payment` gives 预付, and so the title
  // 预付款.
  const noun = nouns[mode];
  return (
    <DocumentPage<AdvancePayment>
      kind={{
        noun,
        title: `${noun}款`,
        description: `${noun}款项登记、核销与余额跟踪`,
        sourceType: 'advance',
        direction: mode === 'all' ? '' : mode,
        directions: [
          { value: 'receipt', label: nouns.receipt },
          { value: 'payment', label: nouns.payment },
        ],
        searchPlaceholder: '搜索单号 / 摘要 / 往来企业',
        emptyHint: '先收钱后交付记预收，先付钱后收货记预付。在「记一笔」里选对类型也会自动生成单据。',
        settledWord: '已结清',
        fallbackName: '预收预付单',
        amountTitle: '金额',
        settledTitle: '已核销',
        balanceTitle: '余额',
        itemField: 'advanceItem',
        partnerField: 'counterpartyName',
        // A balance that is absent or not a number counts as 0, and the page then offers no
        // settlement for that advance.
        balanceOf: advance => Number(advance.balanceAmount) || 0,
        form: { hasBusinessNo: true },
        list: query => financeApi.listAdvances(query),
        create: (values, key) => financeApi.createAdvance(values, key),
        remove: id => financeApi.deleteAdvance(id),
      }}
    />
  );
}
