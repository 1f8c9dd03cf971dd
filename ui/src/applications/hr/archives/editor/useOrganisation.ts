/*
 * Loads the choices and names around an employee's place in the organisation and derives the ids
 * and labels to show. The form's payload decides what is selected; the loaded records only
 * describe it. Changes go back through `dispatch`, both when a supervisor is chosen and when ids
 * of deleted categories are dropped.
 */
import { useEffect, useState } from 'react';
import type { EmployeePickerItem } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import { isHrFeatureEnabled, readAllPages, uniqueIds, useRecord } from '../../../../kit';
import { keepKnownIds } from '../model/archivePayload';
import { accountDepartmentsText, departmentPathsText, departmentText } from '../model/archiveTexts';
import type { ArchiveForm } from './useArchiveForm';

/**
 * The effect below treats an id that isn't in this list as deleted, so all pages are needed, not
 * just the first 200 categories.
 */
const readTags = () => readAllPages(page => enterpriseApi.listHrEmployeeTags({ page, pageSize: 200 }));
const readSupervisor = async (id: string) => (await enterpriseApi.resolveEmployeePickerItems([id])).items;

/** Loads the employee's categories, departments and supervisor, with the labels that the steps show. */
export function useOrganisation({ payload, dispatch }: ArchiveForm) {
  const { employment, tagIds, linkedAccounts } = payload;

  const tags = useRecord('hr-tag-choices', 'all', readTags, { failureText: '加载员工分类失败' });
  // Removes the ids of deleted categories from the form.
  useEffect(() => {
    // Nothing is removed while the categories have no value yet. The length check ends the cycle:
    // a dispatch changes `tagIds`, which runs this effect again.
    const known = tags.value && keepKnownIds(tagIds, tags.value);
    if (known && known.length !== tagIds.length) dispatch({ type: 'tag-ids-replace', tagIds: known });
  }, [tags.value, tagIds, dispatch]);

  const memberDepartments = useRecord('hr-member-departments', isHrFeatureEnabled('department') ? 'all' : undefined, () =>
    enterpriseApi.listDepartments(),
  );

  // `chooseSupervisor` stores an empty string for no supervisor; as undefined it doesn't count as
  // an unavailable one.
  const supervisorId = employment.directSupervisorArchiveId || undefined;
  const [picked, setPicked] = useState<EmployeePickerItem>();
  const resolved = useRecord('hr-supervisor', supervisorId, readSupervisor);
  // The picked item fills in while the lookup has no result, but only as long as its id is still
  // the one in the form.
  const supervisor = resolved.value?.[0] ?? (picked?.id === supervisorId ? picked : undefined);

  const paths = employment.departmentPaths ?? [];
  const managedIds = uniqueIds(employment.managedDepartmentIds ?? []);
  // The last entry of a path is the department that the path leads to, so only that id is
  // compared. If this yields no label, the count is shown instead: two managed ids give "已选择 2
  // 个部门".
  const managedPaths = paths.filter(path => managedIds.includes(path.at(-1)?.id ?? ''));
  return {
    tags,
    departmentIds: uniqueIds(paths.length > 0 ? paths.map(path => path.at(-1)?.id) : [employment.departmentId]),
    departmentLabel: departmentText(employment),
    managedIds,
    managedLabel: departmentPathsText(managedPaths) || (managedIds.length > 0 ? `已选择 ${managedIds.length} 个部门` : ''),
    accountDepartments: accountDepartmentsText(linkedAccounts, memberDepartments.value?.departments ?? []),
    supervisorId,
    supervisor,
    resolvingSupervisor: resolved.loading,
    supervisorUnavailable: !!supervisorId && !supervisor && !resolved.loading,
    chooseSupervisor(item?: EmployeePickerItem) {
      setPicked(item);
      dispatch({ type: 'field', group: 'employment', key: 'directSupervisorArchiveId', value: item?.id ?? '' });
    },
  };
}

export type Organisation = ReturnType<typeof useOrganisation>;
