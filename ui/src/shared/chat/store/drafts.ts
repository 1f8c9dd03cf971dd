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

/** What the user has written but not sent, for each session. It is apart from the chat's state, so a key redraws only the composer. */
export function createDrafts(stored: DraftTable = {}, onChange: (drafts: DraftTable) => void = () => {}) {
  const store = createStore({ drafts: stored, revision: 0, pickedSkills: [] as SkillRef[] });
  const of = (key: string): Draft => store.get().drafts[key] ?? emptyDraft;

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

    /** A new conversation's draft follows it into the session that was made for it. */
    move(from: string, to: string) {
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
