/*
 * Lets a step embed a copy of another skill's flow and choose which values go in and which results
 * come back. Choosing a skill or syncing it fetches the skill, normalizes its flow and stores
 * everything in the step through one onChange. The lists of inputs and outputs are worked out
 * again from the step on each render. Only the error message is local state, so the parent must
 * merge each patch into the step and pass it back.
 */
import { useState } from 'react';
import { fieldLabel, skillParamFields } from '../../../../../../common/skill/parameters';
import type { BrowserSkillSpec } from '../../../../../../common/skill/spec';
import { listOf, recordOf } from '../../../../../../common/skill/values';
import { automationApi } from '../../../../api/browser';
import { Button, errorMessageOf, NoticeAlert, SearchSelect } from '../../../../kit';
import { withoutKeys } from '../dynamicValues';
import { Toggle, VariableTextField } from '../fields';
import { PanelEmptyLine, PanelSectionCard } from '../panels';
import { variableLabel, variablesAfter } from '../stepContext';
import { normalizeSkillSpec } from '../workflowSpec';
import type { StepEditorProps } from './stepEditor';

/**
 * Supplies the options of the search box. It asks for one page of 50 at most, so a skill beyond
 * that is reached by a narrower search.
 */
async function findSkills(search: string) {
  const { skills } = await automationApi.listBrowserSkills({ search, pageSize: 50 });
  return skills.map(({ id, name }) => ({ value: id, label: name }));
}

/** A run never asks the server for a sub-flow: the step holds a copy of it. */
export function SubflowStepEditor({ step, variables, onChange }: StepEditorProps) {
  const [error, setError] = useState('');
  const embedded = recordOf<BrowserSkillSpec>(step.spec);
  // Before a skill is chosen there is no copy, and the flow then counts as one without steps.
  const flow: BrowserSkillSpec = { ...embedded, steps: listOf(embedded.steps).map(recordOf) as BrowserSkillSpec['steps'] };
  const inputMap = recordOf(step.inputMap);
  const outputMap = recordOf(step.outputMap);
  // Laying inputMap over the params keeps a field for each name that the step already maps, even
  // if the copied flow no longer declares it.
  const inputs = skillParamFields({ ...flow, params: { ...recordOf(flow.params), ...inputMap } });
  // The empty spec and values text leave out parameters, so only results set by the sub-flow's
  // steps remain. An extractRecord step with default names offers currentRecord and
  // collectedRecords, but not a single field of the record.
  const results = variablesAfter({ steps: [] }, '', flow.steps, false).filter(({ isField }) => !isField);
  // Adds names that are mapped but no longer produced, so that the user can still see them and
  // switch them off.
  const outputs = [...results, ...Object.keys(outputMap).flatMap(name => (results.some(result => result.name === name) ? [] : { name }))];

  async function embed(skillId: string) {
    setError('');
    try {
      const skill = await automationApi.getBrowserSkill(skillId);
      const spec = normalizeSkillSpec(skill.spec);
      // Tells a sync from a change of skill. A sync keeps the user's mappings over the fresh
      // defaults: { a: 1, b: 2 } with a mapped to '{{ x }}' gives { a: '{{ x }}', b: 2 }. Another
      // skill starts with its own defaults and no outputs.
      const isSame = skillId === step.skillId;
      // A sub-flow starts with the caller's variables, not with its own defaults.
      const defaults = { ...recordOf(spec.params), ...(isSame && inputMap) };
      onChange({ skillId, skillName: skill.name, spec, inputMap: defaults, outputMap: isSame ? outputMap : {} });
    } catch (failure) {
      // A failed request and a flow that cannot be read both end here before onChange was called,
      // so the step keeps its previous copy.
      setError(errorMessageOf(failure, '获取技能失败'));
    }
  }

  // A result that is switched on is mapped to its own name, such as { total: 'total' }. The toggle
  // looks only for the key, so a result mapped to another name also shows as on.
  return (
    <>
      <PanelSectionCard
        title="调用哪个技能"
        note={step.spec ? `已复制它的 ${flow.steps.length} 个节点；原技能以后的修改需要手动同步。` : '所选技能当前的流程会复制到本节点。'}
        action={step.skillId && <Button onClick={() => embed(step.skillId)}>同步最新流程</Button>}
      >
        <SearchSelect
          label="子流程"
          value={step.skillId ?? ''}
          chosenLabel={step.skillName || flow.meta?.name || '已内嵌的子流程'}
          options={findSkills}
          clearable={false}
          onChange={skillId => skillId && embed(skillId)}
        />
        {error && <NoticeAlert severity="error">{error}</NoticeAlert>}
      </PanelSectionCard>
      <PanelSectionCard title="传给子流程的值">
        {inputs.length === 0 && <PanelEmptyLine>这个子流程不需要传入内容。</PanelEmptyLine>}
        {inputs.map(field => (
          <VariableTextField
            key={field.name}
            label={fieldLabel(field)}
            helperText={field.secret && '请插入保密的动态值，不要把密码写在流程里'}
            value={inputMap[field.name]}
            variables={variables}
            onValueChange={value => onChange({ inputMap: { ...inputMap, [field.name]: value } })}
          />
        ))}
      </PanelSectionCard>
      <PanelSectionCard title="带回来供后续步骤使用的结果">
        {outputs.length === 0 && <PanelEmptyLine>这个子流程没有可以带回的结果。</PanelEmptyLine>}
        {outputs.map(output => (
          <Toggle
            key={output.name}
            label={variableLabel(output)}
            checked={output.name in outputMap}
            onValueChange={on =>
              onChange({ outputMap: on ? { ...outputMap, [output.name]: output.name } : withoutKeys(outputMap, output.name) })
            }
          />
        ))}
      </PanelSectionCard>
    </>
  );
}
