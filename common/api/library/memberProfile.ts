import { operation } from '../contract';

export interface MemberProfileField {
  /** The key of its value in `profileValues`. */
  key: string;
  label: string;
  /** Absent: `text`. */
  fieldType?: 'image' | 'number' | 'text';
  required?: boolean;
  multiline?: boolean;
  placeholder?: string;
  /** The field's role in a record's row or card: title, subtitle or avatar. */
  listRole?: 'primary' | 'secondary' | 'avatar';
}

/** The configuration of the extra profile fields in a team's scenario. */
export interface MemberProfileConfig {
  enabled?: boolean;
  title?: string;
  description?: string;
  fields?: MemberProfileField[];
  /** The texts of the card in the image creation panel. */
  generationCardTitle?: string;
  generationCardDescription?: string;
  addButtonLabel?: string;
  /** The texts of the tab on the library page. */
  ownerMenuTitle?: string;
  ownerMenuDescription?: string;
}

export type MemberProfileValue = string | number | (string | number)[] | null | undefined;

export interface MemberProfileRecord {
  id: string;
  title: string;
  profileValues?: Record<string, MemberProfileValue>;
}
export type MemberProfileFields = Required<Omit<MemberProfileRecord, 'id'>>;

export interface MemberProfileRecords {
  config?: MemberProfileConfig;
  records?: MemberProfileRecord[];
  canManageAll?: boolean;
}

export function profileValueText(value: MemberProfileValue): string {
  if (Array.isArray(value)) return value.filter(entry => String(entry ?? '') !== '').join('、');
  return String(value ?? '');
}

/** Records that describe people or subjects of a team; image generation can use them as material. */
export const memberProfileTable = {
  listMemberProfileRecords: operation('GET /api/enterprise/member-profile/records').takes<undefined>().returns<MemberProfileRecords>(),
  createMemberProfileRecord: operation('POST /api/enterprise/member-profile/records')
    .takes<MemberProfileFields>()
    .keyed()
    .returns<{ record: MemberProfileRecord }>(),
  updateMemberProfileRecord: operation('PATCH /api/enterprise/member-profile/records/:id')
    .takes<MemberProfileFields>()
    .returns<{ record: MemberProfileRecord }>(),
  deleteMemberProfileRecord: operation('DELETE /api/enterprise/member-profile/records/:id').takes<undefined>().returns<object>(),
};
