/*
 * Edits the user's name and picture and joins another team by code, with each request run through
 * one busy state. A chosen picture is uploaded at once but reaches the profile only with the next
 * save, which hands the returned session to the caller and then closes. Joining does not close the
 * dialog itself; it hands the result over, and the caller moves on to the new team. Errors become
 * toasts and keep what was typed.
 */
import { useEffect, useState } from 'react';
import { authApi, type EnterpriseSession, uploadImageByCredential } from '../../api';
import {
  Box,
  Button,
  chooseFiles,
  Divider,
  fontSizes,
  isComposing,
  MemberAvatar,
  OverlayFrame,
  saveErrorOf,
  sentenceOf,
  TextField,
  toast,
  uiColors,
} from '../../kit';
import { mayLeaveTeam } from '../signIn/accountChange';

interface ProfileDialogProps {
  open: boolean;
  session: EnterpriseSession;
  canJoinEnterprise: boolean;
  onClose(): void;
  onSaved(session: EnterpriseSession): void;
  onEnterpriseJoined(result: { token: string; enterpriseName: string }): void;
}

/** The user's name and picture, and joining another team by its code. */
export function ProfileDialog({ open, ...props }: ProfileDialogProps) {
  // Unmounting on close drops unsaved edits, so each opening starts from the session.
  return open ? <OpenDialog {...props} /> : null;
}

function OpenDialog({ session, canJoinEnterprise, onClose, onSaved, onEnterpriseJoined }: Omit<ProfileDialogProps, 'open'>) {
  const { displayName, avatarUrl } = session.user;
  const [name, setName] = useState(displayName ?? '');
  const [avatar, setAvatar] = useState(avatarUrl ?? '');
  const [code, setCode] = useState('');
  const [busy, setBusy] = useState<'saving' | 'uploading' | 'joining'>();
  // A session with another name or picture that arrives while the dialog is open replaces what was
  // typed, the team code included.
  useEffect(() => {
    setName(displayName ?? '');
    setAvatar(avatarUrl ?? '');
    setCode('');
  }, [displayName, avatarUrl]);

  // Runs one request at a time and turns a failure into a toast, so work may simply throw.
  async function run(what: NonNullable<typeof busy>, failure: string, work: () => Promise<void>) {
    // Enter in the name field calls save without going through the disabled button, so the check
    // is needed here too.
    if (busy) return;
    setBusy(what);
    try {
      await work();
    } catch (error) {
      // A save or join without a response may still have taken effect, which saveErrorOf tells the
      // user; an upload gets the other wording.
      toast.error((what === 'uploading' ? sentenceOf : saveErrorOf)(error, failure));
    } finally {
      setBusy(undefined);
    }
  }
  const changeAvatar = async () => {
    const [file] = await chooseFiles({ accept: 'image/*' });
    // An empty choice leaves the picture as it is and sends no request.
    if (file) await run('uploading', '上传失败', async () => setAvatar(await uploadImageByCredential(file, 'avatars')));
  };
  const save = () =>
    run('saving', '保存失败', async () => {
      if (!name.trim()) return;
      // A blank picture spreads an empty string, which adds no field: the name “ 林小晓 ” with a
      // picture of one space sends just the trimmed name.
      const saved = await authApi.updateMe({ displayName: name.trim(), ...(avatar.trim() && { avatarUrl: avatar.trim() }) });
      onSaved(saved);
      toast.success('已保存');
      onClose();
    });
  const inviteCode = code.trim().toUpperCase();
  async function acceptInvite() {
    // Declining ends quietly with no request sent, and run then frees the dialog.
    if (!(await mayLeaveTeam())) return; // joining enters the new team
    const joined = await authApi.acceptEnterpriseInvite(inviteCode);
    toast.success(`已加入${joined.enterpriseName || '团队'}`);
    onEnterpriseJoined(joined);
  }
  const join = () => inviteCode && run('joining', '加入团队失败', acceptInvite);

  const footer = (close: () => void) => (
    <>
      <Button color="inherit" disabled={busy === 'saving'} onClick={close}>
        取消
      </Button>
      <Button variant="contained" disabled={busy !== undefined || !name.trim()} onClick={save}>
        {busy === 'saving' ? '保存中…' : '保存'}
      </Button>
    </>
  );
  return (
    <OverlayFrame
      title="编辑个人资料"
      width="small"
      radius={16}
      busy={busy === 'saving'}
      unsaved={name !== (displayName ?? '') || avatar !== (avatarUrl ?? '')}
      onClose={onClose}
      footer={footer}
    >
      <Box sx={{ display: 'grid', gap: 2 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 2 }}>
          <MemberAvatar name={name} url={avatar} size={72} />
          <Button variant="outlined" color="inherit" disabled={busy !== undefined} onClick={changeAvatar}>
            {busy === 'uploading' ? '上传中…' : '更换头像'}
          </Button>
        </Box>
        <TextField
          label="昵称"
          value={name}
          onChange={event => setName(event.target.value)}
          onKeyDown={event => {
            // Enter that confirms a word in an input method must not save.
            if (event.key !== 'Enter' || isComposing(event)) return;
            event.preventDefault(); // it would go on to the next field
            save();
          }}
          slotProps={{ htmlInput: { maxLength: 40 } }}
        />
        {canJoinEnterprise && (
          <>
            <Divider />
            <Box>
              <Box component="h3" sx={{ m: 0, fontSize: fontSizes.body, fontWeight: 600 }}>
                加入团队
              </Box>
              <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>输入团队管理员提供的邀请码，加入后将自动切换到该团队。</Box>
            </Box>
            <Box sx={{ display: 'flex', gap: 1 }}>
              <TextField
                label="团队邀请码"
                value={code}
                disabled={busy === 'joining'}
                onChange={event => setCode(event.target.value.toUpperCase())}
                slotProps={{ htmlInput: { maxLength: 32 } }}
                sx={{ flex: 1 }}
              />
              <Button variant="outlined" disabled={busy !== undefined || !inviteCode} onClick={join}>
                {busy === 'joining' ? '加入中…' : '加入'}
              </Button>
            </Box>
          </>
        )}
      </Box>
    </OverlayFrame>
  );
}
