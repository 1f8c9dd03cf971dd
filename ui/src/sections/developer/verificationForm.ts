import type { DeveloperVerification, DeveloperVerificationForm } from '../../../../common/api/developer';

export type VerificationField = Exclude<keyof DeveloperVerificationForm, 'verificationType'>;
type Fields = { texts: [VerificationField, string][]; images: [VerificationField, string][]; idField: VerificationField };

/** What each kind of verification asks for, with the labels. */
export const verificationFields: Record<DeveloperVerificationForm['verificationType'], Fields> = {
  personal: {
    idField: 'idNumber',
    texts: [
      ['realName', '真实姓名'],
      ['idNumber', '身份证号'],
    ],
    images: [
      ['idCardFrontUrl', '身份证人像面'],
      ['idCardBackUrl', '身份证国徽面'],
    ],
  },
  enterprise: {
    idField: 'legalPersonIdNumber',
    texts: [
      ['enterpriseName', '企业名称'],
      ['unifiedSocialCreditCode', '统一社会信用代码'],
      ['legalPersonName', '法人姓名'],
      ['legalPersonIdNumber', '法人身份证号'],
    ],
    images: [
      ['businessLicenseUrl', '营业执照'],
      ['legalPersonIdCardFrontUrl', '法人身份证人像面'],
      ['legalPersonIdCardBackUrl', '法人身份证国徽面'],
    ],
  },
};

/** Identity numbers are always asked for again. */
export function toVerificationForm(known: DeveloperVerification = {}): DeveloperVerificationForm {
  const { verificationType = 'personal' } = known;
  const person = verificationType === 'personal' ? known : {};
  return {
    verificationType,
    realName: person.realName ?? '',
    idNumber: '',
    idCardFrontUrl: person.idCardFrontUrl ?? '',
    idCardBackUrl: person.idCardBackUrl ?? '',
    enterpriseName: known.enterpriseName ?? '',
    unifiedSocialCreditCode: known.unifiedSocialCreditCode ?? '',
    businessLicenseUrl: known.businessLicenseUrl ?? '',
    legalPersonName: known.legalPersonName ?? '',
    legalPersonIdNumber: '',
    legalPersonIdCardFrontUrl: known.legalPersonIdCardFrontUrl ?? '',
    legalPersonIdCardBackUrl: known.legalPersonIdCardBackUrl ?? '',
  };
}

export function isComplete(form: DeveloperVerificationForm): boolean {
  const { texts, images } = verificationFields[form.verificationType];
  return [...texts, ...images].every(([field]) => form[field].trim());
}

export function idNumberProblem(form: DeveloperVerificationForm): string | undefined {
  const { texts, idField } = verificationFields[form.verificationType];
  const { length } = form[idField].trim();
  const name = texts.find(([field]) => field === idField)![1];
  return length < 6 || length > 32 ? `${name}需填写 6–32 位，请检查后重新提交` : undefined;
}
