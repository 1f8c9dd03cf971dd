/*
 * Maps the codes used for companies, accounts, accounting subjects, bank channels and partners to
 * their Chinese labels. Each table is built once, when the module loads, and the object keys are
 * the codes, so renaming a key changes the code itself and not just its label.
 */
import { codeTable } from '../../../kit';

export const COMPANY_TYPES = codeTable({ company: ['公司'], department_company: ['部门公司'], group: ['集团'], other: ['其他'] });
export const ACCOUNT_TYPES = codeTable({ bank: ['银行'], cash: ['现金'], alipay: ['支付宝'], wechat: ['微信'], other: ['其他'] });
/**
 * A subject may also have neither direction: the dialog for new documents offers such a subject
 * for receivables and payables alike.
 */
export const SUBJECT_DIRECTIONS = codeTable({ receivable: ['应收'], payable: ['应付'] }, '通用');

export const ACCOUNT_CURRENCIES = codeTable({
  CNY: ['人民币（CNY）'],
  USD: ['美元（USD）'],
  EUR: ['欧元（EUR）'],
  JPY: ['日元（JPY）'],
  HKD: ['港币（HKD）'],
});

/**
 * `boc` and `ext-boc` are separate codes, and only the suffix in the label tells them apart on
 * screen.
 */
export const BANK_CHANNELS = codeTable({
  cmb: ['招商银行'],
  pab: ['平安银行'],
  abc: ['农业银行'],
  icbc: ['工商银行'],
  boc: ['中国银行'],
  hzb: ['杭州银行'],
  ccb: ['建设银行'],
  psbc: ['邮储银行'],
  dlb: ['大连银行'],
  comm: ['交通银行'],
  citic: ['中信银行'],
  ceb: ['光大银行'],
  hxb: ['华夏银行'],
  cmbc: ['民生银行'],
  cib: ['兴业银行'],
  spdb: ['浦发银行'],
  czb: ['浙商银行'],
  cbhb: ['渤海银行'],
  'ext-boc': ['中国银行(外部)'],
  alipay: ['支付宝'],
  tmall_alipay: ['天猫支付宝'],
  wechat: ['微信'],
});

export const PARTNER_TYPES = codeTable({
  customer: ['客户'],
  purchase_supplier: ['采购供应商'],
  service_supplier: ['服务供应商'],
  cloud_warehouse: ['云仓服务商'],
  platform_company: ['平台公司'],
  employee: ['员工'],
  ad_service: ['投流服务商'],
  other: ['其他'],
});
