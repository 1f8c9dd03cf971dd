/*
 * Computes the next archive form payload from one user action. Plain edits copy just the object or
 * list they touch, while edits that affect other fields as well go to the helpers of
 * archivePayload, which keep those fields consistent. The given state is not modified, so every
 * action yields either a new payload or the reference it was given.
 */
import type {
  EmploymentStatus,
  HrArchiveFile,
  HrLinkedAccount,
  HrEmployeeArchivePayload as Payload,
} from '../../../../../../common/api/hr';
import type { ArchiveGroup, ArchiveListName } from './archiveFields';
import {
  type AttachmentGroup,
  ensureArchiveItemKeys,
  removeArchiveListItem,
  replaceArchiveAttachments,
  replaceLinkedAccounts,
  setEmploymentStatus,
  setPrimaryLinkedAccount,
} from './archivePayload';

export type ArchiveFormAction =
  | { type: 'payload-replace'; payload: Payload }
  | { type: 'field'; group: ArchiveGroup; key: string; value: unknown }
  | { type: 'list-add'; list: ArchiveListName }
  | { type: 'list-remove'; list: ArchiveListName; index: number }
  | { type: 'list-field'; list: ArchiveListName; index: number; key: string; value: string }
  | { type: 'linked-accounts-replace'; members: HrLinkedAccount[] }
  | { type: 'linked-account-primary'; userId: string }
  | { type: 'tag-ids-replace'; tagIds: string[] }
  | ({ type: 'attachments-replace'; photos: HrArchiveFile[] } & AttachmentGroup);

export function archiveFormReducer(state: Payload, action: ArchiveFormAction): Payload {
  switch (action.type) {
    case 'payload-replace':
      return action.payload;
    case 'field':
      // The status needs its own helper, because a plain assignment would leave a resignation date
      // and reason behind on an active employee.
      if (action.group === 'employment' && action.key === 'employmentStatus')
        return setEmploymentStatus(state, action.value as EmploymentStatus);
      return { ...state, [action.group]: { ...state[action.group], [action.key]: action.value } };
    case 'list-add':
      // Educations and work experiences need a key from the start, since attachments refer to
      // their entry by it; a bare {} has none.
      return ensureArchiveItemKeys({ ...state, [action.list]: [...state[action.list], {}] });
    case 'list-remove':
      return removeArchiveListItem(state, action.list, action.index);
    case 'list-field': {
      // An index outside the list matches no entry and leaves the contents as they were.
      const items = state[action.list].map((item, index) => (index === action.index ? { ...item, [action.key]: action.value } : item));
      return { ...state, [action.list]: items };
    }
    case 'linked-accounts-replace':
      return replaceLinkedAccounts(state, action.members);
    case 'linked-account-primary':
      return setPrimaryLinkedAccount(state, action.userId);
    case 'tag-ids-replace':
      // The first occurrence decides the order: ['b', 'a', 'b'] becomes ['b', 'a'].
      return { ...state, tagIds: [...new Set(action.tagIds)] };
    case 'attachments-replace': {
      // The group is rebuilt without `type` and `photos`, because the helper spreads it into each
      // stored file.
      const { ownerType, category, ownerId, photos } = action;
      return replaceArchiveAttachments(state, { ownerType, category, ownerId }, photos);
    }
  }
}
