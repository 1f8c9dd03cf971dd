/*
 * Serves the archive and draft endpoints on top of the shared archive store. Each handler first
 * asks for the caller's right, which also yields the team, and then reads or changes that team's
 * records. A draft becomes an archive only by being submitted, which goes through the same `save`
 * as a direct entry and so meets the same checks. Changes made from outdated data are refused by
 * version: a counter for drafts, a hash of the content for archives.
 */
import { createHash } from 'node:crypto';
import {
  cloneArchivePayload,
  employeeArchivesTable,
  type HrDraftFields,
  type HrEmployeeArchive,
  type HrEmployeeArchiveDraft,
  type HrEmployeeArchiveSummary,
} from '../../../../common/api/hr';
import type { Caller } from '../../company';
import { type Area, type Call, Refusal } from '../../kit';
import { matches, pageOf } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { hrAccess } from './access';
import { employeeArchives } from './archiveStore';

/** Employee archives and their drafts. A member who may only enter archives cannot read or change the stored ones. */
export const hrArchives: Area = kit => {
  const access = hrAccess(kit);
  const archives = employeeArchives(kit);
  const drafts = teamRecords<HrEmployeeArchiveDraft>(kit, 'hr-archive-drafts', '档案草稿', { versioned: true });
  // Stored archives need the 'records' menu; for entering new ones 'archive-entry' is enough as
  // well.
  const reader = (call: Pick<Call, 'token'>) => access.enter(call, 'records');
  const writer = (call: Pick<Call, 'token'>) => access.enter(call, 'records', 'archive-entry');

  /** A draft that was made from an archive holds that archive's data, and needs the same right. */
  function openDraft(call: Pick<Call, 'token' | 'params'>) {
    const caller = writer(call);
    const draft = drafts.find(caller.team, call.params.id);
    if (draft.archiveId) reader(call);
    return { caller, team: caller.team, draft };
  }

  kit.serve(employeeArchivesTable, {
    listHrEmployeeArchives(call) {
      const { keyword, employmentStatus, departmentId } = call.filters;
      const found = archives
        .all(reader(call).team)
        .filter(({ base, employment }) => matches(keyword, base.realName, employment.aliasName, employment.employeeNo))
        .filter(({ employment }) => !employmentStatus || employment.employmentStatus === employmentStatus)
        .filter(({ employment }) => !departmentId || employment.departmentPaths?.flat().some(step => step.id === departmentId));
      // Paging comes after the filters, so `total` counts all matches and not just the rows of
      // this page.
      const { items, total } = pageOf(found, call);
      return { items: items.map(toSummary), total };
    },
    getHrEmployeeArchiveOverview(call) {
      const { team } = reader(call);
      const all = archives.all(team);
      const employed = all.filter(archive => archive.employment.employmentStatus !== 'resigned').length;
      return { overview: { total: all.length, employed, drafts: drafts.all(team).length } };
    },
    getHrEmployeeArchive: call => ({ archive: withVersion(archives.find(reader(call).team, call.params.id)) }),
    createHrEmployeeArchive(call) {
      const { team } = writer(call);
      return { archive: archives.find(team, archives.save(team, call.body ?? {})) };
    },
    updateHrEmployeeArchive(call) {
      const { team } = reader(call);
      const { version, ...payload } = call.body ?? {};
      // A request without a version skips this check and overwrites what is stored. The hash
      // covers the archive as it is presented, so a renamed category or clock-in rule also makes
      // an older version outdated.
      if (version && version !== withVersion(archives.find(team, call.params.id)).version)
        throw new Refusal(409, '员工档案已被其他人修改，请刷新后重试', 'VERSION_CONFLICT');
      return { archive: withVersion(archives.find(team, archives.save(team, payload, call.params.id))) };
    },
    deleteHrEmployeeArchive(call) {
      const { team } = reader(call);
      archives.remove(team, call.params.id);
      // `filter` makes a new array, so removing drafts does not disturb the loop. A draft left
      // behind would point to an archive that `save` can no longer find.
      for (const draft of drafts.all(team).filter(entry => entry.archiveId === call.params.id)) drafts.remove(team, draft.id);
      return {};
    },

    listHrEmployeeArchiveDrafts(call) {
      const all = drafts.all(writer(call).team);
      return { drafts: access.opens(call, 'records') ? all : all.filter(draft => !draft.archiveId) };
    },
    getHrEmployeeArchiveDraft: call => ({ draft: openDraft(call).draft }),
    createHrEmployeeArchiveDraft(call) {
      const caller = writer(call);
      // The stricter right is asked for only when an archive is named, and `find` refuses one that
      // doesn't exist or was deleted, before the draft is added.
      const archiveId = call.body?.archiveId && archives.find(reader(call).team, call.body.archiveId).id;
      return { draft: drafts.add(caller.team, { ...draftFields(caller, call.body), archiveId, version: 1 }) };
    },
    updateHrEmployeeArchiveDraft(call) {
      const { caller, team, draft } = openDraft(call);
      // `draftFields` does not pass on an `archiveId` from the body, so an update cannot point the
      // draft at another archive.
      return { draft: drafts.change(team, draft.id, { ...draftFields(caller, call.body), version: call.body.version }) };
    },
    submitHrEmployeeArchiveDraft(call) {
      const { team, draft } = openDraft(call);
      if (call.body?.version !== draft.version) throw new Refusal(409, '档案草稿已被其他人修改，请刷新后重试', 'VERSION_CONFLICT');
      // Saves the submitted body, not the payload kept in the draft. Without an `archiveId` this
      // creates an archive. The draft is removed only afterwards, so it survives a refusal such as
      // a number already in use.
      const id = archives.save(team, call.body, draft.archiveId);
      drafts.remove(team, draft.id);
      return { archive: archives.find(team, id) };
    },
    deleteHrEmployeeArchiveDraft(call) {
      const { team, draft } = openDraft(call);
      drafts.remove(team, draft.id);
      return {};
    },
  });
};

