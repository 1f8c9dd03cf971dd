import { useCallback, useMemo, useRef, useState } from 'react';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { automationApi, type BrowserSkill } from '../../../api/browser';
import { confirm, errorMessageOf, isEqual, overStored, type StoredRecord, useLatest } from '../../../kit';
import { trustOwnEdits } from '../run/confirmAccess';
import { readDraft, useKeptDraft } from './drafts';
import { toValuesText } from './dynamicValues';
import { type Edit, type EditorState, set, startEditing } from './edits';
import { isBlankManualSkill, normalizeSkillSpec, stepTitle, toStoredSpec } from './workflowSpec';

const toStored = ({ spec, valuesText }: Pick<EditorState, 'spec' | 'valuesText'>) => toStoredSpec(spec, valuesText);

function startWith(saved: EditorState, skill: BrowserSkill): { state: EditorState; opened: BrowserSkillSpec } {
  const draft = readDraft(skill.id);
  if (!draft) return { state: saved, opened: toStored(saved) };
  const isNewer = draft.version !== skill.version;
  const newer = isNewer ? `技能此后已更新到版本 ${skill.version}，保存时会保留那些改动。` : '';
  const state = { ...startEditing(draft.spec), valuesText: draft.valuesText, notice: `已恢复上次未保存的修改。${newer}` };
  // Without the flow that was edited, every difference to the stored one has to be asked about.
  return { state, opened: draft.opened ?? (isNewer ? { steps: [] } : toStored(saved)) };
}

/** The stored flow, as the user reads it when somebody else has changed it too. */
function storedFlow(id: string, { steps }: BrowserSkillSpec): StoredRecord<BrowserSkillSpec> {
  const titleOf = (stepId: string) => {
    const step = steps.find(step => step.id === stepId);
    return step ? `节点“${stepTitle(step)}”` : '其他节点';
  };
  return {
    whole: true,
    read: async () => toStored(startEditing(normalizeSkillSpec((await automationApi.getBrowserSkill(id, { includeDraft: true })).spec))),
    labelOf([part, entry]) {
      if (part === 'steps') return entry ? titleOf(entry) : '节点顺序';
      return part === 'params' ? `动态内容${entry ? `“${entry}”` : ''}` : '流程设置';
    },
  };
}

/** The editor's working copy of a flow, and saving it. */
export function useWorkflowEditor(skill: BrowserSkill, loaded: BrowserSkillSpec, onSaved: (skill: BrowserSkill) => void) {
  const [saved, setSaved] = useState(() => ({ ...startEditing(loaded), version: skill.version }));
  const [start] = useState(() => startWith(saved, skill));
  const [state, setState] = useState(start.state);
  /** The stored flow that the edits are based on. */
  const [opened, setOpened] = useState(start.opened);
  const sent = useRef<BrowserSkillSpec>(undefined);
  const [saving, setSaving] = useState(false);
  const edit = useCallback((change: Edit) => setState(change), []);
  const latest = useLatest(state);
  const { spec, valuesText } = state;
  const { version } = saved;
  const isChanged = spec !== saved.spec || valuesText !== saved.valuesText;
  const dropDraft = useKeptDraft(
    skill.id,
    useMemo(() => (isChanged ? { spec, valuesText, version, opened } : undefined), [isChanged, spec, valuesText, version, opened]),
  );

  /** Lays the edits over what others have saved meanwhile, and shows the result. Returns undefined if the user goes back. */
  async function withOthersChanges(): Promise<
    { toSave: BrowserSkillSpec; stored: BrowserSkillSpec; edited: Pick<EditorState, 'spec' | 'valuesText'> } | undefined
  > {
    const { spec, valuesText } = latest.current;
    const typed = toStoredSpec(spec, valuesText);
    const merged = await overStored(opened, typed, storedFlow(skill.id, typed), sent.current);
    if (!merged.ok) {
      edit(set({ error: merged.error }));
      return undefined;
    }
    if (latest.current.spec !== spec || latest.current.valuesText !== valuesText) return withOthersChanges();
    const { value: toSave, current } = merged.value;
    // After a save whose answer was lost, the stored flow is the user's own.
    const stored = isEqual(current, sent.current) ? opened : current;
    sent.current = toSave;
    if (isEqual(toSave, typed)) return { toSave, stored, edited: { spec, valuesText } };
    const edited = { spec: toSave, valuesText: toValuesText(toSave.params ?? {}) };
    setOpened(current);
    edit(set(edited));
    return { toSave, stored, edited };
  }

  async function saveWorkflowSpec() {
    setSaving(true);
    edit(set({ error: '', notice: '' }));
    try {
      const merged = await withOthersChanges();
      if (!merged) return;
      const stored = await automationApi.updateBrowserSkill(skill.id, {
        spec: JSON.stringify(merged.toSave),
        reason: '用户在流程编辑器中修改',
        ...(isBlankManualSkill(skill) && { isEnabled: true }),
      });
      void trustOwnEdits(merged.toSave, skill.id, merged.stored, opened);
      // Edits made while the request was pending remain unsaved.
      setSaved({ ...state, ...merged.edited, version: stored.version });
      setOpened(merged.toSave);
      edit(set({ notice: `已保存为版本 ${stored.version}` }));
      onSaved(stored);
    } catch (error) {
      edit(set({ error: errorMessageOf(error, '保存技能失败') }));
    } finally {
      setSaving(false);
    }
  }

  /** True when there are no unsaved edits or the user discards them. */
  async function discardChanges(): Promise<boolean> {
    const question = { title: '放弃未保存的修改？', message: '这些修改还没有保存为新版本。', danger: true, confirmText: '放弃修改' };
    if (isChanged && !(await confirm(question))) return false;
    dropDraft();
    setState(startEditing(saved.spec));
    setOpened(toStored(saved));
    edit(set({ valuesText: saved.valuesText }));
    return true;
  }

  /** Before the user tries what they have written. */
  const trustEdits = () => trustOwnEdits(toStored(latest.current), skill.id, toStored(saved), opened);

  return { state, edit, version, isChanged, saving, saveWorkflowSpec, discardChanges, trustEdits };
}
