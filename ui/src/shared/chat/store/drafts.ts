import type { AssistantAttachment, SkillRef } from '../../../api/chat';
import { createComposition } from '../../thread/composition';
import { createStore } from '../../thread/createStore';

export const newDraftKey = '__new__';

export interface Draft {
  text: string;
  attachments: AssistantAttachment[];
}
const emptyDraft: Draft = { text: '', attachments: [] };

type DraftTable = Record<string, Draft>;

/** Files that are being uploaded, and the draft that they will be added to. */
interface Upload {
  id: symbol;
  key: string;
  count: number;
}

/**
 * The unsent text of each session. It is separate from the chat's state, so that a keystroke re-renders only the composer. `save` is given
 * each changed draft, or undefined once it is empty.
 */
export function createDrafts(stored: DraftTable = {}, save: (key: string, draft: Draft | undefined) => void = () => {}) {
  const store = createStore({ drafts: stored, revision: 0, pickedSkills: [] as SkillRef[], uploads: [] as Upload[] });
  let sending = { text: '', isReplaced: false };
  const composition = createComposition();
  const of = (key: string): Draft => store.get().drafts[key] ?? emptyDraft;

  function change(key: string, fields: Partial<Draft>) {
    const { [key]: _old, ...others } = store.get().drafts;
    const draft = { ...of(key), ...fields };
    const hasContent = draft.text !== '' || draft.attachments.length > 0;
    store.set({ drafts: hasContent ? { ...others, [key]: draft } : others });
    save(key, hasContent ? draft : undefined);
  }

  /** Replaces the text from outside the box. */
  function replaceText(key: string, text: string) {
    change(key, { text });
    store.set({ revision: store.get().revision + 1 });
  }

  const moveUploads = (from: string, to: string) =>
    store.set({ uploads: store.get().uploads.map(upload => (upload.key === from ? { ...upload, key: to } : upload)) });

  return {
    get: store.get,
    subscribe: store.subscribe,
    ...composition,
    of,
    replaceText,

    /** The user has changed the draft. */
    change(key: string, fields: Partial<Draft>) {
      const { text } = of(key);
      if (text.startsWith(sending.text) && !(fields.text ?? text).startsWith(sending.text)) sending.isReplaced = true;
      change(key, fields);
    },

    /** From now on it is noted whether the user replaces this text, until `clearSent`. */
    startSending(text: string) {
      sending = { text, isReplaced: false };
    },

    pickSkill(skill: SkillRef) {
      const { pickedSkills } = store.get();
      if (!pickedSkills.some(({ id }) => id === skill.id)) store.set({ pickedSkills: [...pickedSkills, skill] });
    },

    /** The number of files that are being uploaded for a draft. */
    uploadingFor: (key: string) => store.get().uploads.reduce((sum, upload) => sum + (upload.key === key ? upload.count : 0), 0),

    /** Adds `count` attachments once they are uploaded, also when the draft has moved to another session meanwhile. */
    async addUploaded(key: string, count: number, uploading: Promise<AssistantAttachment[]>) {
      const id = Symbol(key);
      store.set({ uploads: [...store.get().uploads, { id, key, count }] });
      const uploaded = await uploading.catch((error: unknown) => ({ error }));
      const target = store.get().uploads.find(upload => upload.id === id)!.key;
      // The attachments come first: between the two changes the draft must not look complete.
      if (Array.isArray(uploaded)) change(target, { attachments: [...of(target).attachments, ...uploaded] });
      store.set({ uploads: store.get().uploads.filter(upload => upload.id !== id) });
      if (!Array.isArray(uploaded)) throw uploaded.error;
    },

    /** Moves a draft, with its running uploads, to the session in which its conversation continues. */
    move(from: string, to: string) {
      moveUploads(from, to);
      if (of(from) === emptyDraft) return;
      change(to, of(from));
      change(from, emptyDraft);
    },

    /** Adds the draft of a session that is gone to that of the new conversation. Returns false if there was none. */
    rescue(from: string): boolean {
      moveUploads(from, newDraftKey);
      const [lost, kept] = [of(from), of(newDraftKey)];
      if (lost === emptyDraft) return false;
      change(from, emptyDraft);
      change(newDraftKey, { attachments: [...kept.attachments, ...lost.attachments] });
      replaceText(newDraftKey, [kept.text, lost.text].filter(Boolean).join('\n'));
      return true;
    },

    /** Takes what was sent out of the draft. Text that was typed behind it or in its place meanwhile stays. */
    clearSent(key: string, sent: Draft, skills: SkillRef[]) {
      const { text, attachments } = of(key);
      const cut = () => {
        const { text } = of(key);
        if (text === sent.text || (!sending.isReplaced && text.startsWith(sent.text)))
          replaceText(key, text.slice(sent.text.length).trimStart());
      };
      change(key, { attachments: attachments.filter(attachment => !sent.attachments.includes(attachment)) });
      store.set({ pickedSkills: store.get().pickedSkills.filter(skill => !skills.includes(skill)) });
      if (!sent.text) return;
      if (text === sent.text) cut();
      else composition.whenComposed(cut);
    },
  };
}
export type Drafts = ReturnType<typeof createDrafts>;