/** The fields' order is no difference. */
const inOrder = (_name: string, value: unknown) =>
  value && typeof value === 'object' && !Array.isArray(value) ? Object.fromEntries(Object.entries(value).sort()) : value;
/**
 * Sorting the keys at every level gives {a: 1, b: 2} and {b: 2, a: 1} the same hash, while the
 * order within lists still counts. The archive passed in must not carry a version yet, or that
 * would be hashed too.
 */
const withVersion = (archive: HrEmployeeArchive): HrEmployeeArchive => ({
  ...archive,
  version: createHash('sha1').update(JSON.stringify(archive, inOrder)).digest('hex'),
});

/**
 * Refuses a body without a payload before anything is stored. Name, picture and number may still
 * be blank in a draft, so their snapshots fall back to empty strings.
 */
function draftFields({ user }: Caller, body: HrDraftFields | undefined) {
  if (!body?.payload) throw new Refusal(400, '缺少草稿内容', 'FIELD_REQUIRED');
  const formPayload = cloneArchivePayload(body.payload);
  return {
    formPayload,
    archivePayload: body.archivePayload && cloneArchivePayload(body.archivePayload),
    currentStep: body.currentStep,
    realNameSnapshot: formPayload.base.realName?.trim() ?? '',
    avatarUrlSnapshot: formPayload.base.avatarUrl ?? '',
    employeeNoSnapshot: formPayload.employment.employeeNo ?? '',
    updatedByUserId: user.id,
    updatedAt: new Date().toISOString(),
  };
}

/**
 * Picks the fields by name, so that salaries, linked accounts and other details stay out of the
 * list.
 */
function toSummary({ id, base, employment, tags }: HrEmployeeArchive): HrEmployeeArchiveSummary {
  const { realName = '', avatarUrl = '', mobile = '' } = base;
  const { aliasName = '', employeeNo = '', departmentPaths = [], departmentName = '', positionName = '', jobLevel = '' } = employment;
  return { id, realName, avatarUrl, mobile, aliasName, employeeNo, departmentPaths, departmentName, positionName, jobLevel, tags };
}
