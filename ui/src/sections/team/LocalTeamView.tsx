import { useMemo, useState } from 'react';
import { enterpriseApi } from '../../api';
import { Box, useRecord } from '../../kit';
import { DepartmentTree } from './departments/DepartmentTree';
import { buildOrganization, everyoneKey, usersOf } from './departments/organization';
import { TeamMemberList } from './members/TeamMemberList';
import { TreeBeside } from './TreeColumn';
import { teamData, type Viewer } from './viewer';
import { useWecom, WecomConnectionPanel } from './wecom/WecomConnectionPanel';

/** The WeCom card above the department tree and the member table. Tree and table share the same loaded data. */
export function LocalTeamView({ viewer }: { viewer: Viewer }) {
  const wecom = useWecom();
  const memberList = useRecord(teamData, 'members', () => enterpriseApi.listMembers(), { failureText: '加载成员失败' });
  const departmentList = useRecord(teamData, 'departments', () => enterpriseApi.listDepartments(), { failureText: '加载部门失败' });
  const roleList = useRecord(teamData, 'roles', () => enterpriseApi.listRoles().catch(() => undefined));
  const [members, departments, directory] = [memberList.value?.members, departmentList.value?.departments, wecom.value?.directory];
  const organization = useMemo(() => buildOrganization(members ?? [], departments ?? [], directory), [members, departments, directory]);
  const [chosenKey, setChosenKey] = useState(everyoneKey);
  const visibleUserIds = usersOf(organization, chosenKey);
  // The filter returns to everyone when the selected department has been deleted, here or elsewhere.
  const selectedKey = visibleUserIds ? chosenKey : everyoneKey;

  const [reloading, setReloading] = useState(false);
  async function reloadOrganization() {
    setReloading(true);
    await Promise.all([memberList.reload(), departmentList.reload(), roleList.reload()]);
    setReloading(false);
  }

  return (
    <>
      <Box sx={{ mb: 2 }}>
        <WecomConnectionPanel wecom={wecom} onSynced={reloadOrganization} />
      </Box>
      <TreeBeside
        tree={
          <DepartmentTree
            organization={organization}
            counted={members !== undefined}
            list={departmentList}
            managesTeam={viewer.managesTeam}
            selectedKey={selectedKey}
            onSelect={setChosenKey}
            onChanged={reloadOrganization}
          />
        }
      >
        <TeamMemberList
          viewer={viewer}
          list={memberList}
          departments={organization.departments}
          roles={roleList.value?.roles ?? []}
          reloading={reloading}
          visibleUserIds={visibleUserIds}
          onReload={reloadOrganization}
        />
      </TreeBeside>
    </>
  );
}
