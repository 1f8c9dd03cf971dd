import { useState } from 'react';
import type { ApprovalTemplateContent, ApprovalTemplateDraft } from '../../../../../common/api/approval';
import { normalizeApprovalTemplate, templateNameProblem } from '../../../../../common/approval';
import { enterpriseApi, type RequestKey } from '../../../api';
import { isEqual, type StoredRecord, toast, useLatest, useOverStored, useSave } from '../../../kit';

type Draft = ApprovalTemplateDraft;
const publishFailure = '发布审批模板失败';

/** What the designer edits, without the revision numbers. */
const contentOf = ({ name, icon, groupKey, printLayout, form, rules, flow }: Draft): ApprovalTemplateContent => ({
  name,
  icon,
  groupKey,
  printLayout,
  form,
  rules,
  flow,
});

const partLabels: Partial<Record<string, string>> = {
  name: '模板名称',
  icon: '图标',
  groupKey: '所属分组',
  printLayout: '打印样式',
  form: '表单控件',
  rules: '审批规则',
  flow: '审批流程',
};
const templateTexts = ({ form }: Draft): Pick<StoredRecord<unknown>, 'labelOf'> => ({
  labelOf([part, , id]) {
    const field = part === 'form' && form.fields.find(field => field.id === id);
    return field ? `控件“${field.label}”` : partLabels[part];
  },
});

/**
 * Holds the template as the server last returned it and the working copy with the user's edits. What somebody else has saved meanwhile is
 * laid under them before a save, after a question. A refused save keeps the edits, and so do edits made during a save.
 */
export function useTemplateDraft(loaded: Draft, onPublished?: () => void) {
  const [stored, setStored] = useState(() => normalizeApprovalTemplate(loaded));
  const [edited, setEdited] = useState<Draft>();
  const [publishing, setPublishing] = useState(false);
  const draft = edited ?? stored;
  const { id } = stored;

  const saveDraft = useSave(
    'approval-template-draft',
    (sent: Draft, call) => {
      const saveOver = async (revision: number, key: RequestKey) =>
        (await enterpriseApi.saveApprovalTemplateDraft(id, { ...sent, expectedDraftRevision: revision }, key)).template;
      // After a lost response, the earlier save is replayed first to get its revision; otherwise it would be reported as a conflict.
      return call.store<Draft>(
        undefined,
        key => saveOver(sent.draftRevision, key),
        saved => saveOver(Math.max(saved.draftRevision, sent.draftRevision), call.requestKey.part(saved.draftRevision)),
      );
    },
    { failure: '保存审批模板失败' },
  );
  const validate = useSave([], (sent: Draft) => enterpriseApi.validateApprovalTemplate(id, sent), { failure: publishFailure });
  const publishRevision = useSave([], (revision: number, call) => enterpriseApi.publishApprovalTemplate(id, revision, call.requestKey), {
    success: ({ template }) => `“${template.name}”已发布`,
    failure: publishFailure,
  });

  const { layOver, busy: merging } = useOverStored();
  const latestDraft = useLatest(draft);

  /** The working copy over the latest stored draft. Returns undefined if that can't be read or the user goes back. */
  async function overLatest(): Promise<{ toSave: Draft; changed: boolean } | undefined> {
    const typed = latestDraft.current;
    let current = stored;
    const merged = await layOver(contentOf(stored), contentOf(typed), {
      ...templateTexts(typed),
      whole: true,
      async read() {
        current = normalizeApprovalTemplate((await enterpriseApi.getApprovalTemplateDraft(id)).template);
        return contentOf(current);
      },
    });
    if (!merged) return undefined;
    if (latestDraft.current !== typed) return overLatest();
    const toSave = { ...current, ...merged.value };
    const changed = !isEqual(merged.value, merged.current);
    setStored(current);
    setEdited(changed ? toSave : undefined);
    return { toSave, changed };
  }

  function takeAnswer(answer: Draft, sent?: Draft): Draft {
    setStored(normalizeApprovalTemplate(answer));
    setEdited(now => (now === sent ? undefined : now));
    return answer;
  }

  function hasName(): boolean {
    const problem = templateNameProblem(draft);
    if (problem) toast.error(problem);
    return !problem;
  }

  async function store(toSave: Draft): Promise<Draft | undefined> {
    const outcome = await saveDraft.run(toSave);
    return outcome.ok ? takeAnswer(outcome.value, toSave) : undefined;
  }

  async function validateAndPublish() {
    const latest = await overLatest();
    if (!latest || !(await validate.run(latest.toSave)).ok) return;
    const saved = latest.changed ? await store(latest.toSave) : latest.toSave;
    const outcome = saved && (await publishRevision.run(saved.draftRevision));
    if (!outcome?.ok) return;
    takeAnswer(outcome.value.template);
    onPublished?.();
  }

  return {
    stored,
    draft,
    dirty: edited !== undefined,
    saving: (saveDraft.busy || merging) && !publishing,
    publishing,
    edit: (change: Partial<Draft>) => setEdited(now => ({ ...(now ?? stored), ...change })),
    async save() {
      const latest = hasName() ? await overLatest() : undefined;
      if (latest && (await store(latest.toSave))) toast.success('审批模板草稿已保存');
    },
    async publish() {
      if (!hasName()) return;
      setPublishing(true);
      await validateAndPublish();
      setPublishing(false);
    },
  };
}
