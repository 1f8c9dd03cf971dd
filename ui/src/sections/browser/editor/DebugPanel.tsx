/*
 * Lets the user set when a debugging run should pause, start it, and control it once it is held.
 * The settings live in the spec's `meta` and are written with `patchMeta`, so they belong to the
 * edited flow. While a session exists, `HeldSession` replaces the settings with its own controls
 * and the variables at the pause.
 */
import type { BrowserSkillStep } from '../../../../../common/skill/spec';
import { recordOf, textOf } from '../../../../../common/skill/values';
import { Box, Button, Stack, Typography } from '../../../kit';
import { DebugIcon } from '../icons';
import { type Condition, conditionOf, withConditionType } from './conditions';
import { parseDynamicValues } from './dynamicValues';
import { type Edit, type EditorState, patchMeta } from './edits';
import { NumberInput, Toggle } from './fields';
import { Folded, PanelEmptyLine, PanelListRow, PanelSectionCard } from './panels';
import type { StepContext } from './stepContext';
import { ConditionFields } from './steps/conditionSteps';
import type { Debugging } from './useDebugging';
import { stepTitle } from './workflowSpec';

interface DebugPanelProps {
  /**
   * Supplies the stored pause settings; the panel keeps no copy of them.
   */
  state: EditorState;
  /** The breakpoint step, with the variables and page known at that step. */
  breakpoint?: { step: BrowserSkillStep; context: StepContext };
  debugging: Debugging;
  edit(change: Edit): void;
  /**
   * Starts the run. The parent gathers the parameters, so none are passed here.
   */
  onStart(): void;
}

export function DebugPanel({ state, breakpoint, debugging, edit, onStart }: DebugPanelProps) {
  // `meta` may be missing from a spec; `recordOf` lets the settings below fall back to their
  // defaults.
  const meta = recordOf(state.spec.meta);
  // The condition is stored as JSON text, and empty text means that there is none. The toggle and
  // the condition fields both go by this text.
  const conditionText = textOf(meta.debugBreakpointCondition).trim();
  // `conditionOf` expects a step, so the condition is wrapped in a made-up `if` step that never
  // enters the flow. Text that can't be parsed is treated as an empty condition.
  const condition = conditionOf({ id: '', action: 'if', condition: parseDynamicValues(conditionText).values ?? {} });
  // Called without a condition it stores empty text, which unchecks the toggle and hides the
  // fields. Otherwise the whole condition is written anew on each change.
  const setCondition = (next?: Condition) => edit(patchMeta({ debugBreakpointCondition: next ? JSON.stringify(next) : '' }));
  const note = breakpoint ? `在“${stepTitle(breakpoint.step)}”执行前暂停。` : '选中一个节点，点它右上角的“设为断点”，再从头运行到那里。';
  // The hit count is 1 unless set, which pauses at the first arrival. Switching the condition on
  // starts with the `variable` type. Without a breakpoint step, the condition fields get no
  // variables and no page address.
  return (
    <PanelSectionCard title="断点调试" note={note}>
      {debugging.debugging ? (
        <HeldSession {...debugging} />
      ) : (
        <Stack spacing={1}>
          <Folded title="暂停条件">
            <NumberInput
              label="第几次到达时暂停"
              min={1}
              whole
              value={meta.debugBreakpointHitCount ?? 1}
              onValueChange={count => edit(patchMeta({ debugBreakpointHitCount: count }))}
            />
            <Toggle
              label="步骤失败时也暂停"
              checked={meta.pauseOnFailure === true}
              onValueChange={pauseOnFailure => edit(patchMeta({ pauseOnFailure }))}
            />
            <Toggle
              label="只在条件成立时暂停"
              checked={conditionText !== ''}
              onValueChange={on => setCondition(on ? withConditionType(condition, 'variable') : undefined)}
            />
            {conditionText && (
              <ConditionFields
                condition={condition}
                variables={breakpoint?.context.variables ?? []}
                pickerUrl={breakpoint?.context.pickerUrl ?? ''}
                onChange={setCondition}
              />
            )}
          </Folded>
          <Button variant="outlined" startIcon={<DebugIcon />} onClick={onStart}>
            运行到断点
          </Button>
        </Stack>
      )}
    </PanelSectionCard>
  );
}

function HeldSession({ paused, held, step, resume, stop }: Debugging) {
  // A pause without a phase is one before the step, the normal case for a breakpoint.
  const when = held.phase ? { 'after-step': '执行之后', failure: '失败之后' }[held.phase] : '执行之前';
  // `variables` can be missing, which gives an empty list instead of an error.
  const variables = Object.entries(held.variables ?? {});
  // Stepping and resuming need a paused run, while stopping works at any time. Variables are
  // listed only during a pause, each cut to 300 characters, with a placeholder for an empty value.
  return (
    <>
      <Typography role="status" variant="body2">
        {paused && held.intent ? `已暂停在“${held.intent}”${when}` : '正在运行…'}
      </Typography>
      <Stack direction="row" spacing={1} sx={{ flexWrap: 'wrap' }}>
        <Button variant="outlined" disabled={!paused} onClick={step}>
          执行一步
        </Button>
        <Button variant="outlined" disabled={!paused} onClick={resume}>
          继续运行
        </Button>
        <Button color="error" onClick={stop}>
          停止调试
        </Button>
      </Stack>
      {paused && (
        <Box>
          {variables.length === 0 && <PanelEmptyLine>此时还没有变量。</PanelEmptyLine>}
          {variables.map(([name, value]) => (
            <PanelListRow key={name} title={name} detail={textOf(value).slice(0, 300) || '（空）'} />
          ))}
        </Box>
      )}
    </>
  );
}
