import type { AssistantAttachment } from '../../../api/chat';
import { accountStorage } from '../../../kit';
import { createComposition, createStore } from '../../../shared/thread';
import { storedMap } from './localState';

export interface ComposerAttachment {
  /** Lost on reload; the uploaded copy is used instead. */
  file?: File;
  attachment: AssistantAttachment;
}

interface Draft {
  text: string;
  attachments: ComposerAttachment[];
}
const emptyDraft: Draft = { text: '', attachments: [] };

export const draftKeyOf = ({ projectId, sessionId }: { projectId: string; sessionId: string }) => sessionId || `new:${projectId}`;
export const sizeOf = ({ file, attachment }: ComposerAttachment) => file?.size ?? attachment.size ?? 0;

const isSameAttachment = (one: ComposerAttachment, other: ComposerAttachment) =>
  one.attachment.url === other.attachment.url && one.attachment.name === other.attachment.name && sizeOf(one) === sizeOf(other);

/** What is written but not sent, for each session. It is a store of its own, so that a key redraws only the composer. */
export function createDrafts() {
  const stored = storedMap<Draft>('qiwu-code-drafts-v1', accountStorage());
  const readable = Object.entries(stored.all()).filter(([, draft]) => typeof draft?.text === 'string' && Array.isArray(draft.attachments));
  const store = createStore({
    drafts: Object.fromEntries(readable) as Record<string, Draft | undefined>,
    /** Incremented when the text is replaced from outside the box. */
    revision: 0,
    /** The draft to which files are being uploaded; empty if none is. */
    uploadingTo: '',
  });
  const of = (key: string): Draft => store.get().drafts[key] ?? emptyDraft;
  const composition = createComposition();

  function change(key: string, fields: Partial<Draft>) {
    const { text, attachments } = { ...of(key), ...fields };
    const isEmpty = !text && attachments.length === 0;
    store.set({ drafts: { ...store.get().drafts, [key]: isEmpty ? undefined : { text, attachments } } });
    stored.set(key, isEmpty ? undefined : { text, attachments: attachments.map(({ attachment }) => ({ attachment })) });
  }

  function replace(key: string, draft: Draft) {
    change(key, draft);
    store.set({ revision: store.get().revision + 1 });
  }

  function joined(first: Draft, second: Draft): Draft {
    const added = second.attachments.filter(attachment => !first.attachments.some(other => isSameAttachment(attachment, other)));
    return {
      text: [...new Set([first.text, second.text])].filter(Boolean).join('\n'),
      attachments: [...first.attachments, ...added],
    };
  }

  return {
    ...store,
    ...composition,
    of,
    change,
    clear: (key: string) => replace(key, emptyDraft),

    /** Puts text and attachments back, in front of whatever was typed meanwhile. */
    restore: (key: string, taken: Draft) => composition.whenComposed(() => replace(key, joined(taken, of(key)))),

    /** Takes what is being written to the session that it turns out to belong to. It comes last there, where the typing goes on. */
    move(from: string, to: string) {
      replace(to, joined(of(to), of(from)));
      replace(from, emptyDraft);
      if (store.get().uploadingTo === from) store.set({ uploadingTo: to });
    },
  };
}
