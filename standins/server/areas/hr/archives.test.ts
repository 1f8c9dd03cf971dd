/*
 * Drives the employee-archive endpoints through signed-in API clients and checks what they return
 * or refuse. Each test opens its own server, so it may delete or replace seeded data freely, but
 * inside a test the calls build on each other and their order matters. The ids, names and totals
 * expected here come from the seeded team. Some tests also look at the pickers, because a save has
 * to reach the employee row as well as the archive.
 */
import { expect, test } from 'vitest';
import { cloneArchivePayload, type HrEmployeeArchivePayload } from '../../../../common/api/hr';
import { openServer } from '../../../../tests/support/server';
import { makeDocx, storeFile } from '../../storage';
import { daysFromToday } from './seedDays';

/**
 * Compares only the `answer` of the thrown error, and in it only the status and the fields given
 * in `more`.
 */
const refusal = (status: number, more: object = {}) => expect.objectContaining({ answer: expect.objectContaining({ status, ...more }) });
const newcomer = (employment: HrEmployeeArchivePayload['employment'] = {}) =>
  cloneArchivePayload({ base: { realName: '江晚吟' }, employment: { employeeNo: 'QL0100', hireDate: '2024-11-30', ...employment } });

test('every archive that is saved unchanged stays as it is, also in the pickers', async () => {
  const server = await openServer();
  const api = server.signedIn('林晓').enterprise;
  // The copy is needed because a save writes into the same row objects with `Object.assign`;
  // without it the list would be compared with itself.
  const employees = structuredClone(server.people.employees);
  for (const { id } of employees) {
    const { archive } = await api.getHrEmployeeArchive(id);
    // The equality includes `version`, a hash of the whole archive, so even a default filled in
    // while saving would show up here.
    expect(await api.updateHrEmployeeArchive(id, archive)).toEqual({ archive });
  }
  expect(server.people.employees).toEqual(employees);
});

test('the menus decide who gets which data', async () => {
  const server = await openServer();
  const owner = server.signedIn('林晓').enterprise;
  const clerk = server.signedIn('袁梦').enterprise;
  const { archive } = await owner.getHrEmployeeArchive('employee-2');
  const { draft } = await owner.createHrEmployeeArchiveDraft({ payload: archive, currentStep: 2, archiveId: archive.id });
  // A function, since the requests start as soon as they are called: the same set has to be sent
  // once before and once after the clerk gets a menu.
  const stored = () => [
    clerk.listHrEmployeeArchives(),
    clerk.getHrEmployeeArchive(archive.id),
    clerk.updateHrEmployeeArchive(archive.id, archive),
    clerk.deleteHrEmployeeArchive(archive.id),
    clerk.getHrEmployeeArchiveDraft(draft.id),
    clerk.submitHrEmployeeArchiveDraft(draft.id, { ...archive, version: 1 }),
    clerk.createHrEmployeeArchiveDraft({ payload: archive, currentStep: 2, archiveId: archive.id }),
    clerk.listHrEmployeeLifecycleTasks(),
    clerk.listHrApplicationMembers(),
  ];
  const allRefused = (calls: Promise<unknown>[]) => Promise.all(calls.map(call => expect(call).rejects.toEqual(refusal(403))));
  await allRefused([...stored(), clerk.listHrEmployeeArchiveDrafts(), clerk.createHrEmployeeArchive(newcomer())]);

  await owner.saveHrApplicationMember({ userId: 'user-28', displayName: '', menuKeys: ['archive-entry'] });
  await allRefused(stored());
  // The owner's draft exists by now, but it was made from an archive. The list leaves it out for
  // this clerk instead of refusing the call.
  expect(await clerk.listHrEmployeeArchiveDrafts()).toEqual({ drafts: [] });
  await expect(clerk.createHrEmployeeArchive(newcomer())).resolves.toMatchObject({ archive: { base: { realName: '江晚吟' } } });
});

test('a draft made from an archive updates that archive, and only in its latest version', async () => {
  const api = (await openServer()).signedIn('林晓').enterprise;
  const { archive } = await api.getHrEmployeeArchive('employee-5');
  const payload = { ...archive, employment: { ...archive.employment, positionName: '首席研发' } };
  const { draft } = await api.createHrEmployeeArchiveDraft({ payload: archive, currentStep: 2, archiveId: archive.id });
  await api.updateHrEmployeeArchiveDraft(draft.id, { payload, currentStep: 3, version: 1 });
  await expect(api.submitHrEmployeeArchiveDraft(draft.id, { ...payload, version: 1 })).rejects.toEqual(refusal(409));
  await api.submitHrEmployeeArchiveDraft(draft.id, { ...payload, version: 2 });
  // The total stays at 35 because the draft's `archiveId` makes the submission replace that
  // archive instead of adding one, and the draft is gone once it is submitted.
  expect((await api.getHrEmployeeArchiveOverview()).overview).toEqual({ total: 35, employed: 33, drafts: 0 });
  expect((await api.resolveEmployeePickerItems([archive.id])).items).toMatchObject([{ positionName: '首席研发' }]);
});

