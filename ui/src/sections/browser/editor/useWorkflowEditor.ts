import { useCallback, useMemo, useState } from 'react';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { automationApi, type BrowserSkill } from '../../../api/browser';
import { confirm, errorMessageOf } from '../../../kit';
import { readDraft, useKeptDraft } from './drafts';
import { type Edit, type EditorState, set, startEditing } from './edits';
import { isBlankManualSkill, toStoredSpec } from './workflowSpec';

function withDraft(start: EditorState, skill: BrowserSkill): EditorState {
  const draft = readDraft(skill.id);
  if (!draft) return start;
  const newer = draft.version === skill.version ? '' : `技能此后已更新到版本 ${skill.version}，保存会覆盖那些改动。`;
  return { ...startEditing(draft.spec), valuesText: draft.valuesText, notice: `已恢复上次未保存的修改。${newer}` };
}

/** The editor's working copy of a flow, and saving it. */
export function useWorkflowEditor(skill: BrowserSkill, loaded: BrowserSkillSpec, onSaved: (skill: BrowserSkill) => void) {
  const [saved, setSaved] = useState(() => ({ ...startEditing(loaded), version: skill.version }));
  const [state, setState] = useState(() => withDraft(saved, skill));
  const [saving, setSaving] = useState(false);
  const edit = useCallback((change: Edit) => setState(change), []);
  const { spec, valuesText } = state;
  const { version } = saved;
  const isChanged = spec !== saved.spec || valuesText !== saved.valuesText;
  const dropDraft = useKeptDraft(
    skill.id,
    useMemo(() => (isChanged ? { spec, valuesText, version } : undefined), [isChanged, spec, valuesText, version]),
  );

  async function saveWorkflowSpec() {
    setSaving(true);
    edit(set({ error: '', notice: '' }));
    try {
      const stored = await automationApi.updateBrowserSkill(skill.id, {
        spec: JSON.stringify(toStoredSpec(spec, valuesText)),
        reason: '用户在流程编辑器中修改',
        ...(isBlankManualSkill(skill) && { isEnabled: true }),
      });
      // Edits made while the request was pending remain unsaved.
      setSaved({ ...state, version: stored.version });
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
    edit(set({ valuesText: saved.valuesText }));
    return true;
  }

  return { state, edit, version, isChanged, saving, saveWorkflowSpec, discardChanges };
}
