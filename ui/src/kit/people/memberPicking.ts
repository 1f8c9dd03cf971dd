/**
 * Works out who belongs to which department and how a choice of ids changes. `createMembership`
 * joins both sources of membership into one set per department, and the functions it returns read
 * those sets for one department or its whole subtree. The toggles leave the given array alone and
 * return a new one.
 */
export interface PickerMember {
  id: string;
  name: string;
  subtitle?: string;
  avatarUrl?: string;
  departmentIds?: string[];
}

export interface PickerDepartment {
  id: string;
  name: string;
  parentId?: string | null;
  memberUserIds?: string[];
  source?: string;
}

/** Department membership, taken from a department's member list or a member's department list. */
export function createMembership(members: PickerMember[], departments: PickerDepartment[]) {
  // A department without a member list still gets an empty set, to which the next loop can add.
  const direct = new Map(departments.map(({ id, memberUserIds }) => [id, new Set(memberUserIds)]));
  for (const member of members) for (const id of member.departmentIds ?? []) direct.get(id)?.add(member.id);
  const children = new Map<string, PickerDepartment[]>();
  for (const department of departments)
    children.set(department.parentId ?? '', [...(children.get(department.parentId ?? '') ?? []), department]);
  const childrenOf = (id = '') => children.get(id) ?? [];

  /** A loop of parents ends the walk. */
  function subtree(id: string, seen = new Set<string>()): Set<string> {
    if (seen.has(id)) return seen;
    seen.add(id);
    for (const child of childrenOf(id)) subtree(child.id, seen);
    return seen;
  }
  const known = new Set(members.map(({ id }) => id));
  // The set counts someone once who is in both a department and its child, and ids without a
  // listed member are dropped.
  const membersOf = (ids: Iterable<string>) => new Set([...ids].flatMap(id => [...(direct.get(id) ?? [])]).filter(id => known.has(id)));
  const below = new Map<string, Set<string>>();
  return {
    childrenOf,
    directMembers: (id: string) => membersOf([id]),
    membersBelow(id: string): Set<string> {
      // The result is kept per department, so later calls return the same set object.
      const members = below.get(id) ?? membersOf(subtree(id));
      below.set(id, members);
      return members;
    },
  };
}

export function toggleChoice(chosen: string[], id: string, multiple: boolean): string[] {
  // In single mode, pressing the chosen entry again keeps it.
  if (!multiple) return [id];
  return chosen.includes(id) ? chosen.filter(other => other !== id) : [...chosen, id];
}

/** Selects all selectable results, or deselects them if all were already selected. */
export function toggleAll(chosen: string[], results: string[]): string[] {
  const before = new Set(chosen);
  const offered = new Set(results);
  // With a and b chosen and b and c offered, the first call gives a, b, c and the next gives only
  // a.
  if (results.every(id => before.has(id))) return chosen.filter(id => !offered.has(id));
  return [...chosen, ...results.filter(id => !before.has(id))];
}
