import { useState } from 'react';
import type { ApprovalTemplateDraft } from '../../../../../common/api/approval';
import { normalizeApprovalTemplate, templateNameProblem } from '../../../../../common/approval';
import { enterpriseApi } from '../../../api';
import { toast, useSave } from '../../../kit';

type Draft = ApprovalTemplateDraft;
const publishFailure = '发布审批模板失败';

/**
 * Holds the template as the server last returned it and the working copy with the user's edits. A refused save doesn't reload the
 * template, so the edits stay on screen. Edits made during a save are kept too.
 */
export function useTemplateDraft(loaded: Draft, onPublished?: () => void) {
  const [stored, setStored] = useState(() => normalizeApprovalTemplate(loaded));
  const [edited, setEdited] = useState<Draft>();
  const [publishing, setPublishing] = useState(false);
  const draft = edited ?? stored;
  const { id } = stored;

  const saveDraft = useSave(
    [],
    (sent: Draft, call) => {
      const saveOver = async ({ draftRevision }: Draft, key?: string) =>
        (await enterpriseApi.saveApprovalTemplateDraft(id, { ...sent, expectedDraftRevision: draftRevision }, key)).template;
      // After a lost response, the earlier save is replayed first to get its revision; otherwise it would be reported as a conflict.
      return call.store<Draft>(undefined, key => saveOver(stored, key), saveOver);
    },
    { failure: '保存审批模板失败' },
  );
  const validate = useSave([], (sent: Draft) => enterpriseApi.validateApprovalTemplate(id, sent), { failure: publishFailure });
  const publishRevision = useSave([], (revision: number, call) => enterpriseApi.publishApprovalTemplate(id, revision, call.requestKey), {
    success: ({ template }) => `“${template.name}”已发布`,
    failure: publishFailure,
  });

  function takeAnswer(answer: Draft): Draft {
    setStored(normalizeApprovalTemplate(answer));
    setEdited(now => (now === draft ? undefined : now));
    return answer;
  }

  function hasName(): boolean {
    const problem = templateNameProblem(draft);
    if (problem) toast.error(problem);
    return !problem;
  }

  async function store(): Promise<Draft | undefined> {
    const outcome = await saveDraft.run(draft);
    return outcome.ok ? takeAnswer(outcome.value) : undefined;
  }

  async function validateAndPublish() {
    if (!(await validate.run(draft)).ok) return;
    const saved = edited ? await store() : stored;
    const outcome = saved && (await publishRevision.run(saved.draftRevision));
    if (!outcome?.ok) return;
    takeAnswer(outcome.value.template);
    onPublished?.();
  }

  return {
    stored,
    draft,
    dirty: edited !== undefined,
    saving: saveDraft.busy && !publishing,
    publishing,
    edit: (change: Partial<Draft>) => setEdited(now => ({ ...(now ?? stored), ...change })),
    async save() {
      if (hasName() && (await store())) toast.success('审批模板草稿已保存');
    },
    async publish() {
      if (!hasName()) return;
      setPublishing(true);
      await validateAndPublish();
      setPublishing(false);
    },
  };
}
