/*
 * Builds the commands that fit a session and the viewer's role in it, and shows them as a menu.
 * Choosing one closes the menu first and then passes the command to `runCommand`. Commands either
 * call the server and then update the chat's store, or put a dialog into the single dialog slot
 * that `show` controls. Since there is one slot, a new dialog replaces the one before it, and
 * `show()` without an argument empties it.
 */
import { type ReactNode, useCallback, useState } from 'react';
import { newRequestKey } from '../../../api';
import type { AssistantSession } from '../../../api/chat';
import { useAppRoot } from '../../../host/root';
import { askText, type Command, Menu, MenuItem, type Outcome, runCommand, saveErrorOf, statusOf, toast } from '../../../kit';
import { ScheduledTaskDialog } from '../../scheduledTask';
import type { Chat } from '../store/chatState';
import { dropSession, putSessions, refreshSessions, viewSession } from '../store/sessions';
import { GroupMemberPicker, GroupMembersDialog } from './groupDialogs';
import { titleOf } from './SessionList';
import { SessionShareDialog } from './SessionShareDialog';

/** Runs an action for a command or a confirmation, which reports its failure. */
async function attempt(failure: string, work: () => Promise<unknown>): Promise<Outcome> {
  // The `await` inside `try` matters: without it a rejected promise would pass by the `catch`, and
  // the caller would get a rejection instead of an `Outcome`.
  try {
    return { ok: true, value: await work() };
  } catch (cause) {
    return { ok: false, error: saveErrorOf(cause, failure), reported: false, cause };
  }
}

/** After a lost response the group is already gone, and the second try gets a 404. */
function ignoreMissing(error: unknown) {
  // Returning normally on a 404 turns it into a success, so the disbanded group is also dropped
  // from the local list. Other errors go on to `attempt`.
  if (statusOf(error) !== 404) throw error;
}

/** The menu of a session and the dialogs that it opens. Put `overlays` into the page. */
export function useSessionMenu(chat: Chat) {
  const userId = useAppRoot().session.user.id;
  // The session as it was when the menu opened; later changes in the store don't reach it.
  const [menu, setMenu] = useState<{ session: AssistantSession; anchor: HTMLElement }>();
  // Holds a finished element, so an open dialog keeps the props and callbacks it was created with,
  // even after the menu has closed and the commands are gone.
  const [dialog, setDialog] = useState<ReactNode>();
  const commands = menu
    ? [...sessionCommands(chat, menu.session, setDialog), ...memberCommands(chat, menu.session, userId, setDialog)]
    : [];
  return {
    openMenu: useCallback((session: AssistantSession, anchor: HTMLElement) => setMenu({ session, anchor }), []),
    overlays: (
      <>
        {menu && (
          <Menu open anchorEl={menu.anchor} onClose={() => setMenu(undefined)}>
            {commands.map(command => (
              <MenuItem
                key={command.label}
                sx={{ color: command.danger ? 'error.main' : undefined }}
                onClick={() => {
                  setMenu(undefined);
                  void runCommand(command);
                }}
              >
                {command.label}
              </MenuItem>
            ))}
          </Menu>
        )}
        {dialog}
      </>
    ),
  };
}

type ShowDialog = (dialog?: ReactNode) => void;

