/*
 * Serves listing, creating, updating and deleting a team's intellectual property rows. Each
 * handler passes the call through access.enter and reaches the rows through the team it returns.
 * Writes also run the body through check before the row is added or changed.
 */
import { blankProperty, type LegalIntellectualProperty, legalPropertyTypes, legalTable } from '../../../../common/api/legal';
import { Refusal, type ServerKit } from '../../kit';
import { matches, pageOf } from '../../paging';
import { change, fresh, type LegalRecords, need, ofSubject } from './legalRecords';

export function serveProperties(kit: ServerKit, { access, properties, check }: LegalRecords) {
  kit.serve(legalTable, {
    listLegalIntellectualProperties(call) {
      const { team } = access.enter(call, 'intellectual-properties');
      const { archiveSubjectId, type, keyword, status } = call.filters;
      const found = properties
        .all(team)
        .filter(ofSubject(archiveSubjectId))
        .filter(row => (!type || row.propertyType === type) && (!status || row.legalStatus === status))
        .filter(row => matches(keyword, row.name, row.applicationNo, row.registrationNo, row.legalStatus));
      const { items, pagination } = pageOf(found, call);
      return { data: items, pagination };
    },
    listLegalIntellectualPropertyStatuses(call) {
      const { team } = access.enter(call, 'intellectual-properties');
      const rows = properties.all(team).filter(ofSubject(call.filters.archiveSubjectId));
      // Here the type must match exactly, unlike in the list above, where a missing type lets each
      // row through.
      const statuses = rows.filter(row => row.propertyType === call.filters.type).map(row => row.legalStatus);
      // Repeats and empty statuses are dropped and first occurrences keep their order, so 有效, 有效,
      // 审查中 becomes 有效, 审查中.
      return { statuses: [...new Set(statuses)].filter(Boolean) };
    },
    createLegalIntellectualProperty(call) {
      const caller = access.enter(call, 'intellectual-properties');
      const fields = check<LegalIntellectualProperty>(caller, call.body ?? {});
      need(fields.name, '请填写产权名称');
      if (!legalPropertyTypes[fields.propertyType ?? '']) throw new Refusal(400, '请选择产权类型', 'INVALID_TYPE');
      // Later spreads win, so a checked field replaces the default of the same name.
      return { record: properties.add(caller.team, { ...blankProperty, ...fresh, ...fields }) };
    },
    updateLegalIntellectualProperty(call) {
      const caller = access.enter(call, 'intellectual-properties');
      const stored = properties.find(caller.team, call.params.id);
      // The stored row is found first because check also receives it.
      const fields = check(caller, call.body ?? {}, stored);
      // A partial update may leave the name out, but a name that is sent, even an empty one, goes
      // through need.
      if (fields.name !== undefined) need(fields.name, '请填写产权名称');
      return { record: change(properties, caller, stored, fields) };
    },
    deleteLegalIntellectualProperty(call) {
      properties.remove(access.enter(call, 'intellectual-properties').team, call.params.id);
      return {};
    },
  });
}
