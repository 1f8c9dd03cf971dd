/*
 * Shows the editor for a skill's flow, either as a dialog or filling its own window. The spec is
 * normalized once on mount; if that fails, an error frame takes the editor's place. `Editor` holds
 * the pieces together: `useWorkflowEditor` owns the state, the panels change it by passing edits
 * to `edit`, and rows, selection and warnings are derived from it. Trial runs, breakpoint runs and
 * inspections take their parameters from the same `runParams`, which may first ask for secrets.
 */
import { type ReactNode, useMemo, useState } from 'react';
import type { BrowserSkillSpec } from '../../../../../common/skill/spec';
import { recordOf } from '../../../../../common/skill/values';
import type { BrowserSkill } from '../../../api/browser';
import {
  Box,
  Button,
  Dialog,
  EmptyState,
  errorMessageOf,
  NoticeAlert,
  OverlayFrame,
  oneLine,
  Stack,
  StatusChip,
  Typography,
  uiColors,
} from '../../../kit';
import { DebugPanel } from './DebugPanel';
import { DynamicValuesEditor } from './DynamicValuesEditor';
import type { Definitions } from './dynamicValues';
import { addStep, type Edit, type EditorState, patchMeta, set } from './edits';
import { warningsOf } from './flowWarnings';
import { InspectionPanel } from './InspectionPanel';
import { PanelSectionCard } from './panels';
import { trialFailureOf } from './runFailure';
import { AddStepButton, StepDetails } from './StepDetails';
import { StepTreeView } from './StepTreeView';
import { stepContextOf } from './stepContext';
import { branchesOf, branchLabel, flattenStepTree } from './stepTree';
import { useDebugging } from './useDebugging';
import { useDebugSecrets } from './useDebugSecrets';
import { useWorkflowEditor } from './useWorkflowEditor';
import { removeValue, renameValue, stepsUsing } from './valueUses';
import { editorRunParams, normalizeSkillSpec, stepTitle, toSingleStepSpec, toTrialSpec } from './workflowSpec';

const line = `1px solid ${uiColors.border}`;

interface WorkflowEditorProps {
  skill: BrowserSkill;
  /** The editor fills its own window. */
  standalone?: boolean;
  /**
   * Called once unsaved changes are settled and a debugging session has been stopped.
   */
  onClose(): void;
  onSaved(skill: BrowserSkill): void;
  /** Runs a one-step flow, and may return its result. */
  onDebugStep(specJson: string): Promise<{ ok: boolean; error?: string; result?: string } | undefined>;
}

/** Edits the flow of one skill. It is mounted only while it is open. */
export function BrowserWorkflowEditorDialog(props: WorkflowEditorProps) {
  // The initializer runs once per mount, so a new `skill` prop, for example after saving, doesn't
  // overwrite the edits in progress. A string result is the error message, and anything else is
  // the usable spec.
  const [loaded] = useState(() => {
    try {
      return normalizeSkillSpec(props.skill.spec);
    } catch (error) {
      return errorMessageOf(error, '流程内容缺少 steps');
    }
  });
  // `Editor` is a component of its own so that its hooks run only with a valid spec.
  if (typeof loaded !== 'string') return <Editor {...props} loaded={loaded} />;
  return (
    <OverlayFrame title={`无法编辑《${props.skill.name}》`} width="small" onClose={props.onClose}>
      <NoticeAlert severity="error">{loaded}</NoticeAlert>
    </OverlayFrame>
  );
}

