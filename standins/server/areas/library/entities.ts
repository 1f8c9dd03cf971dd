/*
 * Lists, creates and updates a team's knowledge entities, kept in the knowledge-entities records.
 * Reading goes through people.caller and writing through people.manager, and the team each returns
 * selects the records.
 */
import { type KnowledgeEntity, knowledgeTable } from '../../../../common/api/library';
import { company } from '../../company';
import type { ServerKit } from '../../kit';
import { matches } from '../../paging';
import { teamRecords } from '../../teamRecords';
import { requiredName } from './shelves';

/** Serves knowledge entities, the subjects that items describe. A product is one entity type. */
export function serveEntities(kit: ServerKit) {
  const people = company(kit);
  const entities = teamRecords<KnowledgeEntity>(kit, 'knowledge-entities', '知识对象');

  kit.serve(knowledgeTable, {
    listKnowledgeEntities(call) {
      // Each filter other than the keyword is compared strictly with the entity field of the same
      // name. With no such filters, every entity passes this part.
      const { keyword, ...asked } = call.filters;
      const fits = (entity: KnowledgeEntity) =>
        Object.entries(asked).every(([field, value]) => entity[field as keyof KnowledgeEntity] === value);
      return { entities: entities.all(people.caller(call).team).filter(entity => fits(entity) && matches(keyword, entity.name)) };
    },
    // The name follows the spread, so the value returned by requiredName replaces the one in the
    // body.
    createKnowledgeEntity: call => ({
      entity: entities.add(people.manager(call).team, { ...call.body, name: requiredName(call.body.name, '名称') }),
    }),
    updateKnowledgeEntity: call => ({ entity: entities.change(people.manager(call).team, call.params.id, call.body ?? {}) }),
    listProducts: call => ({ products: entities.all(people.caller(call).team).filter(entity => entity.entityType === 'product') }),
  });
}
