/*
 * Runs the member and menu panel against a module-level array instead of a server. `load` reads
 * `members`, while `save` and `remove` replace it, so changes survive a remount but not a page
 * reload.
 */
import { MemberMenuPanel, type MenuMember, ModulePage } from '..';

let members: MenuMember[] = [
  { id: 'm1', userId: 'u-chen', displayName: '陈一鸣', menuKeys: ['ledger', 'rules'] },
  { id: 'm2', userId: 'u-zhou', displayName: '', menuKeys: [] },
];
const menus = [
  { key: 'ledger', label: '车辆台账', hint: '查看和登记车辆', group: '日常' },
  { key: 'rules', label: '用车规则', group: '日常' },
  { key: 'costs', label: '费用统计', hint: '含保险、年检和维修', group: '管理' },
];

export default function MemberMenus() {
  return (
    <ModulePage title="账号权限" description="添加可以使用车辆管理的成员，并设置他们能看到哪些菜单">
      <MemberMenuPanel
        name="vehicle-members"
        load={async () => ({ members, menus })}
        save={async member => {
          // Matches by `userId`, so saving an existing member replaces the entry, moves it to the
          // end and changes its id, for example from `m1` to `m-u-chen`.
          members = [...members.filter(({ userId }) => userId !== member.userId), { ...member, id: `m-${member.userId}` }];
        }}
        remove={async member => {
          members = members.filter(({ id }) => id !== member.id);
        }}
        texts={{ removeQuestion: '确定移除“{name}”的车辆管理权限吗？' }}
      />
    </ModulePage>
  );
}