function Editor({ skill, loaded, standalone, onClose, onSaved, onDebugStep }: WorkflowEditorProps & { loaded: BrowserSkillSpec }) {
  const editor = useWorkflowEditor(skill, loaded, onSaved);
  const { state, edit } = editor;
  const { spec, valuesText, selectedId, breakpointId } = state;
  const debugging = useDebugging(skill.id, state, edit);
  const secrets = useDebugSecrets();
  // True from the request for parameters to the end of a single-step trial; it also disables the
  // inspection panel.
  const [trying, setTrying] = useState(false);
  // Depends on the steps alone, so selecting a step or showing a notice doesn't flatten the tree
  // again.
  const rows = useMemo(() => flattenStepTree(spec.steps), [spec.steps]);
  // Looks both ids up in the current rows. An id that is unset or whose step has been removed
  // gives undefined, and the panels then show their empty state.
  const [selected, breakpoint] = [selectedId, breakpointId].map(id => {
    const row = rows.find(({ step }) => step.id === id);
    return row && { step: row.step, context: stepContextOf(spec, valuesText, rows, row, skill.siteOrigin) };
  });
  // Combines the defaults from the values text with the secrets. The result is empty if the
  // secrets weren't supplied, so callers have to check it before they start a run.
  const runParams = () => secrets.withSecrets(spec, editorRunParams(valuesText, spec.steps));

  // Runs the given step on its own with the current, possibly unsaved flow. Progress and outcome
  // go through the editor state and appear in `Messages`.
  async function debugSingleStep({ step, context }: NonNullable<typeof selected>) {
    setTrying(true);
    try {
      const params = await runParams();
      // Nothing has been reported yet, so stopping here leaves the messages as they were;
      // `finally` still resets `trying`.
      if (!params) return;
      // Awaited before the step starts: if it throws, the step isn't run and the catch below
      // reports the error.
      await editor.trustEdits();
      edit(set({ error: '', notice: `正在调试“${stepTitle(step)}”…` }));
      // The whole flow is first made into a trial spec with the parameters and then cut down to
      // this step, which gets the page address known at that point.
      const answer = await onDebugStep(JSON.stringify(toSingleStepSpec(toTrialSpec(spec, params, skill.id), step, context.pickerUrl)));
      // There are two kinds of failure: the run didn't start (`ok` is false), or it ran and its
      // result reports a problem.
      const error = answer?.ok === false ? answer.error || '单步调试没能开始' : trialFailureOf(answer?.result);
      // Success needs an answer. If none came and no failure was found, the progress notice is
      // just cleared. Setting both fields in one edit keeps an old notice from standing beside a
      // new error.
      edit(set({ error, notice: answer && !error ? `“${stepTitle(step)}”调试通过` : '' }));
    } catch (error) {
      edit(set({ notice: '', error: errorMessageOf(error, '单步调试没能开始') }));
    } finally {
      setTrying(false);
    }
  }
  async function close() {
    // A save in progress blocks closing, and so does a user who keeps the changes when asked.
    if (editor.saving || !(await editor.discardChanges())) return;
    // Comes after the question about changes, so that a cancelled close leaves the debugging
    // session running.
    if (debugging.debugging) await debugging.stop();
    onClose();
  }

  // The middle column is keyed by the selected id. React therefore remounts it for another step,
  // and neither half-typed text nor the scroll position carries over. The branch buttons appear
  // only for steps that have branches.
  return (
    <Frame standalone={standalone} name={skill.name} onClose={close}>
      <Header name={skill.name} editor={editor} onClose={close} />
      <Box
        sx={{ display: 'grid', gridTemplateColumns: 'minmax(220px, 290px) minmax(380px, 1fr) minmax(260px, 330px)', flex: 1, minHeight: 0 }}
      >
        <Stack sx={{ minHeight: 0, borderRight: line, backgroundColor: uiColors.surface }}>
          <Stack direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between', px: 2, pt: 1.5, pb: 0.5 }}>
            <Typography variant="subtitle2" component="h2">{`流程节点 · ${rows.length}`}</Typography>
            <AddStepButton label="添加节点" onAdd={action => edit(addStep(action))} />
          </Stack>
          <StepTreeView rows={rows} selectedId={selectedId} breakpointId={breakpointId} edit={edit} />
        </Stack>
        <Box key={selectedId} sx={{ overflowY: 'auto', p: 2 }}>
          {selected ? (
            <StepDetails
              {...selected}
              hasBreakpoint={selectedId === breakpointId}
              trying={trying}
              edit={edit}
              onTry={() => debugSingleStep(selected)}
            />
          ) : (
            <EmptyState title="还没有选中节点" description="在左侧添加或选择一个节点，在这里设置它。" />
          )}
        </Box>
        <Stack spacing={2} sx={{ overflowY: 'auto', p: 2, pl: 0 }}>
          {selected && branchesOf(selected.step).length > 0 && (
            <PanelSectionCard title="分支步骤" note="也可以把左侧已有的节点拖进分支。">
              {branchesOf(selected.step).map(branch => (
                <AddStepButton
                  key={branch}
                  label={`添加到“${branchLabel(selected.step, branch)}”`}
                  onAdd={action => edit(addStep(action, { parentId: selectedId, branch }))}
                />
              ))}
            </PanelSectionCard>
          )}
          <DynamicValuesEditor
            value={valuesText}
            definitions={recordOf(spec.meta?.paramDefinitions) as Definitions}
            onChange={text => edit(set({ valuesText: text }))}
            usesOf={name => stepsUsing(spec.steps, name).map(stepTitle)}
            onDefinitionsChange={paramDefinitions => edit(patchMeta({ paramDefinitions }))}
            onRename={(from, to) => edit(renameValue(from, to))}
            onRemove={name => edit(removeValue(name))}
          />
          <DebugPanel {...{ state, breakpoint, debugging, edit }} onStart={() => debugging.runToBreakpoint(runParams)} />
          <InspectionPanel
            spec={spec}
            disabled={debugging.debugging || trying}
            trial={async () => {
              // Without parameters the panel receives the empty value instead of a spec.
              const params = await runParams();
              return params && toTrialSpec(spec, params, skill.id);
            }}
            onSelect={id => edit(set({ selectedId: id }))}
          />
        </Stack>
      </Box>
      <Messages state={state} edit={edit} />
      {secrets.dialog}
    </Frame>
  );
}

