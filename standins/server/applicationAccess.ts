/*
 * Decides which menus of an application a caller may open, and lets managers and certain members
 * change that for others. Everything rests on accessOf, which turns a caller into a list of menus.
 * A change first settles who may grant at all, then whether this grant is within their reach, and
 * only then touches the team's member records.
 */
import type { ApplicationAccess, ApplicationMember } from '../../common/api/contract';
import { type Caller, company } from './company';
import { staffSeeds } from './companySeed';
import { type Call, Refusal, type ServerKit } from './kit';
import { teamRecords } from './teamRecords';

interface AccessOptions {
  openUntilFirstMember?: boolean;
  /** The menus that people of the seeded company start with, by their name. */
  seededGrants?: Record<string, readonly string[]>;
  /** Members with one of these menus may grant others the menus that they have themselves. */
  grantingMenus?: readonly string[];
}

/**
 * Access to one application of a team: managers get every menu, others the menus granted to them. With `openUntilFirstMember`, everybody
 * gets every menu until a member is listed.
 */
export function applicationAccess(
  kit: ServerKit,
  name: string,
  title: string,
  menuKeys: readonly string[],
  { openUntilFirstMember = false, seededGrants = {}, grantingMenus = [] }: AccessOptions = {},
) {
  const people = company(kit);
  // Seeds only the staff named in seededGrants, each with their own copy of the menu list.
  const members = teamRecords<ApplicationMember>(kit, `${name}-members`, '使用成员', {
    seed: () =>
      staffSeeds
        .filter(person => person.name in seededGrants)
        .map(({ name, number }) => ({
          id: `grant-${number}`,
          userId: `user-${number}`,
          displayName: name,
          menuKeys: [...seededGrants[name]],
        })),
  });

  function accessOf({ team, user, isManager }: Caller): ApplicationAccess {
    if (isManager) return { allowed: true, manageable: true, menuKeys: [...menuKeys] };
    // Listing the first member ends the open phase: from then on, everybody else except managers
    // needs a grant of their own.
    if (openUntilFirstMember && members.all(team).length === 0) return { allowed: true, manageable: false, menuKeys: [...menuKeys] };
    // A user without a record counts like one with an empty list: no access.
    const granted = members.all(team).find(member => member.userId === user.id)?.menuKeys ?? [];
    return { allowed: granted.length > 0, manageable: false, menuKeys: granted };
  }

  // Lets through a caller who holds one of the granting menus; otherwise people.manager decides.
  // With no granting menus configured, that is the case for every caller.
  function granter(call: Pick<Call, 'token'>): Caller {
    const caller = people.caller(call);
    return accessOf(caller).menuKeys.some(key => grantingMenus.includes(key)) ? caller : people.manager(call);
  }

  // Looks only at menus that are new to the user. A granter with menus a and b may save a and c
  // for someone who already has c, since only a is added.
  function requireGrantable(caller: Caller, userId: string, added: readonly string[]): void {
    if (caller.isManager) return;
    if (userId === caller.user.id) throw new Refusal(403, '不能修改自己的权限，请联系团队管理员', 'FORBIDDEN');
    const own = accessOf(caller).menuKeys;
    if (added.some(key => !own.includes(key))) throw new Refusal(403, '只能授予自己拥有的菜单权限', 'FORBIDDEN');
  }

  return {
    access: (call: Pick<Call, 'token'>) => accessOf(people.caller(call)),

    /** Returns the caller, provided that they have access to one of the menus. */
    enter(call: Pick<Call, 'token'>, ...menus: string[]): Caller {
      const caller = people.caller(call);
      const { allowed, menuKeys: open } = accessOf(caller);
      if (!allowed || (menus.length > 0 && !menus.some(menu => open.includes(menu))))
        throw new Refusal(403, `暂未开通${title}的这项权限，请联系团队管理员`, 'FORBIDDEN');
      return caller;
    },

    list: (call: Pick<Call, 'token'>) => members.all(granter(call).team),

    save(call: Pick<Call, 'token'> & { body: Omit<ApplicationMember, 'id'> }): ApplicationMember {
      const caller = granter(call);
      const { team } = caller;
      const { userId, displayName = '', menuKeys: wanted = [] } = call.body ?? {};
      // The team is compared too, so a user of another team is refused like an unknown one.
      const member = people.members.find(entry => entry.enterpriseId === team.id && entry.userId === userId);
      if (!member) throw new Refusal(400, '请选择本团队的成员', 'MEMBER_NOT_FOUND');
      // Keys that the application doesn't know are dropped without an error.
      const fields = { userId, displayName: displayName || member.displayName, menuKeys: wanted.filter(key => menuKeys.includes(key)) };
      const known = members.all(team).find(entry => entry.userId === userId);
      // For a user without a record, all the requested menus count as added.
      const added = fields.menuKeys.filter(key => !known?.menuKeys.includes(key));
      requireGrantable(caller, userId, added);
      // Changing the known record keeps a user from getting a second one, of which accessOf would
      // read only the first.
      return known ? members.change(team, known.id, fields) : members.add(team, fields);
    },

    remove(call: Pick<Call, 'token' | 'params'>): object {
      const caller = granter(call);
      // Nothing is granted here, so the empty list leaves just the rule against changing one's own
      // access.
      requireGrantable(caller, members.find(caller.team, call.params.id).userId, []);
      members.remove(caller.team, call.params.id);
      return {};
    },
  };
}
