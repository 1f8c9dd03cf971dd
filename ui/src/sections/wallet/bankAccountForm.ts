/*
 * Holds what the wallet's dialogs and lists share: the cache name, the account types, the card
 * form's start values, its clean-up and checks, and the text that names a card. The checks run on
 * the cleaned form, so the form should be sent through `toPayload` too.
 */
import { type BankAccount, type BankAccountForm, isCardNumber } from '../../api/wallet';
import type { Problems } from '../../kit';

/** The cache name of all wallet data; a save under this name reloads it. */
export const walletData = 'wallet';

export const accountTypes = [
  { value: 'personal', label: '个人储蓄卡' },
  { value: 'corporate', label: '对公账户' },
];

export const emptyBankAccountForm: BankAccountForm = {
  accountType: '',
  supportedBankId: '',
  accountHolder: '',
  bankBranch: '',
  cardNumber: '',
};

/**
 * Trims the ends only: '6225 8812' keeps its inner space and is then rejected as a card number.
 */
export const toPayload = (form: BankAccountForm): BankAccountForm => ({
  ...form,
  accountHolder: form.accountHolder.trim(),
  bankBranch: form.bankBranch.trim(),
  cardNumber: form.cardNumber.trim(),
});

/**
 * The order decides which message comes first, so a missing account type precedes the general one.
 * A branch of ' ' is trimmed to '' and reported as incomplete.
 */
export function problemsOf(form: BankAccountForm): Problems<BankAccountForm> {
  const { accountType, supportedBankId, accountHolder, bankBranch, cardNumber } = toPayload(form);
  const incomplete = '请完整填写正确的银行卡信息';
  return [
    !accountType && ['accountType', '请选择银行卡类型'],
    !supportedBankId && ['supportedBankId', incomplete],
    !accountHolder && ['accountHolder', incomplete],
    !bankBranch && ['bankBranch', incomplete],
    !isCardNumber(cardNumber) && ['cardNumber', incomplete],
  ];
}

export const cardName = (card: Pick<BankAccount, 'bankName' | 'cardLastFour'>) => `${card.bankName}（尾号 ${card.cardLastFour}）`;
