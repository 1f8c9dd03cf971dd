import { type WecomDepartment, type WecomMember, wecomTable } from '../../../../common/api/wecom';
import { company } from '../../company';
import type { Area } from '../../kit';

export const wecom: Area = kit => {
  kit.serve(wecomTable, {
    directory(call) {
      const { team } = company(kit).caller(call);
      return {
        departments: kit.records.list<WecomDepartment>(`wecom-departments/${team.id}`),
        members: kit.records.list<WecomMember>(`wecom-members/${team.id}`),
      };
    },
  });
};
