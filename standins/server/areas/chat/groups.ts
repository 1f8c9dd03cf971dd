/*
 * Handles the membership of shared sessions: inviting, listing, removing, handing over and
 * dissolving. Each request first passes `enter`, which resolves the caller and the session, and
 * managing others or the group also requires ownership. Membership changes are made on the stored
 * session and then announced to those who follow it.
 */
import { assistantTable } from '../../../../common/api/chat';
import { company } from '../../company';
import { type Area, type Call, Refusal } from '../../kit';
import { assistantReplies } from './replies';
import { chatStore, type StoredSession } from './store';

/** Sessions that several members of a team share. */
export const serveGroups: Area = kit => {
  const [people, store] = [company(kit), chatStore(kit)];
  type Request = Pick<Call, 'token' | 'params'>;

  function enter(call: Request) {
    const caller = people.caller(call);
    const session = store.find(caller, call.params.id);
    return { caller, session, isOwner: session.ownerId === caller.user.id };
  }
  function enterAsOwner(call: Request) {
    const entered = enter(call);
    if (!entered.isOwner) throw new Refusal(403, '只有群主可以管理群聊', 'FORBIDDEN');
    return entered;
  }
  const isIn = (session: StoredSession, userId: string) => session.members.some(member => member.userId === userId);

  function invite(call: Request & { body: { userIds: string[] } }) {
    const { caller, session } = enterAsOwner(call);
    // Repeated ids and present members drop out: ['a', 'a', 'b'] with b already in leaves ['a'].
    const userIds = [...new Set(call.body.userIds ?? [])].filter(userId => !isIn(session, userId));
    const isColleague = (userId: string) => people.membershipsOf(userId).some(member => member.enterpriseId === session.teamId);
    if (userIds.length === 0) throw new Refusal(400, '请选择还不在会话中的成员');
    // One outsider refuses the whole invitation, before the session has been touched.
    if (!userIds.every(isColleague)) throw new Refusal(400, '只能邀请本团队的在职成员');
    session.isGroup = true;
    // The read time is set to 1970, before any message, so a new member starts with nothing read.
    session.members.push(...userIds.map(userId => ({ userId, readAt: new Date(0).toISOString() })));
    store.announce(session, 'members_changed');
    return { session: store.toSession(session, caller) };
  }

  kit.serve(assistantTable, {
    createGroupSession: invite,
    addSessionMembers: invite,
    listSessionMembers(call) {
      const { caller, session, isOwner } = enter(call);
      const members = session.members.map(({ userId }) => {
        // A member whose account is not found is still listed, with an empty name and picture.
        const { displayName = '', avatarUrl = '' } = people.accountOf(userId) ?? {};
        return { userId, displayName, avatarUrl, role: userId === session.ownerId ? 'owner' : 'member', isSelf: userId === caller.user.id };
      });
      return { members, viewerRole: isOwner ? 'owner' : 'member' };
    },
    removeSessionMember(call) {
      const { userId } = call.params;
      // Leaving needs only membership, while removing someone else needs ownership. The owner is
      // stopped below in either case, so a session is not left without one.
      const { session } = userId === people.caller(call).user.id ? enter(call) : enterAsOwner(call);
      if (userId === session.ownerId) throw new Refusal(409, '群主需要先转让群主身份，或解散群聊');
      session.members = session.members.filter(member => member.userId !== userId);
      store.announce(session, 'members_changed');
      return {};
    },
    transferSessionOwnership(call) {
      const { caller, session } = enterAsOwner(call);
      // Ownership may only pass to a member. The former owner keeps the seat and can leave
      // afterwards.
      if (!isIn(session, call.body.userId)) throw new Refusal(400, '只能转让给群成员');
      session.ownerId = call.body.userId;
      store.announce(session, 'members_changed');
      return { session: store.toSession(session, caller) };
    },
    disbandGroupSession: dissolve,
    deleteSession: dissolve,
  });

  // The running reply is stopped while the session still exists, so that it does not go on writing
  // to a removed one.
  function dissolve(call: Request) {
    const { session } = enterAsOwner(call);
    assistantReplies(kit).stop(session);
    store.remove(session);
    return {};
  }
};
