import { memo, useState } from 'react';
import { failurePolicyLabel, isContainerAction, isStepAction, stepActionLabels, stepActions } from '../../../../../common/skill/actions';
import { failurePolicyOf } from '../../../../../common/skill/run';
import type { BrowserSkillStep, StepAction } from '../../../../../common/skill/spec';
import {
  AddIcon,
  Box,
  Button,
  confirm,
  DeleteIcon,
  IconButton,
  Menu,
  MenuItem,
  oneLine,
  Stack,
  semanticTones,
  Tooltip,
  Typography,
  uiColors,
} from '../../../kit';
import { BreakpointIcon, CopyIcon, PlayIcon } from '../icons';
import { changeAction, duplicateStep, type Edit, patchStep, removeStep, set, wrapStepInForEach } from './edits';
import { ChoiceInput, TextInput, Toggle } from './fields';
import { Caution, FieldRow, Folded, Note, panelFrame } from './panels';
import type { StepContext } from './stepContext';
import { stepNodeGuide } from './stepNodeGuide';
import { stepEditors } from './steps';
import { type StepEditorProps, StepNumber } from './steps/stepEditor';
import { branches, childIds } from './stepTree';
import { stepTitle } from './workflowSpec';

const policies = ['stop', 'continue', 'ai'].map(value => ({ value, label: failurePolicyLabel(value) }));

interface StepDetailsProps {
  step: BrowserSkillStep;
  context: StepContext;
  hasBreakpoint: boolean;
  trying: boolean;
  edit(change: Edit): void;
  onTry(): void;
}

/** The settings of the selected step. */
export function StepDetails({ step, context, hasBreakpoint, trying, edit, onTry }: StepDetailsProps) {
  const { id, action } = step;
  const editor: StepEditorProps = {
    ...context,
    step,
    onChange: patch => edit(patchStep(id, patch)),
    onRequestListIteration: (listIteration, around) => edit(wrapStepInForEach(id, listIteration, around)),
  };
  const Editor = isStepAction(action) ? stepEditors[action] : undefined;

  async function remove() {
    const hasChildren = branches.some(branch => childIds(step, branch).length > 0);
    const message = `确定删除节点“${stepTitle(step)}”${hasChildren ? '和其中的全部步骤' : ''}吗？`;
    if (await confirm({ message, danger: true, confirmText: '删除' })) edit(removeStep(id));
  }
  const tools = [
    { label: '单步调试', Icon: PlayIcon, onClick: onTry, disabled: trying },
    {
      label: hasBreakpoint ? '取消断点' : '设为断点',
      Icon: BreakpointIcon,
      onClick: () => edit(set({ breakpointId: hasBreakpoint ? '' : id })),
    },
    { label: '复制节点', Icon: CopyIcon, onClick: () => edit(duplicateStep(id)) },
    { label: '删除节点', Icon: DeleteIcon, onClick: remove },
  ];

  return (
    <Stack spacing={2}>
      <Stack spacing={2} sx={{ ...panelFrame, p: 2 }}>
        <Stack direction="row" spacing={0.5} sx={{ alignItems: 'center' }}>
          <Typography variant="h2" sx={{ ...oneLine, flex: 1 }}>
            {stepTitle(step)}
          </Typography>
          <Toggle label="启用" checked={step.enabled !== false} onValueChange={enabled => editor.onChange({ enabled })} />
          {tools.map(({ label, Icon, ...button }) => (
            <Tooltip key={label} title={label} describeChild>
              <span>
                <IconButton size="small" aria-label={label} color={label === '取消断点' ? 'error' : 'default'} {...button}>
                  <Icon fontSize="small" />
                </IconButton>
              </span>
            </Tooltip>
          ))}
        </Stack>
        <TextInput
          label="节点说明"
          placeholder="用一句话说明这一步做什么"
          value={step.intent}
          onValueChange={intent => editor.onChange({ intent })}
        />
        <FieldRow>
          <ChoiceInput label="节点类型" value={action} options={stepActionLabels} onValueChange={next => edit(changeAction(id, next))} />
          <ChoiceInput
            label="失败处理"
            value={failurePolicyOf(step)}
            options={policies}
            onValueChange={failurePolicy => editor.onChange({ failurePolicy })}
          />
        </FieldRow>
      </Stack>
      {Editor ? <Editor key={action} {...editor} /> : <Caution>当前版本不认识这种节点；保存时会原样保留它的设置。</Caution>}
      {!isContainerAction(action) && action !== 'subflow' && (
        <Folded title="失败后自动重试" note={Number(step.retryCount) > 0 ? `最多重试 ${step.retryCount} 次` : '默认不重试'}>
          <FieldRow>
            <StepNumber editor={{ ...editor, variables: [] }} field="retryCount" label="重试次数" usual={0} max={10} />
            <StepNumber editor={{ ...editor, variables: [] }} field="retryDelayMs" label="重试间隔(ms)" usual={300} max={60_000} />
          </FieldRow>
        </Folded>
      )}
      <StepNodeGuideView action={action} />
    </Stack>
  );
}

const StepNodeGuideView = memo(({ action }: { action: string }) => {
  if (!isStepAction(action)) return null;
  const { purpose, how, example, scenarios, caution } = stepNodeGuide[action];
  const label = stepActionLabels[action];
  const blocks = {
    干嘛用的: purpose,
    怎么用: how.map((item, index) => <div key={item}>{`${index + 1}. ${item}`}</div>),
    使用举例: example,
    适合哪些场景: scenarios.join('、'),
  };
  return (
    <Box component="section" data-workflow-guide="" aria-label={`${label}节点使用指南`} sx={{ ...panelFrame, p: 2, fontSize: 13 }}>
      <Stack direction="row" spacing={1} sx={{ alignItems: 'baseline', mb: 1 }}>
        <Typography variant="subtitle2" component="h3">{`${label}节点怎么用`}</Typography>
        <Note>切换节点类型后，本指南会自动更新</Note>
      </Stack>
      <Box sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 1.5 }}>
        {Object.entries(blocks).map(([heading, content]) => (
          <div key={heading}>
            <Note>{heading}</Note>
            {content}
          </div>
        ))}
      </Box>
      {caution && (
        <Box sx={{ mt: 1.5, pt: 1.5, borderTop: `1px solid ${uiColors.border}`, color: semanticTones.warning.main }}>
          <b>注意：</b>
          {caution}
        </Box>
      )}
    </Box>
  );
});

export function AddStepButton({ label, onAdd }: { label: string; onAdd(action: StepAction): void }) {
  const [menuAt, setMenuAt] = useState<HTMLElement>();
  const choose = (action: StepAction) => {
    setMenuAt(undefined);
    onAdd(action);
  };
  return (
    <>
      <Button variant="outlined" startIcon={<AddIcon />} aria-haspopup="menu" onClick={event => setMenuAt(event.currentTarget)}>
        {label}
      </Button>
      {menuAt && (
        <Menu
          open
          anchorEl={menuAt}
          onClose={() => setMenuAt(undefined)}
          slotProps={{ list: { sx: { display: 'grid', gridTemplateColumns: 'repeat(3, 132px)' } } }}
        >
          {stepActions.map(action => (
            <MenuItem key={action} onClick={() => choose(action)}>
              {stepActionLabels[action]}
            </MenuItem>
          ))}
        </Menu>
      )}
    </>
  );
}
