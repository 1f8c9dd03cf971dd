/*
 * Lets a manager create a performance cycle for one month from chosen departments and employees.
 * The dialog owns the month and the choice and turns them into a scope of ids; useCyclePreview
 * asks the server how many people that scope covers and who lacks a supervisor. The confirm button
 * stays locked while the preview is behind the scope, the month is taken or a supervisor is
 * missing. The same scope is then sent to create the cycle, and a refusal over supervisors feeds
 * back into the preview's list.
 */
import { useCallback, useEffect, useState } from 'react';
import type { EmployeePickerItem, HrDepartment, HrPerformanceCyclePreview, HrPerformanceCycleScope } from '../../../../../common/api/hr';
import { ApiError, enterpriseApi } from '../../../api';
import {
  BeijingDateTimePicker,
  Box,
  Button,
  Chip,
  currentBeijingValue,
  DepartmentPickerDialog,
  DialogButtons,
  EmployeePickerDialog,
  isHrFeatureEnabled,
  NoticeAlert,
  OverlayFrame,
  PersonnelPanel,
  PickedChips,
  Spinner,
  Typography,
  toast,
  useChanges,
  useLatest,
  useReadOnReturn,
  useSave,
} from '../../../kit';
import { PerformanceIcon } from '../icons';

/** The cache name of the cycle list. */
export const performanceCycles = 'hr-performance-cycles';
/**
 * Each change of the scope restarts this wait, so several quick changes lead to one request.
 */
const previewWaitMs = 250;

type Missing = HrPerformanceCyclePreview['missingSupervisors'];
/**
 * The month doesn't count: a scope with a month but no department or employee is empty.
 */
const isEmptyScope = (scope: HrPerformanceCycleScope) => scope.departmentIds.length + scope.archiveIds.length === 0;

/** This month, or the next one that has no cycle yet. */
function firstFreeMonth(taken: string[]): string {
  const [year, month] = currentBeijingValue('month').split('-').map(Number);
  // Date.UTC carries months past December into the next year: for 2025-12 and a count of 1 it gets
  // month index 12 and yields 2026-01. Both the building and the printing use UTC, so the local
  // time zone can't shift the month.
  const monthAfter = (count: number) => new Date(Date.UTC(year, month - 1 + count)).toISOString().slice(0, 7);
  let count = 0;
  while (taken.includes(monthAfter(count))) count++;
  return monthAfter(count);
}

/**
 * Debounced preview of the participants. After a failure the previous list of missing supervisors stays. A colleague may add them
 * meanwhile, so it is read again when the user comes back.
 */
function useCyclePreview(scope: HrPerformanceCycleScope) {
  // The scope is a new object on every render. Its text stays equal while the content does, so the
  // callback and the effect below depend on the text and don't restart without a change.
  const asked = JSON.stringify(scope);
  const latest = useLatest(asked);
  // `asked` is the scope that the count belongs to; comparing it with the current scope tells
  // whether the preview is up to date.
  const [preview, setPreview] = useState<{ asked?: string; count?: number; missing: Missing }>({ missing: [] });
  const read = useCallback(async () => {
    const own: HrPerformanceCycleScope = JSON.parse(asked);
    if (isEmptyScope(own)) return;
    const answer = await enterpriseApi.previewHrPerformanceCycle(own).catch(() => undefined); // shown as an unknown count
    // An answer for a scope that has changed meanwhile is dropped, or a slow request could
    // overwrite the newer preview. A failed one still counts as answered, so the button isn't
    // locked for good; only the count becomes unknown.
    if (latest.current === asked)
      setPreview(({ missing }) => ({ asked, count: answer?.participantCount, missing: answer?.missingSupervisors ?? missing }));
  }, [asked, latest]);
  useEffect(() => {
    // Nothing to ask for an empty scope: the count and the list are cleared at once, without the
    // wait.
    if (isEmptyScope(JSON.parse(asked))) return setPreview({ asked, missing: [] });
    const timer = setTimeout(read, previewWaitMs);
    return () => clearTimeout(timer);
  }, [asked, read]);
  useReadOnReturn(read);
  // Derived rather than stored, so it is true in the very render in which the scope changes,
  // before the timer starts. A new read on return keeps `asked` and therefore doesn't lock the
  // button.
  return { ...preview, previewing: preview.asked !== asked, setMissing: (missing: Missing) => setPreview(now => ({ ...now, missing })) };
}

