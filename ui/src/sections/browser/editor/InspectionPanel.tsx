import { useState } from 'react';
import type { BrowserSkillSpec, Variables } from '../../../../../common/skill/spec';
import { listOf, recordOf, textOf } from '../../../../../common/skill/values';
import { qiwu } from '../../../host/desktop';
import { Button, ButtonBase, confirm, errorMessageOf, NoticeAlert, type Tone, ToneChip } from '../../../kit';
import { confirmAccess } from '../run/confirmAccess';
import { PanelListRow, PanelSectionCard } from './panels';
import { stepTitle } from './workflowSpec';

const results: Record<string, { label: string; tone: Tone }> = {
  unique: { label: '已找到', tone: 'success' },
  ambiguous: { label: '有多个相同的', tone: 'warning' },
  miss: { label: '没找到', tone: 'danger' },
  error: { label: '没能检查', tone: 'danger' },
};
const question = {
  title: '检查元素？',
  message: '会在新窗口里把流程从头执行一遍，并核对每个节点的元素。点击、填写和提交都是真的，会在网站上生效。',
  confirmText: '开始检查',
};

interface Finding {
  stepId: string;
  status: string;
}

interface InspectionPanelProps {
  spec: BrowserSkillSpec;
  disabled: boolean;
  /** The flow as it is tried, or nothing when the user cancels. */
  trial(): Promise<BrowserSkillSpec | undefined>;
  onSelect(stepId: string): void;
}

/** Replays the flow and shows for each step whether its element is found. */
export function InspectionPanel({ spec, disabled, trial, onSelect }: InspectionPanelProps) {
  const [findings, setFindings] = useState<Finding[]>();
  const [message, setMessage] = useState('');
  const [busy, setBusy] = useState(false);

  async function inspect() {
    if (!qiwu) return setMessage('请在桌面客户端里检查');
    setMessage('');
    try {
      if (!(await confirm(question))) return;
      const flow = await trial();
      if (!flow || !(await confirmAccess(flow))) return;
      setBusy(true);
      setFindings(undefined);
      const { ok, error, result } = recordOf<Variables>(await qiwu.browser.probeWorkflow(JSON.stringify(flow)));
      if (ok === false) throw new Error(textOf(error));
      const { steps, execution } = recordOf<Variables>(result);
      // A step that ran several times is shown once, with the first finding that needs attention.
      const all = listOf<Finding>(steps).filter(({ status }) => Object.hasOwn(results, status));
      const byStep = new Map<string, Finding>();
      for (const finding of all) if ((byStep.get(finding.stepId)?.status ?? 'unique') === 'unique') byStep.set(finding.stepId, finding);
      setFindings([...byStep.values()]);
      setMessage(textOf(recordOf(execution).error));
    } catch (error) {
      setMessage(errorMessageOf(error, '检查没有完成'));
    } finally {
      setBusy(false);
    }
  }

  const nameOf = (id: string) => {
    const step = spec.steps.find(step => step.id === id);
    return step ? stepTitle(step) : id;
  };
  return (
    <PanelSectionCard title="检查元素" note="执行之前，先看每个节点的元素在网页上还能不能找到。">
      {findings?.map(({ stepId, status }) => (
        <PanelListRow
          key={stepId}
          title={<ButtonBase onClick={() => onSelect(stepId)}>{nameOf(stepId)}</ButtonBase>}
          badge={<ToneChip {...results[status]} />}
        />
      ))}
      {findings?.length === 0 && <NoticeAlert severity="info">这个流程没有需要核对的元素。</NoticeAlert>}
      {message && <NoticeAlert severity="error">{message}</NoticeAlert>}
      <Button variant="outlined" disabled={disabled || busy} onClick={inspect}>
        {busy ? '正在检查…' : '检查元素'}
      </Button>
    </PanelSectionCard>
  );
}
