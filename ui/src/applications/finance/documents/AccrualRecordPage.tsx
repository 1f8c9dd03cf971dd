/*
 * Shows receivables, payables or both by handing `DocumentPage` a description of the document
 * kind: wording, field names, form rules and API calls. The page and its dialogs do the work and
 * call back into that description.
 */
import { type AccrualRecord, financeApi } from '../../../api';
import { balanceOf } from '../amounts';
import { DocumentPage } from './DocumentPage';

/**
 * Apart from `all`, the keys double as the direction sent to the server, so they must match the
 * values in `directions`.
 */
const modes = {
  all: {
    noun: '应收应付',
    title: '应收应付',
    description: '应收、应付、暂估和预提事项登记与冲回',
    amountTitle: '单据金额',
    balanceTitle: '单据余额',
  },
  receivable: {
    noun: '应收',
    title: '应收账款',
    description: '应收款项登记、已收核销与余额跟踪',
    amountTitle: '应收金额',
    balanceTitle: '应收余额',
  },
  payable: {
    noun: '应付',
    title: '应付账款',
    description: '应付款项登记、已付核销与余额跟踪',
    amountTitle: '应付金额',
    balanceTitle: '应付余额',
  },
};

/** Receivables and payables. */
export function AccrualRecordPage({ mode }: { mode: keyof typeof modes }) {
  // In mode `all` the direction is empty, which makes the page show its direction filter and the
  // form ask for a direction. Subjects are narrowed by direction only where the mode fixes one.
  return (
    <DocumentPage<AccrualRecord>
      kind={{
        ...modes[mode],
        sourceType: 'accrual',
        direction: mode === 'all' ? '' : mode,
        directions: [
          { value: 'receivable', label: '应收' },
          { value: 'payable', label: '应付' },
        ],
        searchPlaceholder: '搜索摘要 / 往来企业',
        emptyHint: '在「记一笔」里选择应收 / 应付类型记账会自动生成单据，也可以在这里手动新增。',
        settledWord: '核销完',
        fallbackName: '应收应付单',
        settledTitle: '已核销金额',
        itemField: 'accrualItem',
        partnerField: 'sellerName',
        balanceOf,
        form: { startDirection: 'receivable', directionPlaceholder: '应收 / 应付', dueDateRequired: true, subjectsByDirection: true },
        list: query => financeApi.listAccruals(query),
        create: (values, key) => financeApi.createAccrual(values, key),
        remove: id => financeApi.deleteAccrual(id),
      }}
    />
  );
}