/** `takenMonths` is undefined until the cycles are loaded. */
export function AddCycleDialog({ takenMonths, onClose }: { takenMonths: string[] | undefined; onClose(): void }) {
  const withDepartments = isHrFeatureEnabled('department');
  // Undefined until the user picks a month, which then wins over the proposed one.
  const [month, setMonth] = useState<string>();
  // Proposed only once, or a colleague's new cycle would move the month unnoticed.
  const [freeMonth, setFreeMonth] = useState<string>();
  // Sets state while rendering; the check for `freeMonth` lets this happen once and prevents an
  // endless loop.
  if (takenMonths && !freeMonth) setFreeMonth(firstFreeMonth(takenMonths));
  const cycleMonth = month ?? freeMonth ?? firstFreeMonth([]);
  const [choice, setChoice] = useState<Choice>({ departments: [], employees: [] });
  // Only the user's own input counts as unsaved; the proposed month isn't part of it.
  const { changed } = useChanges({ month, choice });
  const scope = { cycleMonth, departmentIds: idsOf(choice.departments), archiveIds: idsOf(choice.employees) };
  const { count, missing, previewing, setMissing } = useCyclePreview(scope);
  const create = useSave(
    performanceCycles,
    (sent: HrPerformanceCycleScope, call) => enterpriseApi.createHrPerformanceCycle(sent, call.requestKey),
    { success: '考核周期创建成功', failure: '考核周期创建失败' },
  );
  // Checked against the current list, so a month that a colleague fills while the dialog is open
  // locks the button, though the proposal stays.
  const taken = !!takenMonths?.includes(cycleMonth);

  async function submit() {
    // An empty scope doesn't lock the button; the click explains what is lacking instead.
    if (isEmptyScope(scope)) return toast.error(withDepartments ? '请至少选择一个部门或员工' : '请至少选择一名员工');
    const outcome = await create.run(scope);
    if (outcome.ok) return onClose();
    const { cause } = outcome;
    // The server can find missing supervisors that the preview didn't show. Its list takes the
    // preview's place and keeps the button locked until a later preview comes back without any.
    if (cause instanceof ApiError && cause.code === 'PERFORMANCE_SUPERVISOR_MISSING')
      setMissing(Array.isArray(cause.details) ? cause.details : []);
  }

  return (
    <OverlayFrame
      title="添加考核周期"
      subtitle={withDepartments ? '选择月份以及本周期参与的部门和员工' : '选择月份以及本周期参与的员工'}
      icon={<PerformanceIcon />}
      closeLabel="关闭添加考核周期弹框"
      busy={create.busy}
      unsaved={changed}
      onClose={onClose}
      footer={
        <DialogButtons busy={create.busy} disabled={previewing || taken || missing.length > 0} onConfirm={submit}>
          {create.busy ? <Spinner placement="inline" aria-label="正在创建" /> : '创建周期'}
        </DialogButtons>
      }
    >
      <Box inert={create.busy} sx={{ display: 'grid', gap: 2 }}>
        <NoticeAlert severity="info">
          {withDepartments && '部门与单独选择的员工会按并集合并并自动去重；'}所有参与员工必须已配置直属上级。
        </NoticeAlert>
        <BeijingDateTimePicker
          mode="month"
          label="考核月份"
          required
          fullWidth
          value={cycleMonth}
          onChange={setMonth}
          error={taken}
          helperText={taken ? '该月份已有考核周期，不允许重复创建' : '一个团队每月只能创建一个考核周期'}
        />
        <ParticipantChoice value={choice} onChange={setChoice} />
        <PersonnelPanel compact tone="soft" role="status">
          <Typography variant="caption" color="textSecondary">
            并集去重预览
          </Typography>
          <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, fontWeight: 600 }}>
            预计参与 {count ?? '—'} 人{previewing && <Spinner placement="inline" aria-label="正在预览" />}
          </Box>
        </PersonnelPanel>
        {missing.length > 0 && (
          <NoticeAlert severity="warning" colorMode="semantic">
            未配置有效直属上级：{missing.map(person => person.realName).join('、')}。请先完善员工档案后再创建。
          </NoticeAlert>
        )}
      </Box>
    </OverlayFrame>
  );
}

/**
 * Names are kept beside the ids because the chips show them; only the ids go to the server.
 */
interface Choice {
  departments: Pick<HrDepartment, 'id' | 'name'>[];
  employees: EmployeePickerItem[];
}
const idsOf = (records: { id: string }[]) => records.map(({ id }) => id);

/**
 * Holds nothing but which picker is open. The choice itself belongs to the dialog, which needs it
 * for the preview and for creating the cycle.
 */
function ParticipantChoice({ value, onChange }: { value: Choice; onChange(choice: Choice): void }) {
  const { departments, employees } = value;
  // One state for both pickers, so they can't be open together.
  const [picking, pick] = useState<keyof Choice>();
  const close = () => pick(undefined);
  // Replaces one of the two lists, keeps the other and closes the picker. Removing a chip comes
  // through here too.
  const set = (change: Partial<Choice>) => {
    onChange({ ...value, ...change });
    close();
  };
  return (
    <>
      <Box sx={{ display: 'grid', gridAutoFlow: { sm: 'column' }, gridAutoColumns: '1fr', gap: 1.5 }}>
        {isHrFeatureEnabled('department') && (
          <Button variant="outlined" onClick={() => pick('departments')}>
            选择部门（{departments.length}）
          </Button>
        )}
        <Button variant="outlined" onClick={() => pick('employees')}>
          选择人员（{employees.length}）
        </Button>
      </Box>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, color: 'text.secondary' }}>
        {departments.map(one => (
          <Chip
            key={one.id}
            label={`部门 · ${one.name}`}
            onDelete={() => set({ departments: departments.filter(other => other !== one) })}
          />
        ))}
        <PickedChips
          picked={employees.map(({ id, realName }) => ({ id, name: `人员 · ${realName}` }))}
          onRemove={id => set({ employees: employees.filter(one => one.id !== id) })}
        />
        {departments.length + employees.length === 0 && '尚未选择考核范围'}
      </Box>
      <DepartmentPickerDialog
        open={picking === 'departments'}
        title="选择参与考核的部门"
        multiple
        idList={idsOf(departments)}
        onClose={close}
        onConfirm={(_, chosen) => set({ departments: chosen })}
      />
      <EmployeePickerDialog
        open={picking === 'employees'}
        title="选择参与考核的员工"
        multiple
        idList={idsOf(employees)}
        allowedEmploymentStatuses={['active', 'intern']}
        onClose={close}
        onConfirm={(_, chosen) => set({ employees: chosen })}
      />
    </>
  );
}
