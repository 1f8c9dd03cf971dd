/*
 * Serves the extra profile records that a team keeps about its members. Any member of the team can
 * list them, while adding, changing and removing go through the manager check. What is typed
 * passes through checked, which applies the required fields of the shared configuration, before it
 * reaches the team's records.
 */
import { type MemberProfileFields, type MemberProfileRecord, memberProfileTable, profileValueText } from '../../../../common/api/library';
import { company } from '../../company';
import type { ServerKit } from '../../kit';
import { memberProfileConfig } from '../../memberProfileConfig';
import { teamRecords } from '../../teamRecords';
import { requiredName } from './shelves';

const seeds = [
  { name: '黄丽娟', store: '西湖店', years: 9, skills: '龙井冲泡、宋式点茶' },
  { name: '梁宇', store: '滨江店', years: 5, skills: '冷泡茶、茶点搭配' },
];

/**
 * Refuses the first required field that is blank. The trimmed text from requiredName is not used,
 * so values are stored as typed. A missing title becomes empty, also on an update.
 */
function checked({ title = '', profileValues = {} }: MemberProfileFields): MemberProfileFields {
  for (const field of memberProfileConfig.fields) if (field.required) requiredName(profileValueText(profileValues[field.key]), field.label);
  return { title, profileValues };
}

export function serveMemberProfiles(kit: ServerKit) {
  const people = company(kit);
  const records = teamRecords<MemberProfileRecord>(kit, 'member-profiles', '拓展信息', {
    seed: () => seeds.map((profileValues, index) => ({ id: `profile-${index + 1}`, title: profileValues.name, profileValues })),
  });

  kit.serve(memberProfileTable, {
    listMemberProfileRecords(call) {
      // The list is open to members, and canManageAll tells the client whether the caller is a
      // manager.
      const { team, isManager } = people.caller(call);
      return { config: memberProfileConfig, records: records.all(team), canManageAll: isManager };
    },
    // Arguments run from left to right, so a caller who is not a manager is refused before the
    // form is checked.
    createMemberProfileRecord: call => ({ record: records.add(people.manager(call).team, checked(call.body)) }),
    updateMemberProfileRecord: call => ({ record: records.change(people.manager(call).team, call.params.id, checked(call.body)) }),
    deleteMemberProfileRecord(call) {
      records.remove(people.manager(call).team, call.params.id);
      return {};
    },
  });
}