test('a leader is replaced only after a confirmation, and an employee number is given once', async () => {
  const api = (await openServer()).signedIn('林晓').enterprise;
  const payload = newcomer({ managedDepartmentIds: ['dept-4'] });
  const conflicts = [{ departmentName: '采购部', currentLeaderName: '陆建明' }];
  await expect(api.createHrEmployeeArchive(payload)).rejects.toEqual(refusal(409, { code: 'HR_DEPARTMENT_LEADER_CONFLICT', conflicts }));
  // The refused attempt must have stored nothing, or QL0100 would already be taken here. The
  // confirmed one takes dept-4 away from employee-8, whose list becomes empty.
  await api.createHrEmployeeArchive(payload, { departmentLeaderReplacementConfirmed: true });
  expect((await api.getHrEmployeeArchive('employee-8')).archive.employment.managedDepartmentIds).toEqual([]);
  await expect(api.createHrEmployeeArchive(newcomer())).rejects.toEqual(refusal(409, { code: 'HR_EMPLOYEE_NO_TAKEN' }));
});

test('a deleted category or department is removed from the archives, and a deleted archive from the pickers', async () => {
  const api = (await openServer()).signedIn('林晓').enterprise;
  // The filter looks at every step of a department path, so people in departments below dept-3
  // count too.
  expect((await api.listHrEmployeeArchives({ departmentId: 'dept-3' })).total).toBe(8);
  await api.deleteHrEmployeeTag('tag-management');
  await api.deleteDepartment('dept-4');
  const { archive } = await api.getHrEmployeeArchive('employee-8');
  // The archive itself was not saved again: categories and departments are looked up at each
  // reading, and those that no longer exist drop out. With no path left, `departmentId` falls back
  // to an empty string.
  expect(archive).toMatchObject({ tags: [], tagIds: [], employment: { departmentPaths: [], departmentId: '', managedDepartmentIds: [] } });
  await api.deleteHrEmployeeArchive(archive.id);
  expect((await api.resolveEmployeePickerItems([archive.id])).items).toEqual([]);
});

test('the end of a probation is a to-do until it is confirmed, moved or ignored', async () => {
  const api = (await openServer()).signedIn('林晓').enterprise;
  const tasks = async () => (await api.listHrEmployeeLifecycleTasks({ keyword: '江晚吟' })).items;
  const states = async () => (await tasks()).map(task => `${task.targetDate} ${task.taskStatus}`);
  // Three months after 2024-11-30 would be 30 February, so the probation ends on the last day of
  // that month, 2025-02-28.
  const { id } = (await api.createHrEmployeeArchive(newcomer({ probationMonths: '3' }))).archive;
  expect(await states()).toEqual(['2025-02-28 pending']);
  // Moving the end five days ahead invalidates the old task, and the new date is not listed as a
  // task yet.
  await api.updateHrEmployeeArchive(id, newcomer({ probationEndDate: daysFromToday(5) }));
  expect(await states()).toEqual(['2025-02-28 invalidated']);
  await api.updateHrEmployeeArchive(id, newcomer({ probationEndDate: '2025-03-31' }));
  await api.ignoreHrEmployeeLifecycleTask((await tasks())[0].id);
  expect(await states()).toEqual(['2025-03-31 ignored', '2025-02-28 invalidated']);
  await api.updateHrEmployeeArchive(id, newcomer({ probationEndDate: '2025-04-30' }));
  // Reads the list while 2025-04-30 is still unconfirmed; the next update keeps that date and adds
  // the confirmation, which turns the task into a completed one.
  await tasks();
  await api.updateHrEmployeeArchive(id, newcomer({ probationEndDate: '2025-04-30', regularizationDate: '2025-05-01' }));
  expect((await states())[0]).toBe('2025-04-30 completed');
});

test('documents are read from their text; one without usable content fails alone', async () => {
  const server = await openServer();
  const api = server.signedIn('林晓').enterprise;
  const file = (fileName: string, content: Buffer) => ({ fileName, fileUrl: storeFile(server.kit, fileName, content).url });
  // Months without a day become the first of the month, the spaces in the phone number disappear,
  // and a job that lasts until now gets no end date.
  const resume = ['江晚吟', '电话：139 1234 5678', '2014.09 - 2018.06 浙江大学 茶学 本科', '2018年7月至今 杭州云栖茶业有限公司 评茶师'];
  const files = [file('简历.docx', makeDocx(resume)), file('损坏.docx', Buffer.from('x'))];
  expect((await api.parseHrEmployeeArchiveResumes({ files })).result.results).toEqual([
    {
      status: 'success',
      result: {
        base: { realName: '江晚吟', mobile: '13912345678' },
        employment: {},
        educations: [
          { schoolName: '浙江大学', majorName: '茶学', educationLevel: '本科', enrollmentDate: '2014-09-01', graduationDate: '2018-06-01' },
        ],
        workExperiences: [{ companyName: '杭州云栖茶业有限公司', positionName: '评茶师', startDate: '2018-07-01' }],
      },
    },
    { status: 'failed', errorMessage: '未能识别出有效信息' },
  ]);
});
