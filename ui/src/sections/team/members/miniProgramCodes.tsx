// The mini-program codes with which somebody joins the team or binds WeChat to their account.
import { type ReactNode, useState } from 'react';
import { enterpriseApi, newRequestKey, type RequestKey, type TeamMember } from '../../../api';
import { AddMemberIcon, Box, Button, OverlayFrame, Spinner, sentenceOf, uiColors, useRecord, useSave } from '../../../kit';

/**
 * Sent with both invites and binding codes. The dialog texts spell out the 7 days themselves, so
 * they have to change together with this value.
 */
const expiresInDays = 7;

/**
 * Takes two requests in a fixed order, because the image is made from the code of the invite just
 * created. If the second request fails, the whole call rejects although the invite already exists.
 */
async function makeInviteImage(requestKey: RequestKey): Promise<string> {
  const { invite } = await enterpriseApi.createInvite({ role: 'member', expiresInDays }, requestKey);
  return (await enterpriseApi.createInviteMiniProgramCode(invite.code)).imageDataUrl;
}

/** Each press makes a new invite. */
export function InviteMemberButton({ onPlatform = false }: { onPlatform?: boolean }) {
  const [shown, setShown] = useState<{ image: string }>();
  // The image is stored only after both requests have succeeded, so the dialog opens with the code
  // ready and never in a loading state. The button is disabled while this runs, which keeps a
  // second press from creating another invite meanwhile.
  const invite = useSave([], async (_nothing: undefined, call) => setShown({ image: await makeInviteImage(call.requestKey) }), {
    failure: '生成邀请失败',
  });
  return (
    <>
      <Button
        variant="contained"
        disabled={invite.busy}
        startIcon={invite.busy ? <Spinner placement="inline" color="inherit" /> : <AddMemberIcon />}
        onClick={() => invite.run(undefined)}
      >
        邀请成员
      </Button>
      {shown && (
        <CodeDialog title="邀请成员" image={shown.image} onClose={() => setShown(undefined)}>
          让对方用微信扫码，进入小程序加入团队（7 天有效）{onPlatform && '，需绑定栖梧协作平台账号'}
        </CodeDialog>
      )}
    </>
  );
}

/**
 * A failure is returned as text instead of thrown, so the dialog has one value to read: undefined
 * while waiting, then either `image` or `error`.
 */
async function makeBindingImage(userId: string): Promise<{ image?: string; error?: string }> {
  try {
    const { bindingCode } = await enterpriseApi.createMemberBindingCode(userId, { expiresInDays }, newRequestKey());
    return { image: (await enterpriseApi.createMemberBindingMiniProgramCode(bindingCode.code)).imageDataUrl };
  } catch (error) {
    return { error: sentenceOf(error, '生成绑定码失败') };
  }
}

/** Each opening asks for a new code. */
export function MemberBindingDialog({ member, onClose }: { member: TeamMember; onClose(): void }) {
  const code = useRecord('member-binding-code', member.userId, makeBindingImage, { once: true }).value;
  // Spreading an undefined `code` adds no props, so `CodeDialog` shows its spinner until the
  // result arrives.
  return (
    <CodeDialog title="绑定微信" {...code} onClose={onClose}>
      {code?.error
        ? '请稍后重试或联系管理员。'
        : `让「${member.displayName}」本人用微信扫码，在小程序里确认后即可用微信登录该账号（7 天有效）`}
    </CodeDialog>
  );
}

/**
 * Shows the error, the image or a spinner, in that order of precedence; having neither `image` nor
 * `error` means still waiting. The box keeps its 220 by 220 pixels in all three cases, so the
 * layout does not jump when the image arrives.
 */
function CodeDialog({
  title,
  image,
  error,
  onClose,
  children,
}: {
  title: string;
  image?: string;
  error?: string;
  onClose(): void;
  children: ReactNode;
}) {
  return (
    <OverlayFrame
      width={320}
      title={title}
      onClose={onClose}
      footer={
        <Button color="inherit" onClick={onClose}>
          关闭
        </Button>
      }
    >
      <Box sx={{ display: 'grid', placeItems: 'center', width: 220, height: 220, mx: 'auto', textAlign: 'center', color: 'error.main' }}>
        {error ? (
          <span role="alert">{error}</span>
        ) : image ? (
          <img src={image} alt={`${title}小程序码`} width={220} height={220} />
        ) : (
          <Spinner placement="region" />
        )}
      </Box>
      <Box sx={{ mt: 1.5, textAlign: 'center', color: uiColors.muted }}>{children}</Box>
    </OverlayFrame>
  );
}