function sessionCommands(chat: Chat, session: AssistantSession, show: ShowDialog): Command[] {
  const { id, isPinned, title } = session;
  const close = () => show();
  async function pin() {
    const pinned = (await chat.api.pinSession(id, !isPinned)).session;
    // Later spreads win: the menu's copy fills in if the session has left the store, the store's
    // entry brings changes made since the menu opened, and the server's answer comes last.
    putSessions(chat, [{ ...session, ...chat.sessionOf(id), ...pinned }]);
  }
  async function rename(name: string) {
    await chat.api.renameSession(id, name);
    // Runs only once the server has accepted the name, so a failed rename leaves the old title in
    // the list.
    chat.changeSession(id, { title: name });
  }
  async function share() {
    const { shareCode } = await chat.api.createSessionShare(id, {}, newRequestKey());
    show(<SessionShareDialog shareCode={shareCode} onClose={close} />);
  }
  // Starts from the raw title, not `titleOf`, so the placeholder of an unnamed session can't be
  // saved as its name.
  const naming = { title: '重命名会话', message: '', label: '会话名称', start: title, confirmText: '保存' };
  const onSaved = () => toast.success('定时任务已创建，可在「定时任务」页查看');
  return [
    { label: isPinned ? '取消置顶' : '置顶', onClick: () => attempt('操作失败', pin) },
    { label: '重命名', onClick: () => void askText(naming, name => attempt('重命名失败', () => rename(name))) },
    { label: '分享会话', onClick: () => attempt('分享失败', share) },
    { label: '创建定时任务', onClick: () => show(<ScheduledTaskDialog targetSessionId={id} onClose={close} onSaved={onSaved} />) },
  ];
}

function memberCommands(chat: Chat, session: AssistantSession, userId: string, show: ShowDialog): Command[] {
  const { id, isGroup, viewerRole } = session;
  const close = () => show();

  function picking(label: string, mode: 'create' | 'add'): Command {
    // Made once per command and kept by the open picker, so confirming the same people again after
    // a failure repeats the same key. Another choice gives another part, as with `a-b` and
    // `a-b-c`.
    const requestKey = newRequestKey();
    async function invite(userIds: string[]) {
      try {
        const send = mode === 'create' ? chat.api.createGroupSession : chat.api.addSessionMembers;
        const answer = await send(id, userIds, requestKey.part(userIds.join('-')));
        close();
        // The list is refreshed before the switch, so that a group which has just been made can be
        // in the store when it is viewed. If the answer names no session, the current one is
        // opened.
        await refreshSessions(chat);
        viewSession(chat, answer.session?.id ?? id);
      } catch (error) {
        // The picker stays open after this, with its choice intact, unless the check below finds
        // that the group exists.
        toast.error(saveErrorOf(error, '邀请成员失败'));
        // If only the response was lost, the session is a group by now, and creating it again would be refused.
        await refreshSessions(chat);
        if (mode === 'create' && chat.sessionOf(id)?.isGroup) close();
      }
    }
    return { label, onClick: () => show(<GroupMemberPicker mode={mode} onClose={close} onConfirm={invite} />) };
  }
  // Shared by deleting, leaving and disbanding. The session is dropped locally only after the
  // request has succeeded; on failure it stays, and the message is built from the button's text,
  // such as `删除失败`.
  const leaving = (label: string, confirmText: string, message: string, request: () => Promise<unknown>): Command => ({
    label,
    danger: true,
    ask: { title: label, message, confirmText },
    onClick: () => attempt(`${confirmText}失败`, () => request().then(() => dropSession(chat, id))),
  });

  const name = `「${titleOf(session)}」`;
  // From here each kind of viewer gets its own set: a plain session can become a group or be
  // deleted, a member can leave, and an owner can invite or disband. A missing `viewerRole` counts
  // as a member.
  if (!isGroup)
    return [
      picking('拉人讨论', 'create'),
      leaving('删除会话', '删除', `删除后${name}的聊天记录将无法恢复，确认删除？`, () => chat.api.deleteSession(id)),
    ];
  const members = {
    label: '群成员',
    onClick: () => show(<GroupMembersDialog session={session} onClose={close} onChanged={() => void refreshSessions(chat)} />),
  };
  if (viewerRole !== 'owner')
    return [
      members,
      leaving('退出群聊', '退出', `退出后将不再收到${name}的消息，确认退出？`, () => chat.api.removeSessionMember(id, userId)),
    ];
  const disband = leaving('解散群聊', '解散', `解散后所有成员都将无法查看${name}的聊天记录，确认解散？`, () =>
    chat.api.disbandGroupSession(id).catch(ignoreMissing),
  );
  return [members, picking('邀请成员', 'add'), disband];
}
