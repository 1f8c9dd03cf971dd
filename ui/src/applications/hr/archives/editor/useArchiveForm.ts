/*
 * Keeps the archive form's payload, its running uploads and the state of each document reading.
 * The payload lives in React state for rendering and in a ref for work that finishes later;
 * `dispatch` updates both. A document slot stores its photo first, then sends the photo's URL to
 * be parsed and merges the answer into the form as it is by then. Uploads and parses share one
 * list of busy keys, and `uploading` is true while that list has an entry.
 */
import { useRef, useState } from 'react';
import type { HrArchiveDocumentType, HrArchiveFile, HrEmployeeArchivePayload } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import { sentenceOf } from '../../../../kit';
import { type ArchiveFormAction, archiveFormReducer } from '../model/archiveFormReducer';
import {
  archiveGroup,
  certificateGroup,
  listArchiveAttachments,
  openArchivePayload,
  replaceEducationCertificate,
} from '../model/archivePayload';
import { mergeDocumentParseResult } from '../model/mergeReadings';

export interface ArchiveParseState {
  status: 'parsing' | 'success' | 'error';
  message?: string;
}

/** Props for an image slot whose photo is parsed by the AI. */
export interface DocumentSlot {
  parseState?: ArchiveParseState;
  onChange(photos: HrArchiveFile[]): void;
  onRetry(): void;
}

/** The form state and operations passed to each step. */
export interface ArchiveForm {
  payload: HrEmployeeArchivePayload;
  dispatch(action: ArchiveFormAction): void;
  /** The messages of the last submit, by field. */
  errors: Record<string, string>;
  /** An upload, a reading or a save is running. */
  busy: boolean;
  onUploadBusyChange(key: string, busy: boolean): void;
  documentSlot(documentType: HrArchiveDocumentType, educationKey?: string): DocumentSlot;
}

/** Holds the archive being edited and tracks its running uploads and AI parses. */
export function useArchiveForm(start?: Partial<HrEmployeeArchivePayload>) {
  const [payload, setPayload] = useState(() => openArchivePayload(start));
  // Uploads and parses finish after later renders, so they read the current form through this ref.
  const latest = useRef(payload);
  const [busyKeys, setBusyKeys] = useState<string[]>([]);
  const [parseStates, setParseStates] = useState<Record<string, ArchiveParseState | undefined>>({});

  // Reducing from the ref makes a second dispatch before the next render build on the first.
  // Starting from `payload` of the closure would lose the first change.
  function dispatch(action: ArchiveFormAction) {
    latest.current = archiveFormReducer(latest.current, action);
    setPayload(latest.current);
  }
  const replace = (next: HrEmployeeArchivePayload) => dispatch({ type: 'payload-replace', payload: next });
  // The key is taken out before it is added again, so it is listed at most once and a single
  // `false` clears it.
  const setBusy = (key: string, busy: boolean) => setBusyKeys(keys => [...keys.filter(other => other !== key), ...(busy ? [key] : [])]);

  function documentSlot(documentType: HrArchiveDocumentType, educationKey = ''): DocumentSlot {
    // Keeps the parse states of several certificates apart: education k1 gives
    // `graduation_certificate:k1`, while a document without an education ends in `:archive`.
    const key = `${documentType}:${educationKey || 'archive'}`;
    const isCertificate = documentType === 'graduation_certificate';
    const group = isCertificate ? certificateGroup(educationKey) : archiveGroup(documentType);
    const show = (state?: ArchiveParseState) => setParseStates(states => ({ ...states, [key]: state }));

    async function parse() {
      // The merge receives this snapshot besides the current form, because the user can go on
      // editing while the request runs.
      const atStart = latest.current;
      const fileUrl = listArchiveAttachments(atStart, group)[0]?.fileUrl;
      // Without a photo there is nothing to read, and clearing the state removes the message of an
      // earlier photo.
      if (!fileUrl) return show(undefined);
      setBusy(`parse-${key}`, true);
      show({ status: 'parsing' });
      try {
        const { result } = await enterpriseApi.parseHrEmployeeArchiveDocument({ documentType, fileUrl });
        replace(mergeDocumentParseResult(latest.current, documentType, result, educationKey, atStart));
        show({ status: 'success' });
      } catch (error) {
        // A failure ends up in the slot's state and isn't thrown, so the busy key below is cleared
        // after a failure too.
        show({ status: 'error', message: sentenceOf(error, '') });
      }
      setBusy(`parse-${key}`, false);
    }

    return {
      parseState: parseStates[key],
      onRetry: parse,
      // The photo has to be stored before `parse` starts, since `parse` takes the file from the
      // ref. For a certificate only the first photo is used, and an empty list passes undefined.
      onChange(photos) {
        if (isCertificate) replace(replaceEducationCertificate(latest.current, educationKey, photos[0]));
        else dispatch({ type: 'attachments-replace', ...group, photos });
        void parse();
      },
    };
  }

  return { payload, dispatch, documentSlot, onUploadBusyChange: setBusy, uploading: busyKeys.length > 0 };
}
