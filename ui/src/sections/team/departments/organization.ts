// The team's own departments and those of WeCom as one tree, with the people below each node.
import type { Department, TeamMember } from '../../../api';
import type { WecomDepartment, WecomDirectory } from '../../../api/wecom';
import { buildDepartmentTree, type HrDepartmentNode } from '../../../kit';
import { hasResigned } from '../members/memberRules';

export const everyoneKey = '';
export const resignedKey = 'resigned:';

export interface OrganizationNode {
  key: string;
  name: string;
  /** Absent for a department of WeCom, which is read-only here. */
  department?: Department;
  /** Its members and those of everything below it, each once. */
  userIds: ReadonlySet<string>;
  children: OrganizationNode[];
}

export interface Organization {
  members: TeamMember[];
  departments: Department[];
  roots: OrganizationNode[];
  resigned: ReadonlySet<string>;
}

type Unit = { id: string; name: string; parentId?: string | null; memberUserIds: string[]; own?: Department };

const wecomKey = (connectionId: string, departmentId: number) => `wecom:${connectionId}:${departmentId}`;

function wecomUnits({ departments, members }: WecomDirectory): Unit[] {
  const connections = [...new Set(departments.map(({ connectionId }) => connectionId))];
  const inOrder = (a: WecomDepartment, b: WecomDepartment) =>
    connections.indexOf(a.connectionId) - connections.indexOf(b.connectionId) ||
    a.sortOrder - b.sortOrder ||
    a.name.localeCompare(b.name, 'zh-CN');
  return departments.toSorted(inOrder).map(({ connectionId, wecomDepartmentId, parentWecomDepartmentId = 0, name }) => ({
    id: wecomKey(connectionId, wecomDepartmentId),
    parentId: wecomKey(connectionId, parentWecomDepartmentId),
    name,
    memberUserIds: members
      .filter(member => member.connectionId === connectionId && member.systemUserId && member.departmentIds.includes(wecomDepartmentId))
      .map(member => member.systemUserId),
  }));
}

function toNode({ department: unit, children: below }: HrDepartmentNode<Unit>): OrganizationNode {
  const children = below.map(toNode);
  const userIds = new Set([...unit.memberUserIds, ...children.flatMap(child => [...child.userIds])]);
  return { key: unit.id, name: unit.name, department: unit.own, userIds, children };
}

export function buildOrganization(
  members: TeamMember[],
  departments: Department[],
  wecom: WecomDirectory = { departments: [], members: [] },
): Organization {
  const trees = [buildDepartmentTree<Unit>(departments.map(own => ({ ...own, own }))), buildDepartmentTree(wecomUnits(wecom))];
  const resigned = members.filter(member => member.status === 'disabled' && hasResigned(member));
  return { members, departments, roots: trees.flat().map(toNode), resigned: new Set(resigned.map(({ userId }) => userId)) };
}

const withDescendants = (nodes: OrganizationNode[]): OrganizationNode[] => nodes.flatMap(node => [node, ...withDescendants(node.children)]);
const findNode = ({ roots }: Organization, key: string) => withDescendants(roots).find(node => node.key === key);

/** The users under a node of the tree. Undefined means no filter: the key is `everyoneKey` or names no node. */
export function usersOf(organization: Organization, key: string): ReadonlySet<string> | undefined {
  return key === resignedKey ? organization.resigned : findNode(organization, key)?.userIds;
}

/** The departments that can be its parent: all except its own subtree. */
export function possibleParents(organization: Organization, departmentId?: string): Department[] {
  const node = departmentId ? findNode(organization, departmentId) : undefined;
  const excluded = new Set(withDescendants(node ? [node] : []).map(({ key }) => key));
  return organization.departments.filter(({ id }) => !excluded.has(id));
}

/**
 * Applies the user's change from `before` to `wanted` to the server's `current` departments, and returns those whose member
 * list changes. A manager is never removed from their department.
 */
export function rewrittenDepartments(current: Department[], userId: string, before: string[], wanted: string[]): Department[] {
  return current.flatMap(department => {
    const { id, memberUserIds, managerUserIds } = department;
    const isMember = memberUserIds.includes(userId);
    if (wanted.includes(id) && !isMember) return { ...department, memberUserIds: [...memberUserIds, userId] };
    const leaves = isMember && before.includes(id) && !wanted.includes(id) && !managerUserIds.includes(userId);
    return leaves ? { ...department, memberUserIds: memberUserIds.filter(other => other !== userId) } : [];
  });
}

export const asLocal = (departments: Department[]) => departments.map(department => ({ ...department, source: 'local' }));
