import type { AssistantAttachment, SkillRef } from '../../../api/chat';
import { createStore } from '../../thread/createStore';

export const newDraftKey = '__new__';
export const maxAttachments = 6;

export interface Draft {
  text: string;
  attachments: AssistantAttachment[];
}
const emptyDraft: Draft = { text: '', attachments: [] };

type DraftTable = Record<string, Draft>;

/** The unsent text of each session. It is separate from the chat's state, so that a keystroke re-renders only the composer. */
export function createDrafts(stored: DraftTable = {}, onChange: (drafts: DraftTable) => void = () => {}) {
  const store = createStore({ drafts: stored, revision: 0, pickedSkills: [] as SkillRef[] });
  const of = (key: string): Draft => store.get().drafts[key] ?? emptyDraft;

  /** The draft that each running upload will be added to. */
  const uploadTargets = new Set<{ key: string }>();

  function change(key: string, fields: Partial<Draft>) {
    const { [key]: _old, ...others } = store.get().drafts;
    const draft = { ...of(key), ...fields };
    const drafts = draft.text || draft.attachments.length > 0 ? { ...others, [key]: draft } : others;
    store.set({ drafts });
    onChange(drafts);
  }

  /** Replaces the text from outside the box. */
  function replaceText(key: string, text: string) {
    change(key, { text });
    store.set({ revision: store.get().revision + 1 });
  }

  return {
    get: store.get,
    subscribe: store.subscribe,
    of,
    change,
    replaceText,

    pickSkill(skill: SkillRef) {
      const { pickedSkills } = store.get();
      if (!pickedSkills.some(({ id }) => id === skill.id)) store.set({ pickedSkills: [...pickedSkills, skill] });
    },

    /** Adds the attachments once they are uploaded, also when the draft has moved to another session meanwhile. */
    async addUploaded(key: string, uploading: Promise<AssistantAttachment[]>) {
      const target = { key };
      uploadTargets.add(target);
      const uploaded = await uploading.finally(() => uploadTargets.delete(target));
      change(target.key, { attachments: [...of(target.key).attachments, ...uploaded] });
    },

    /** Moves a draft, with its running uploads, to the session in which its conversation continues. */
    move(from: string, to: string) {
      for (const target of uploadTargets) if (target.key === from) target.key = to;
      if (of(from) === emptyDraft) return;
      change(to, of(from));
      change(from, emptyDraft);
    },

    /** Takes what was sent out of the draft. Text that was typed meanwhile stays. */
    clearSent(key: string, sent: Draft, skills: SkillRef[]) {
      const { text, attachments } = of(key);
      change(key, { attachments: attachments.filter(attachment => !sent.attachments.includes(attachment)) });
      store.set({ pickedSkills: store.get().pickedSkills.filter(skill => !skills.includes(skill)) });
      if (text === sent.text) replaceText(key, '');
    },
  };
}
export type Drafts = ReturnType<typeof createDrafts>;
