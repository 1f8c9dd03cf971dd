/*
 * Loads the team's members and departments and gives components access to them through a React
 * context. `loadTeam` indexes the active members by user id and merges local and WeCom departments
 * into one list, in the shape that `TeamContext` holds once the current user's id is added.
 * `PersonBadge` and `TeamPicker` read it through `useTeam`, so they can render before the members
 * have arrived.
 */
import { createContext, useContext } from 'react';
import { enterpriseApi } from '../../api';
import { type WecomDepartment, wecomApi } from '../../api/wecom';
import { Box, MemberAvatar, MemberDepartmentPicker, type MemberDepartmentPickerProps, oneLine, pickedSummary } from '../../kit';
import { row } from './look';

interface CollaborationMember {
  userId: string;
  displayName: string;
  avatarUrl: string;
  loginPhone?: string;
  departmentIds: string[];
}

interface CollaborationDepartment {
  id: string;
  name: string;
  parentId?: string | null;
  memberUserIds?: string[];
  /**
   * Tells which directory the entry came from. WeCom entries are built without `memberUserIds`.
   */
  source: 'local' | 'wecom';
}

/** The active members, by user id. */
export type People = ReadonlyMap<string, CollaborationMember>;

interface Team {
  currentUserId: string;
  /** Undefined until the members are loaded. */
  people?: People;
  departments: CollaborationDepartment[];
}

/**
 * One shared map, so that `people` keeps the same identity between renders while the members are
 * still loading.
 */
const nobody: People = new Map();
export const TeamContext = createContext<Team>({ currentUserId: '', departments: [] });

/**
 * `people` can be used without a check, but an id missing from it means "no such active member"
 * only when `isKnown` is true.
 */
export function useTeam() {
  const { people, ...team } = useContext(TeamContext);
  return { ...team, people: people ?? nobody, isKnown: people !== undefined };
}

/** Only the members are required; departments may fail to load. */
export async function loadTeam(): Promise<Omit<Team, 'currentUserId'>> {
  // Stands in for a department request that failed. Without the local departments every member
  // gets an empty `departmentIds`; without the WeCom ones the list is just shorter. `listMembers`
  // has no such fallback, so its failure rejects the whole load.
  const none = () => ({ departments: [] });
  const [{ members }, local, wecom] = await Promise.all([
    enterpriseApi.listMembers(),
    enterpriseApi.listDepartments().catch(none),
    wecomApi.directory().catch(none),
  ]);
  // Membership is recorded on the departments, so it is turned round here for each member. WeCom
  // departments don't contribute to it.
  const departmentIdsOf = (userId: string) =>
    local.departments.filter(({ memberUserIds }) => memberUserIds.includes(userId)).map(({ id }) => id);
  // Members who are not active never enter the map, so a task that still refers to one finds no
  // name and the caller's fallback text is shown.
  const active = members.filter(member => member.status === 'active');
  return {
    people: new Map(
      active.map(({ userId, displayName, avatarUrl, loginPhone }) => [
        userId,
        { userId, displayName, avatarUrl, loginPhone, departmentIds: departmentIdsOf(userId) },
      ]),
    ),
    departments: [
      ...local.departments.map(({ id, name, parentId, memberUserIds }) => ({
        id,
        name,
        parentId,
        memberUserIds,
        source: 'local' as const,
      })),
      ...wecom.departments.map(department => fromWecom(department, wecom.departments)),
    ],
  };
}

/**
 * The parent is given as a WeCom id, while the merged list is linked by `id`, so it has to be
 * translated. The connection is compared too, because the WeCom id alone is not taken as unique
 * across connections. A department without a parent, or whose parent is not in the list, gets
 * `undefined`.
 */
function fromWecom({ id, name, connectionId, parentWecomDepartmentId }: WecomDepartment, all: WecomDepartment[]): CollaborationDepartment {
  const isParent = (other: WecomDepartment) => other.connectionId === connectionId && other.wecomDepartmentId === parentWecomDepartmentId;
  return { id, name, parentId: parentWecomDepartmentId ? all.find(isParent)?.id : undefined, source: 'wecom' };
}

/** The first two known names, followed by the count when there are more. */
export const summaryOf = (ids: string[], nameOf: (id: string) => string | undefined, unit: string) =>
  pickedSummary(
    ids.map(id => ({ id, name: nameOf(id) ?? '' })).filter(({ name }) => name),
    unit,
  );

export function PersonBadge({
  userId,
  fallback,
  initial = '未',
  bold = false,
}: {
  userId?: string | null;
  fallback: string;
  initial?: string;
  bold?: boolean;
}) {
  const { people, isKnown } = useTeam();
  const member = people.get(userId ?? '');
  // Until the members are loaded, a given user id shows the neutral "成员", since calling that
  // person unknown would be premature. After that, or with no id at all, the caller's fallback
  // applies. A member with a display name overrides both.
  const [letter, text] = userId && !isKnown ? ['成', '成员'] : [initial, fallback];
  return (
    <Box component="span" sx={{ ...row, gap: 0.75 }}>
      <MemberAvatar size={24} name={member?.displayName || letter} url={member?.avatarUrl} />
      <Box component="span" sx={{ ...oneLine, maxWidth: 150, fontWeight: bold ? 600 : undefined }}>
        {member?.displayName || text}
      </Box>
    </Box>
  );
}

/** The picker over the team's members and departments. */
export function TeamPicker({
  without,
  ...props
}: Omit<MemberDepartmentPickerProps, 'open' | 'members' | 'departments'> & { without?: string }) {
  // `open` is fixed to true, so a caller shows or hides the picker by rendering it or not.
  const { people, departments } = useTeam();
  // Leaves out a single member, such as one who already has another role; without `without`
  // everyone is offered.
  const offered = [...people.values()].filter(member => member.userId !== without);
  const members = offered.map(({ userId, displayName, avatarUrl, loginPhone, departmentIds }) => ({
    id: userId,
    name: displayName,
    avatarUrl,
    subtitle: loginPhone,
    departmentIds,
  }));
  return <MemberDepartmentPicker {...props} open members={members} departments={departments} />;
}
