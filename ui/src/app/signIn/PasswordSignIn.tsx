/*
 * Signs in with phone number and password, in one or two steps. If the server answers with a list
 * of teams instead of a session, the teams appear as buttons, and pressing one sends the same
 * credentials again with that team's id. Otherwise the session goes to the caller.
 */
import { useRef, useState } from 'react';
import { authApi, type EnterpriseChoice, type EnterpriseSession } from '../../api';
import { Box, Button, fontSizes, sentenceOf, TextField, toast, uiColors } from '../../kit';

interface PasswordSignInProps {
  onAuthenticated(session: EnterpriseSession): void;
  onRegister(): void;
}

/** Address books copy numbers with separators, invisible direction marks and the country code: +86 138-0000-0001. */
function accountOf(phone: string): string {
  // "+86 138-0000-0001" becomes "+8613800000001" and then "13800000001". The prefix is removed
  // only with its plus sign, so "8613800000001" stays as it is.
  const bare = phone.replace(/[\s\p{Cf}-]/gu, '').replace(/^\+86/, '');
  // Anything that is not all digits by now is sent as typed, apart from outer spaces: " ab-1 "
  // gives "ab-1", hyphen included.
  return /^\d+$/.test(bare) ? bare : phone.trim();
}

export function PasswordSignIn({ onAuthenticated, onRegister }: PasswordSignInProps) {
  const [phone, setPhone] = useState('');
  const [password, setPassword] = useState('');
  const [choices, setChoices] = useState<EnterpriseChoice[]>([]);
  const [submitting, setSubmitting] = useState(false);
  // Stops a second submit before the disabled buttons have rendered, for example by the Enter key.
  const busy = useRef(false);

  async function submit(enterpriseId?: string) {
    if (busy.current) return;
    // Trimming serves only this check; the password itself is sent unchanged, with any spaces.
    if (!phone.trim() || !password.trim()) return toast.warning('请填写手机号和密码');
    busy.current = true;
    setSubmitting(true);
    try {
      const answer = await authApi.login({ account: accountOf(phone), password, ...(enterpriseId && { enterpriseId }) });
      if ('enterpriseChoices' in answer) setChoices(answer.enterpriseChoices);
      else onAuthenticated(answer);
    } catch (error) {
      toast.error(sentenceOf(error, '登录失败'));
    } finally {
      busy.current = false;
      setSubmitting(false);
    }
  }
  const edit = (set: (text: string) => void) => (event: { target: { value: string } }) => {
    set(event.target.value);
    // The teams were offered for the earlier credentials, so any edit removes them and the next
    // submit asks without a team.
    setChoices([]);
  };

  return (
    <Box
      component="form"
      noValidate
      onSubmit={event => {
        // Without this the browser would submit the form itself and load a new page.
        event.preventDefault();
        void submit();
      }}
      sx={{ display: 'grid', gap: 2 }}
    >
      <TextField label="手机号" type="tel" autoComplete="username" autoFocus value={phone} onChange={edit(setPhone)} />
      <TextField label="密码" type="password" autoComplete="current-password" value={password} onChange={edit(setPassword)} />
      {choices.length > 0 && (
        <Box role="group" aria-label="选择企业" sx={{ display: 'grid', gap: 1 }}>
          <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>选择企业</Box>
          {choices.map(({ enterpriseId, enterpriseName }) => (
            <Button key={enterpriseId} variant="outlined" color="inherit" disabled={submitting} onClick={() => submit(enterpriseId)}>
              {enterpriseName}
            </Button>
          ))}
        </Box>
      )}
      <Button type="submit" variant="contained" disabled={submitting} sx={{ minHeight: 48 }}>
        {submitting ? '登录中…' : '登录'}
      </Button>
      <Button onClick={onRegister}>没有账号？微信扫码注册</Button>
    </Box>
  );
}
