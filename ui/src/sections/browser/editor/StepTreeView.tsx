import { type DragEvent, type KeyboardEvent, memo, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { stepActionLabel } from '../../../../../common/skill/actions';
import { Box, ButtonBase, cleanTokens, onDragAbove, oneLine, semanticTones, uiColors } from '../../../kit';
import { BreakpointIcon, DragIcon, NestedIcon } from '../icons';
import { useRowWindow } from '../useRowWindow';
import { type Edit, moveStepToTarget, set, shiftStep } from './edits';
import { PanelEmptyLine } from './panels';
import { dropPosition, startStepRowDrag } from './stepInput';
import { type BranchDropZone, branchDropZones, branchLabel, stepDescendantIds, type TreeRow, targetBeside } from './stepTree';
import { stepTitle } from './workflowSpec';

const rowHeight = 52;
const indent = 18;
const zoneSpacing = 34;
const { brand, brandSoft } = cleanTokens.color;

interface StepTreeProps {
  rows: TreeRow[];
  selectedId: string;
  breakpointId: string;
  edit(change: Edit): void;
}

/** The step tree, where steps are selected and moved. Only visible rows are rendered. */
export function StepTreeView({ rows, selectedId, breakpointId, edit }: StepTreeProps) {
  const { scroller, start, end } = useRowWindow(rows.length, rowHeight);
  const drag = useStepDrag(rows, edit);
  const movedByKey = useRef(false);
  const selectedPlace = rows.findIndex(({ step }) => step.id === selectedId);

  useLayoutEffect(() => {
    const row = selectedPlace < 0 ? null : scroller.current?.querySelector(`[data-workflow-tree-row="${CSS.escape(selectedId)}"]`);
    row?.scrollIntoView({ block: 'nearest' });
    // Moving a DOM element makes it lose focus.
    if (movedByKey.current) row?.querySelector('button')?.focus();
    movedByKey.current = false;
  }, [selectedId, selectedPlace, scroller]);

  function moveByKey(event: KeyboardEvent, id: string) {
    if (!event.altKey || (event.key !== 'ArrowUp' && event.key !== 'ArrowDown')) return;
    event.preventDefault();
    movedByKey.current = true;
    edit(shiftStep(id, event.key === 'ArrowUp' ? -1 : 1));
  }

  // The dragged row stays mounted, or it would never get its `dragend` event.
  const isDrawn = ({ step: { id } }: TreeRow, place: number) =>
    (place >= start && place < end) || id === selectedId || id === drag.draggedId;
  return (
    <Box ref={scroller} sx={{ flex: 1, minHeight: 0, overflowY: 'auto', px: 1, pt: 1 }}>
      {rows.length === 0 && <PanelEmptyLine>还没有节点，点击“添加节点”开始。</PanelEmptyLine>}
      <ol
        aria-label="流程步骤"
        style={{ position: 'relative', height: (rows.length + 2) * rowHeight, margin: 0, padding: 0, listStyle: 'none' }}
      >
        {rows.flatMap((row, place) => {
          if (!isDrawn(row, place)) return [];
          const { step, depth, parentId, branch } = row;
          const parent = branch && rows.find(other => other.step.id === parentId)?.step;
          const hint = drag.hintAt(row);
          return (
            <li key={step.id} style={{ position: 'absolute', top: place * rowHeight, left: depth * indent, right: 0, height: rowHeight }}>
              {/* biome-ignore lint/a11y/noStaticElementInteractions: the handle inside moves the row by keyboard */}
              <div
                data-workflow-tree-row={step.id}
                {...drag.rowProps(row)}
                onKeyDown={event => moveByKey(event, step.id)}
                style={{ height: '100%', opacity: step.id === drag.draggedId ? 0.45 : 1 }}
              >
                <WorkflowTreeRow
                  id={step.id}
                  number={place + 1}
                  title={stepTitle(step)}
                  kind={`${parent ? `${branchLabel(parent, branch)} · ` : ''}${stepActionLabel(step.action)}`}
                  nested={depth > 0}
                  dimmed={step.enabled === false}
                  selected={step.id === selectedId}
                  hasBreakpoint={step.id === breakpointId}
                  edit={edit}
                />
              </div>
              {hint && <DropHint row={row} position={hint} />}
              {drag.zones?.get(step.id)?.map((zone, index) => (
                <DropZone
                  key={`${zone.container.step.id}:${zone.branch}`}
                  zone={zone}
                  top={rowHeight - 14 + index * zoneSpacing}
                  drag={drag}
                />
              ))}
            </li>
          );
        })}
      </ol>
    </Box>
  );
}

function useStepDrag(rows: TreeRow[], edit: StepTreeProps['edit']) {
  const [draggedId, setDraggedId] = useState('');
  const [hint, setHint] = useState('');
  /** The dragged step and those inside it. Known from the first event on: a quick drag can end before `draggedId` is drawn. */
  const refusing = useRef<Set<string>>(undefined);
  const zones = useMemo(() => (draggedId ? branchDropZones(rows) : undefined), [rows, draggedId]);
  const accepts = ({ step }: TreeRow) => !!refusing.current && !refusing.current.has(step.id);
  const end = () => {
    refusing.current = undefined;
    setDraggedId('');
    setHint('');
  };
  function hover(event: DragEvent, key: string) {
    event.preventDefault();
    event.dataTransfer.dropEffect = 'move';
    setHint(key);
  }
  function drop(event: DragEvent, target: Parameters<typeof moveStepToTarget>[1]) {
    event.preventDefault();
    end();
    edit(moveStepToTarget(event.dataTransfer.getData('text/plain') || draggedId, target));
  }
  const leave = (prefix: string) => setHint(shown => (shown.startsWith(prefix) ? '' : shown));

  return {
    draggedId,
    zones,
    hint,
    accepts,
    hintAt: ({ step }: TreeRow) => (['before', 'after'] as const).find(position => hint === `step:${step.id}:${position}`),
    rowProps: (row: TreeRow) => ({
      draggable: true,
      onDragStart(event: DragEvent<HTMLElement>) {
        startStepRowDrag(event, row.step.id);
        setHint('');
        const steps = rows.map(({ step }) => step);
        refusing.current = stepDescendantIds(steps, row.step.id).add(row.step.id);
        // Showing the drop zones under the pointer immediately would cancel the drag.
        setTimeout(() => refusing.current && setDraggedId(row.step.id));
      },
      ...onDragAbove(event => accepts(row) && hover(event, `step:${row.step.id}:${dropPosition(event)}`)),
      onDragLeave: () => leave(`step:${row.step.id}:`),
      onDrop: (event: DragEvent<HTMLElement>) => accepts(row) && drop(event, targetBeside(rows, row, dropPosition(event))),
      onDragEnd: () => setTimeout(end),
    }),
    zoneProps: ({ container, branch }: BranchDropZone) => ({
      ...onDragAbove(event => accepts(container) && hover(event, `branch:${container.step.id}:${branch}`)),
      onDragLeave: () => leave(`branch:${container.step.id}:${branch}`),
      onDrop: (event: DragEvent) => accepts(container) && drop(event, { parentId: container.step.id, branch }),
    }),
  };
}

type RowProps = Record<'id' | 'title' | 'kind', string> &
  Record<'nested' | 'dimmed' | 'selected' | 'hasBreakpoint', boolean> & { number: number; edit(change: Edit): void };

const WorkflowTreeRow = memo(({ id, number, title, kind, nested, dimmed, selected, hasBreakpoint, edit }: RowProps) => (
  <Box
    sx={{
      display: 'flex',
      alignItems: 'center',
      height: rowHeight - 4,
      borderRadius: '6px',
      backgroundColor: selected ? brandSoft : undefined,
      color: dimmed ? uiColors.subtle : uiColors.text,
      '&:hover': { backgroundColor: selected ? brandSoft : uiColors.canvas },
    }}
  >
    <ButtonBase
      title="拖动整行可排序，也可移入其他分支；Alt + ↑/↓ 调整同级顺序"
      aria-label={`拖动步骤 ${number} 调整顺序或所属分支`}
      sx={{ height: '100%', px: 0.25, cursor: 'grab', color: uiColors.subtle }}
    >
      <DragIcon sx={{ fontSize: 18 }} />
    </ButtonBase>
    <ButtonBase
      data-workflow-step-selected={selected}
      aria-current={selected}
      onClick={() => edit(set({ selectedId: id }))}
      sx={{ flex: 1, minWidth: 0, height: '100%', gap: 0.5, pr: 1, textAlign: 'left' }}
    >
      {nested && <NestedIcon sx={{ fontSize: 14, color: uiColors.subtle }} />}
      <span style={{ flex: 1, minWidth: 0, display: 'grid' }}>
        <span style={{ ...oneLine, fontSize: 13, fontWeight: selected ? 700 : 500 }}>{`${number}. ${title}`}</span>
        <span style={{ ...oneLine, fontSize: 12, color: uiColors.subtle }}>{dimmed ? `${kind} · 已停用` : kind}</span>
      </span>
      {hasBreakpoint && <BreakpointIcon titleAccess="断点" sx={{ fontSize: 16, color: semanticTones.error.main }} />}
    </ButtonBase>
  </Box>
));

function DropHint({ row: { step }, position }: { row: TreeRow; position: 'before' | 'after' }) {
  const top = position === 'before' ? -3 : rowHeight - 3;
  return (
    <Box
      data-workflow-step-drop-hint={`${step.id}:${position}`}
      sx={{ position: 'absolute', zIndex: 3, top, left: 0, right: 0, borderTop: `2px solid ${brand}`, pointerEvents: 'none' }}
    >
      <Box
        sx={{ ...oneLine, width: 'fit-content', maxWidth: '100%', px: 0.5, fontSize: 12, color: uiColors.surface, backgroundColor: brand }}
      >
        {`排到“${stepTitle(step)}”${position === 'before' ? '前' : '后'}`}
      </Box>
    </Box>
  );
}

/** Covers only the right part of the rows, so that their left part still accepts a drop. */
function DropZone({ zone, top, drag }: { zone: BranchDropZone; top: number; drag: ReturnType<typeof useStepDrag> }) {
  const { container, branch } = zone;
  const key = `${container.step.id}:${branch}`;
  const accepts = drag.accepts(container);
  return (
    <Box
      data-workflow-branch-drop-zone={key}
      {...drag.zoneProps(zone)}
      sx={{
        ...oneLine,
        position: 'absolute',
        zIndex: 2,
        top,
        right: 0,
        width: 196,
        px: 0.5,
        fontSize: 12,
        lineHeight: '26px',
        borderRadius: '6px',
        border: `1px dashed ${accepts ? brand : uiColors.border}`,
        color: accepts ? uiColors.text : uiColors.subtle,
        backgroundColor: drag.hint === `branch:${key}` ? brandSoft : uiColors.surface,
      }}
    >
      {accepts ? `放到“${stepTitle(container.step)} / ${branchLabel(container.step, branch)}”末尾` : '不能移动到自身的子分支'}
    </Box>
  );
}
