/*
 * Builds the approval templates a team begins with, both the builtins enabled by default and one
 * hand-written sample. Either way the content goes through inUse, which turns it into a stored
 * record that is already published and active. The template collection in templates.ts takes both
 * functions as its start and seed sources.
 */
import type { ApprovalFlow, ApprovalTemplateContent } from '../../../../common/api/approval';
import { normalizeApprovalTemplate, type StoredApprovalFlow } from '../../../../common/approval';
import { builtins, contentOf, field } from './builtins';
import type { StoredTemplate } from './templates';

/**
 * Only the published copy is normalized here; the draft fields keep the content as given. Version
 * 1 is the published one, so the draft is numbered 2, just as it would be after a first
 * publication.
 */
const inUse = (key: string, content: ApprovalTemplateContent): StoredTemplate => ({
  ...content,
  id: `template-${key}`,
  templateStatus: 'active',
  published: normalizeApprovalTemplate(content),
  publishedVersionNo: 1,
  draftVersionNo: 2,
  draftRevision: 1,
});

export const startTemplates = () => builtins.filter(entry => entry.enabledByDefault).map(entry => inUse(entry.key, contentOf(entry)));

/** Stored in the older format. Its second approver has left the company, so its requests get stuck. */
const olderFlow: StoredApprovalFlow = {
  nodes: [
    { id: 'start', type: 'start' },
    { id: 'manager', type: 'approval', label: '部门主管', assignee: { kind: 'department_manager', level: '1' } },
    { id: 'buyer', type: 'approval', label: '采购核价', selector: { mode: 'specified', archiveIds: ['employee-34'] } },
    { id: 'end', type: 'end' },
  ],
  edges: [
    { from: 'start', to: 'manager' },
    { from: 'manager', to: 'buyer' },
    { from: 'buyer', to: 'end' },
  ],
};

export function seedTemplates(): StoredTemplate[] {
  const fields = [field('detail', 'items', '物料明细'), field('amount', 'amount', '预算金额'), field('textarea', 'reason', '申购事由')];
  return [inUse('materials', contentOf({ name: '门店物料申购', groupKey: 'administration', fields, flow: olderFlow as ApprovalFlow }))];
}
