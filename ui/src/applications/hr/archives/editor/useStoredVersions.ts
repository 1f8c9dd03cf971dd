import { useRef } from 'react';
import { cloneArchivePayload, type HrEmployeeArchivePayload } from '../../../../../../common/api/hr';
import { isEqual, type StoredRecord, useOverStored } from '../../../../kit';
import { archiveChangeTexts } from '../model/archiveChanges';

/** The draft and the archive below a form, as the editor has last seen them. The user's changes are the differences to these. */
interface Versions {
  draft: Partial<HrEmployeeArchivePayload> | undefined;
  archive: Partial<HrEmployeeArchivePayload> | undefined;
}

export type StoredVersions = ReturnType<typeof useStoredVersions>;

/** Merges what others have stored meanwhile into the form. `onMerged` receives the form if that has changed it. */
export function useStoredVersions(opened: Versions, onMerged: (payload: HrEmployeeArchivePayload) => void) {
  const { layOver, busy } = useOverStored();
  const known = useRef({ draft: cloneArchivePayload(opened.draft ?? {}), archive: cloneArchivePayload(opened.archive ?? {}) });
  return {
    known: known.current,
    merging: busy,
    /** Lays the form over the stored draft or archive. Returns undefined if that can't be read or the user goes back. */
    async overLatest(
      part: keyof Versions,
      payload: HrEmployeeArchivePayload,
      stored: Pick<StoredRecord<HrEmployeeArchivePayload>, 'read' | 'whole'>,
    ): Promise<HrEmployeeArchivePayload | undefined> {
      const merged = await layOver(known.current[part], payload, { ...archiveChangeTexts, ...stored });
      if (!merged) return undefined;
      known.current[part] = merged.current;
      if (!isEqual(merged.value, payload)) onMerged(merged.value);
      return merged.value;
    },
  };
}
