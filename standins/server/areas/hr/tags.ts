/*
 * Serves a team's employee categories: list, create, change and delete. `readFields` turns a
 * request body into checked fields for the store, and `withCounts` adds how many employees carry
 * each category. That number is worked out from the archives for each response and is not among
 * the stored fields.
 */
import { employeeArchivesTable, type HrEmployeeTagFields } from '../../../../common/api/hr';
import type { Team } from '../../company';
import { type Area, Refusal } from '../../kit';
import { matches, pageOf } from '../../paging';
import { hrAccess } from './access';
import { employeeArchives, type StoredTag } from './archiveStore';

/** Employee categories. Archives name only those that still exist, so a deleted one is gone from all of them. */
export const hrTags: Area = kit => {
  const access = hrAccess(kit);
  const archives = employeeArchives(kit);
  const { tags } = archives;

  function withCounts(team: Team, rows: StoredTag[]) {
    // Archives with the tags [a, b] and [a] give [a, b, a], so a counts 2 and b counts 1.
    const used = archives.all(team).flatMap(archive => archive.tagIds);
    return rows.map(tag => ({ ...tag, employeeCount: used.filter(id => id === tag.id).length }));
  }

  function readFields(team: Team, body: HrEmployeeTagFields | undefined, id?: string): Omit<StoredTag, 'id'> {
    const name = body?.name?.trim();
    const description = body?.description ?? '';
    if (!name) throw new Refusal(400, '请输入分类名称', 'FIELD_REQUIRED');
    if (name.length > 64 || description.length > 255) throw new Refusal(400, '分类名称或备注过长', 'FIELD_TOO_LONG');
    // An update passes its own id, so a category may keep its name. On create `id` is undefined
    // and each category of that name is a conflict.
    if (tags.all(team).some(tag => tag.name === name && tag.id !== id)) throw new Refusal(409, '已存在同名分类', 'NAME_TAKEN');
    // A sort order that is missing or not a number becomes 0.
    return { name, description, sortOrder: Number(body?.sortOrder) || 0, updatedAt: new Date().toISOString() };
  }

  kit.serve(employeeArchivesTable, {
    listHrEmployeeTags(call) {
      // Listing names a second menu, `archive-entry`, which the handlers that change categories do
      // not.
      const { team } = access.enter(call, 'records', 'archive-entry');
      const found = tags.all(team).filter(tag => matches(call.filters.keyword, tag.name, tag.description));
      // Sorting has to come before paging, or the order would hold only within a page. `found` is
      // a new array from `filter`, so sorting it in place leaves the stored order alone.
      const { items, total } = pageOf(
        found.sort((a, b) => a.sortOrder - b.sortOrder),
        call,
      );
      return { items: withCounts(team, items), total };
    },
    createHrEmployeeTag(call) {
      const { team } = access.enter(call, 'records');
      // No archive can name a category that has just been made, so its count is 0 without looking.
      return { tag: { ...tags.add(team, readFields(team, call.body)), employeeCount: 0 } };
    },
    updateHrEmployeeTag(call) {
      const { team } = access.enter(call, 'records');
      const [tag] = withCounts(team, [tags.change(team, call.params.id, readFields(team, call.body, call.params.id))]);
      return { tag };
    },
    deleteHrEmployeeTag(call) {
      tags.remove(access.enter(call, 'records').team, call.params.id);
      return {};
    },
  });
};
