/*
 * Two dialogs about the people in a session. One lists a group's members and lets the owner hand
 * over the group or remove somebody; it sends these requests itself and tells the caller through
 * `onChanged`. The other lets the user pick people from the whole team, but sends nothing: it
 * passes the chosen ids to `onConfirm`, which decides what they are for and whether the dialog
 * closes.
 */
import { useState } from 'react';
import { enterpriseApi } from '../../../api';
import { type AssistantSession, assistantApi } from '../../../api/chat';
import {
  Box,
  Button,
  ButtonBase,
  brandColor,
  CheckIcon,
  Chip,
  cleanTokens,
  DialogButtons,
  LoadFailure,
  LoadingBlock,
  listEntry,
  OverlayFrame,
  oneLine,
  TextField,
  uiColors,
  useRecord,
  useSave,
  VirtualRows,
} from '../../../kit';
import { containsQuery } from '../composer/textTriggers';
import { MemberPicture } from '../messages/AuthoredRow';

/**
 * Names the record that the dialog loads and that both of its saves refer to, and doubles as their
 * common lock.
 */
const groupMembers = 'session-members';

interface GroupMembersDialogProps {
  session: AssistantSession;
  onClose(): void;
  onChanged(): void;
}

export function GroupMembersDialog({ session: { id }, onClose, onChanged }: GroupMembersDialogProps) {
  const { value, loading, reload } = useRecord(groupMembers, id, () => assistantApi.listSessionMembers(id), {
    failureText: '加载群成员失败',
  });
  const members = value?.members ?? [];
  // The role given with the answer wins; without it, the role in the user's own entry decides.
  // Until the members have loaded both are missing, so this is false. It only governs which
  // buttons are shown.
  const isOwner = (value?.viewerRole ?? members.find(({ isSelf }) => isSelf)?.role) === 'owner';
  // `finally` calls `onChanged` after a failure as well: a request whose response was lost may
  // still have taken effect, and the session list, which holds the viewer's role, would otherwise
  // stay out of date.
  const transfer = useSave(groupMembers, (userId: string) => assistantApi.transferSessionOwnership(id, userId).finally(onChanged), {
    lock: groupMembers,
    success: '已转让群主',
    failure: '转让失败',
  });
  const remove = useSave(groupMembers, (userId: string) => assistantApi.removeSessionMember(id, userId).finally(onChanged), {
    lock: groupMembers,
    success: '已移除',
    failure: '移除失败',
  });

  return (
    <OverlayFrame
      title={value ? `群成员 · ${members.length} 人` : '群成员'}
      width="small"
      footer={
        <Button color="inherit" onClick={onClose}>
          关闭
        </Button>
      }
      onClose={onClose}
    >
      {loading && <LoadingBlock height={160} />}
      {!value && !loading && <LoadFailure compact onReload={reload} />}
      {members.map(({ userId, displayName, avatarUrl, role, isSelf }) => (
        <Box key={userId} sx={{ ...rowLook, '& button': { opacity: 0 }, '&:hover button, &:focus-within button': { opacity: 1 } }}>
          <MemberPicture name={displayName} url={avatarUrl} />
          <Box sx={{ ...oneLine, flex: 1 }}>
            {displayName}
            {isSelf && '（我）'}
          </Box>
          {role === 'owner' && <Chip color="warning" label="群主" />}
          {isOwner && !isSelf && role !== 'owner' && (
            <>
              <Button disabled={transfer.busy} onClick={() => transfer.run(userId)}>
                转让
              </Button>
              <Button color="error" disabled={remove.busy} onClick={() => remove.run(userId)}>
                移除
              </Button>
            </>
          )}
        </Box>
      ))}
    </OverlayFrame>
  );
}

interface GroupMemberPickerProps {
  /**
   * Changes only the title; the choice and the confirmation work the same way in both modes.
   */
  mode: 'create' | 'add';
  onClose(): void;
  /** The picker is busy until the promise settles; closing it is up to the caller. */
  onConfirm(userIds: string[]): Promise<unknown>;
}

export function GroupMemberPicker({ mode, onClose, onConfirm }: GroupMemberPickerProps) {
  const { value, loading, reload } = useRecord('team-members', 'all', () => enterpriseApi.listMembers(), { failureText: '加载成员失败' });
  const [query, setQuery] = useState('');
  // Kept as ids, apart from the filtered list, so people stay chosen when a new search hides them.
  // The number on the confirm button counts them too.
  const [selected, setSelected] = useState<string[]>([]);
  const [busy, setBusy] = useState(false);
  // Filters what has already been loaded, so typing sends no request.
  const found = value?.members.filter(({ displayName }) => containsQuery(query, displayName)) ?? [];
  // Keeps the order of the clicks: with `['a', 'b']`, toggling `a` gives `['b']`, and toggling it
  // again gives `['b', 'a']`. `invite` in `useSessionMenu` derives its request key from the ids in
  // this order.
  const toggle = (userId: string) =>
    setSelected(selected.includes(userId) ? selected.filter(other => other !== userId) : [...selected, userId]);
  // `busy` is cleared on success and on failure alike. A caller that leaves the dialog open after
  // a failure thus gets it back with the same choice, ready for another try.
  function confirmChoice() {
    setBusy(true);
    void onConfirm(selected).finally(() => setBusy(false));
  }
  const footer = (
    <DialogButtons busy={busy} disabled={selected.length === 0} onCancel={onClose} onConfirm={confirmChoice}>
      确定{selected.length > 0 && `（${selected.length}）`}
    </DialogButtons>
  );
  return (
    <OverlayFrame title={mode === 'create' ? '拉人讨论' : '邀请成员'} width="small" busy={busy} footer={footer} onClose={onClose}>
      <TextField fullWidth placeholder="搜索成员" value={query} onChange={event => setQuery(event.target.value)} />
      {loading && <LoadingBlock height={340} />}
      {!value && !loading && <LoadFailure onReload={reload} />}
      {value && (
        <VirtualRows items={found} keyOf={({ userId }) => userId} rowHeight={44} sx={{ flex: 'none', height: 340, mt: 1 }}>
          {({ userId, displayName, avatarUrl }, isFirst) => (
            <ButtonBase {...listEntry(isFirst)} aria-pressed={selected.includes(userId)} onClick={() => toggle(userId)} sx={rowLook}>
              <MemberPicture name={displayName} url={avatarUrl} />
              <Box sx={{ ...oneLine, flex: 1 }}>{displayName}</Box>
              {selected.includes(userId) && <CheckIcon fontSize="small" sx={{ color: brandColor.main }} />}
            </ButtonBase>
          )}
        </VirtualRows>
      )}
    </OverlayFrame>
  );
}

/**
 * Serves the rows of both dialogs. The `aria-pressed` rule takes effect only in the picker, whose
 * rows are buttons that carry that attribute.
 */
const rowLook = {
  display: 'flex',
  alignItems: 'center',
  gap: 1.25,
  width: '100%',
  px: 1,
  py: 0.75,
  font: 'inherit',
  textAlign: 'left',
  borderRadius: '6px',
  '&:hover': { backgroundColor: uiColors.canvas },
  '&[aria-pressed=true]': { backgroundColor: cleanTokens.color.brandSoft },
} as const;
