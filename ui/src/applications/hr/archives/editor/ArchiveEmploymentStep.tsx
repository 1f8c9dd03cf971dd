/*
 * Renders the employment step of the archive editor: position, supervisor, employee categories,
 * resignation, salary, linked accounts and contracts. The step keeps no archive data itself;
 * values come from the form's payload and from the organisation object, which supplies resolved
 * labels and selections. Edits go back as dispatched form actions, except the supervisor, which is
 * passed to the organisation object. Feature switches, the management right and the employment
 * status decide which fields appear or can be edited.
 */
import { useState } from 'react';
import type { HrDepartmentPath } from '../../../../../../common/api/hr';
import {
  ChevronRightIcon,
  DepartmentTreeSelect,
  EmployeePickerDialog,
  isHrFeatureEnabled,
  PickerTextField,
  TextField,
} from '../../../../kit';
import { HR_ARCHIVE_EMPLOYMENT_FIELDS, HR_ARCHIVE_RESIGNATION_FIELDS, HR_ARCHIVE_SALARY_FIELDS } from '../model/archiveFields';
import { supervisorLabel } from '../model/archiveTexts';
import { ArchiveListEditor } from './ArchiveListEditor';
import { EmployeeCategorySelect } from './EmployeeCategorySelect';
import { ArchiveFieldGrid, ArchiveFormSection, ArchiveGroupFields } from './formPieces';
import { LinkedAccountEditor } from './LinkedAccountEditor';
import type { ArchiveForm } from './useArchiveForm';
import type { Organisation } from './useOrganisation';

interface StepProps {
  form: ArchiveForm;
  organisation: Organisation;
  /**
   * Gates the employee categories and the managed departments; the other fields written out here
   * do not look at it.
   */
  canManage: boolean;
  /** The archive being edited, which cannot be its own supervisor. */
  archiveId?: string;
}

export function ArchiveEmploymentStep(props: StepProps) {
  const { form, organisation, canManage } = props;
  const { tags } = organisation;
  const hasDepartments = isHrFeatureEnabled('department');
  // Opens the section description when departments are in use. With no department label it reads
  // "当前部门：未分配；", and with the feature off it is empty, so the sentence starts with the note on
  // calculated values.
  const place = hasDepartments ? `当前部门：${organisation.departmentLabel || '未分配'}；` : '';
  // Tags count as failed when there is no value and nothing is loading, and the retry then reloads
  // them. The second department field is read-only because it mirrors the linked accounts. The
  // resignation section follows the status in the form, so it appears as soon as that is changed,
  // before saving.
  return (
    <>
      <ArchiveFormSection title="任职信息" description={`${place}年龄、工龄和司龄由系统自动计算`}>
        <ArchiveFieldGrid>
          {hasDepartments && <DepartmentFields {...props} />}
          <SupervisorField {...props} />
          <EmployeeCategorySelect
            tags={tags.value ?? []}
            value={form.payload.tagIds}
            loading={tags.loading}
            loadFailed={!tags.value && !tags.loading}
            disabled={!canManage || form.busy}
            onRetry={tags.reload}
            onChange={tagIds => form.dispatch({ type: 'tag-ids-replace', tagIds })}
          />
          {hasDepartments && (
            <TextField
              label="部门"
              value={organisation.accountDepartments}
              placeholder="关联账号暂无部门"
              helperText="根据关联账号自动获取"
              disabled={form.busy}
              slotProps={{ inputLabel: { shrink: true }, htmlInput: { readOnly: true } }}
            />
          )}
        </ArchiveFieldGrid>
        <ArchiveGroupFields form={form} group="employment" fields={HR_ARCHIVE_EMPLOYMENT_FIELDS} />
      </ArchiveFormSection>
      {form.payload.employment.employmentStatus === 'resigned' && (
        <ArchiveFormSection title="离职信息" description="离职员工需补充离职日期与结薪安排">
          <ArchiveGroupFields form={form} group="employment" fields={HR_ARCHIVE_RESIGNATION_FIELDS} />
        </ArchiveFormSection>
      )}
      <ArchiveFormSection title="基础薪资" description="作为薪酬公式的员工基础值，核算模板会自动带入；每月仍可按实际情况调整">
        <ArchiveGroupFields form={form} group="compensation" fields={HR_ARCHIVE_SALARY_FIELDS} />
      </ArchiveFormSection>
      <LinkedAccountEditor form={form} />
      <ArchiveListEditor form={form} name="contracts" />
    </>
  );
}

/**
 * Offers two department choices: where the employee belongs, and which departments they manage.
 * The second also needs the management right.
 */
function DepartmentFields({ form, organisation, canManage }: StepProps) {
  const set = (key: string, value: unknown) => form.dispatch({ type: 'field', group: 'employment', key, value });
  // Writes three fields that must agree: the full paths, and the id and name of the main
  // department. Updating one alone would leave the payload contradicting itself.
  function setDepartments(paths: HrDepartmentPath[]) {
    // The main department is the last node of the first path. For the paths A / B and A / C it is
    // B, so the order of selection matters. An empty selection gives undefined here and empty
    // strings below.
    const main = paths[0]?.at(-1);
    // Copies just the id and name of each node, so that other properties of the tree's nodes stay
    // out of the payload.
    set(
      'departmentPaths',
      paths.map(path => path.map(({ id, name }) => ({ id, name }))),
    );
    set('departmentId', main?.id ?? '');
    set('departmentName', main?.name ?? '');
  }
  return (
    <>
      <DepartmentTreeSelect
        multiple
        fullWidth
        label="部门"
        placeholder="请选择部门"
        value={organisation.departmentIds}
        valueLabel={organisation.departmentLabel}
        disabled={form.busy}
        onChange={(_ids, _departments, paths) => setDepartments(paths)}
      />
      <DepartmentTreeSelect
        multiple
        fullWidth
        label="负责部门（选填）"
        placeholder="请选择负责部门"
        value={organisation.managedIds}
        valueLabel={organisation.managedLabel}
        disabled={form.busy || !canManage}
        onChange={ids => set('managedDepartmentIds', ids)}
      />
    </>
  );
}

/**
 * Pairs a text field that shows the chosen supervisor with a dialog for picking one. The
 * employee's own archive is excluded, and only active employees and interns are allowed.
 */
function SupervisorField({ form, organisation, archiveId }: StepProps) {
  const { supervisor, supervisorId, supervisorUnavailable } = organisation;
  const [picking, setPicking] = useState(false);
  return (
    <div data-direct-supervisor-select="">
      <PickerTextField
        shrink
        label="直属上级（选填）"
        inputName="直属上级（选填）"
        text={supervisorLabel(supervisor)}
        placeholder={organisation.resolvingSupervisor ? '正在加载直属上级…' : '请选择直属上级'}
        error={supervisorUnavailable}
        helperText={supervisorUnavailable && '直属上级不可用，请重新选择'}
        icon={<ChevronRightIcon fontSize="small" />}
        open={picking}
        disabled={form.busy}
        onOpen={() => setPicking(true)}
      />
      <EmployeePickerDialog
        open={picking}
        title="选择直属上级"
        multiple={false}
        mayBeEmpty
        idList={supervisorId ? [supervisorId] : []}
        excludeEmployeeIds={archiveId ? [archiveId] : []}
        allowedEmploymentStatuses={['active', 'intern']}
        onClose={() => setPicking(false)}
        onConfirm={(_ids, [item]) => {
          // `item` is undefined when the confirmed list is empty, which is how an existing
          // supervisor is removed.
          organisation.chooseSupervisor(item);
          setPicking(false);
        }}
      />
    </div>
  );
}