/**
 * Gives both forms the same flex column, so the three-column grid can take the remaining height
 * and scroll inside it.
 */
function Frame({ standalone, name, onClose, children }: { standalone?: boolean; name: string; onClose(): void; children: ReactNode }) {
  const look = { display: 'flex', flexDirection: 'column', overflow: 'auto', backgroundColor: uiColors.canvas } as const;
  // In its own window the editor is the page's main region and has no backdrop to close it; the
  // close button in the header remains.
  if (standalone)
    return (
      <Box component="main" sx={{ ...look, width: '100%', height: '100vh' }}>
        {children}
      </Box>
    );
  // The paper gets an explicit label because the dialog has no title element of its own.
  const paper = { 'aria-label': `${name} · 流程编辑`, sx: { ...look, width: 1400, height: '100%', m: 2 } };
  return (
    <Dialog open maxWidth={false} onClose={onClose} slotProps={{ paper }}>
      {children}
    </Dialog>
  );
}

/**
 * The buttons are disabled while saving, so the flow can't be discarded, closed or saved twice
 * from here in the meantime. The version chip is left out while the version is undefined.
 */
function Header({ name, editor, onClose }: { name: string; editor: ReturnType<typeof useWorkflowEditor>; onClose(): void }) {
  const { version, isChanged, saving } = editor;
  return (
    <Stack direction="row" spacing={1} sx={{ alignItems: 'center', px: 2, py: 1.5, borderBottom: line, backgroundColor: uiColors.surface }}>
      <Typography variant="h1" sx={oneLine}>
        {name}
      </Typography>
      {version !== undefined && <StatusChip label={`版本 ${version}`} />}
      {isChanged && <StatusChip label="有未保存的修改" />}
      <Box sx={{ flex: 1 }} />
      {isChanged && (
        <Button color="inherit" disabled={saving} onClick={editor.discardChanges}>
          还原
        </Button>
      )}
      <Button color="inherit" variant="outlined" disabled={saving} onClick={onClose}>
        关闭
      </Button>
      <Button variant="contained" disabled={saving} onClick={editor.saveWorkflowSpec}>
        {saving ? '保存中…' : '保存新版本'}
      </Button>
    </Stack>
  );
}

/** Below the panels, so that a message doesn't move what the user is pointing at. */
function Messages({ state, edit }: { state: EditorState; edit(change: Edit): void }) {
  const { notice, error, spec, valuesText } = state;
  // The state also changes with the selection and the messages; the memo limits the check to
  // changes of the flow or its values. Warnings have no close button and go away when their cause
  // does.
  const warnings = useMemo(() => warningsOf(spec, valuesText), [spec, valuesText]);
  const look = { m: 1, mt: 0, py: 0 };
  return (
    <>
      {warnings.map(text => (
        <NoticeAlert key={text} severity="warning" sx={look}>
          {text}
        </NoticeAlert>
      ))}
      {notice && (
        <NoticeAlert severity="info" role="status" closeText="关闭提示" sx={look} onClose={() => edit(set({ notice: '' }))}>
          {notice}
        </NoticeAlert>
      )}
      {error && (
        <NoticeAlert severity="error" colorMode="semantic" closeText="关闭提示" sx={look} onClose={() => edit(set({ error: '' }))}>
          {error}
        </NoticeAlert>
      )}
    </>
  );
}
