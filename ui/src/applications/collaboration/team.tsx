import { createContext, useContext } from 'react';
import { authApi, enterpriseApi } from '../../api';
import { type WecomDepartment, wecomApi } from '../../api/wecom';
import { Box, MemberAvatar, MemberDepartmentPicker, type MemberDepartmentPickerProps, oneLine, pickedSummary } from '../../kit';
import { row } from './look';

interface CollaborationMember {
  userId: string;
  displayName: string;
  avatarUrl: string;
  departmentIds: string[];
}

interface CollaborationDepartment {
  id: string;
  name: string;
  parentId?: string | null;
  memberUserIds?: string[];
  source: 'local' | 'wecom';
}

/** The active members, by user id. */
export type People = ReadonlyMap<string, CollaborationMember>;

interface Team {
  currentUserId: string;
  people: People;
  departments: CollaborationDepartment[];
}

export const emptyTeam: Team = { currentUserId: '', people: new Map(), departments: [] };
export const TeamContext = createContext(emptyTeam);
export const useTeam = () => useContext(TeamContext);

/** Only the members and the signed-in user are required; departments may fail to load. */
export async function loadTeam(): Promise<Team> {
  const none = () => ({ departments: [] });
  const [{ members }, me, local, wecom] = await Promise.all([
    enterpriseApi.listMembers(),
    authApi.getMe(),
    enterpriseApi.listDepartments().catch(none),
    wecomApi.directory().catch(none),
  ]);
  const departmentIdsOf = (userId: string) =>
    local.departments.filter(({ memberUserIds }) => memberUserIds.includes(userId)).map(({ id }) => id);
  const active = members.filter(member => member.status === 'active');
  return {
    currentUserId: me.user?.id ?? '',
    people: new Map(
      active.map(({ userId, displayName, avatarUrl }) => [
        userId,
        { userId, displayName, avatarUrl, departmentIds: departmentIdsOf(userId) },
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
  const member = useTeam().people.get(userId ?? '');
  return (
    <Box component="span" sx={{ ...row, gap: 0.75 }}>
      <MemberAvatar size={24} name={member?.displayName || initial} url={member?.avatarUrl} />
      <Box component="span" sx={{ ...oneLine, maxWidth: 150, fontWeight: bold ? 600 : undefined }}>
        {member?.displayName || fallback}
      </Box>
    </Box>
  );
}

/** The picker over the team's members and departments. */
export function TeamPicker({
  without,
  ...props
}: Omit<MemberDepartmentPickerProps, 'open' | 'members' | 'departments'> & { without?: string }) {
  const { people, departments } = useTeam();
  const offered = [...people.values()].filter(member => member.userId !== without);
  const members = offered.map(({ userId, displayName, avatarUrl, departmentIds }) => ({
    id: userId,
    name: displayName,
    avatarUrl,
    departmentIds,
  }));
  return <MemberDepartmentPicker {...props} open members={members} departments={departments} />;
}
