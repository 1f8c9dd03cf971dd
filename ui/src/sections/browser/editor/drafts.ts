import { useEffect, useRef, useState } from 'react';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { accountStorage } from '../../../kit';

// The window can be closed by its frame or with the application without asking the editor, so unsaved edits are stored on this computer
// until they are saved or discarded.

interface EditorDraft {
  spec: BrowserSkillSpec;
  valuesText: string;
  /** The version of the skill that was edited, and its flow. */
  version?: number;
  opened?: BrowserSkillSpec;
}

const typingPauseMs = 300;
const keyOf = (skillId: string) => `qiwu-workflow-draft:${skillId}`;

export function readDraft(skillId: string): EditorDraft | undefined {
  const draft = accountStorage().get<EditorDraft | undefined>(keyOf(skillId), undefined);
  return Array.isArray(draft?.spec?.steps) && typeof draft.valuesText === 'string' ? draft : undefined;
}

/** Stores the draft, or removes it when undefined. The returned function discards it. */
export function useKeptDraft(skillId: string, draft: EditorDraft | undefined): () => void {
  const waiting = useRef<EditorDraft>(undefined);
  const [storage] = useState(accountStorage);
  useEffect(() => {
    const write = () => waiting.current && storage.set(keyOf(skillId), waiting.current);
    window.addEventListener('pagehide', write);
    return () => {
      window.removeEventListener('pagehide', write);
      write();
    };
  }, [skillId, storage]);

  useEffect(() => {
    waiting.current = draft;
    if (!draft) return storage.remove(keyOf(skillId));
    const timer = setTimeout(() => waiting.current && storage.set(keyOf(skillId), waiting.current), typingPauseMs);
    return () => clearTimeout(timer);
  }, [skillId, draft, storage]);

  return () => {
    waiting.current = undefined;
    storage.remove(keyOf(skillId));
  };
}
