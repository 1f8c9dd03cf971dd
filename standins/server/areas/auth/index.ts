/*
 * Signs users in and lets them move between teams. Registration returns a session at once, and so
 * does a password login once the team is clear. A scan login has two sides: the sign-in page
 * creates a scan and polls it, and the operator page confirms it by setting signedIn. The next
 * poll then hands out the session and drops the scan. Scans are held in memory inside this area,
 * so they don't outlast the server process.
 */
import { randomUUID } from 'node:crypto';
import { toDataURL } from 'qrcode';
import { authTable, type ScanLoginTicket } from '../../../../common/api/auth';
import { company, developmentPassword } from '../../company';
import { type Area, html, Refusal } from '../../kit';
import { welcome } from '../desktop';

interface Scan {
  id: string;
  /**
   * Matters on confirmation: a known person then gets a new team instead of entering a present
   * one.
   */
  createNewAccount: boolean;
  expiresAt: number;
  /** Set once somebody has confirmed the code. */
  signedIn?: { userId: string; teamId: string };
}

const roles = { owner: '负责人', admin: '管理员', member: '成员' };
const scanLifeMs = 5 * 60_000;

/** Sign-in by password or scanned code, the user's own record, and moving between teams. */
export const accounts: Area = kit => {
  const people = company(kit);
  const scans = new Map<string, Scan>();
  // Confirmed and expired codes are both closed, so a code can be confirmed only once and only
  // within five minutes.
  const isOpen = (scan: Scan) => !scan.signedIn && scan.expiresAt > Date.now();

  // Accounts created by a directory sync have no phone number and can't sign in with a password.
  const findPhone = (phone: unknown) =>
    people.accounts.find(account => account.phone !== '' && account.phone === String(phone ?? '').trim());

  async function ticketOf(scan: Scan): Promise<ScanLoginTicket> {
    // The fragment is the scan id, which drawSignIn puts on the matching form's div, so scanning
    // opens the operator page at that form.
    const imageDataUrl = await toDataURL(`${kit.origin()}/operator#${scan.id}`, { margin: 1, width: 320 });
    // signedIn is tested first: a code confirmed in time still reads confirmed if the poll comes
    // after its expiry.
    const status = scan.signedIn ? 'confirmed' : isOpen(scan) ? 'waiting' : 'expired';
    return { scanLogin: { id: scan.id, status }, miniProgramCode: { imageDataUrl } };
  }

  kit.serve(authTable, {
    register({ body }) {
      const { account: phone = '', password = '', displayName, enterpriseName } = body ?? {};
      if (!/^1[3-9]\d{9}$/.test(phone.trim())) throw new Refusal(400, '请输入有效的手机号', 'INVALID_PHONE');
      if (password.length < 6) throw new Refusal(400, '密码至少 6 位', 'INVALID_PASSWORD');
      if (findPhone(phone)) throw new Refusal(409, '该手机号已注册，请直接登录', 'ACCOUNT_EXISTS');
      const { account, team } = people.addAccount({
        phone: phone.trim(),
        password,
        displayName: displayName || `用户${phone.trim().slice(-4)}`,
        teamName: enterpriseName,
      });
      welcome(kit, account.id);
      return people.signIn(account.id, team.id);
    },

    login({ body }) {
      const { account: phone, password = '', enterpriseId } = body ?? {};
      const account = findPhone(phone);
      // An unknown number and a wrong password give the same answer, so this reply doesn't tell
      // whether the number is registered.
      if (!account || !people.checkPassword(account, String(password))) throw new Refusal(400, '手机号或密码不正确', 'WRONG_CREDENTIALS');
      const teams = people.membershipsOf(account.id).map(member => member.enterpriseId);
      if (teams.length === 0) throw new Refusal(403, '账号已停用，请联系团队管理员', 'ACCOUNT_DISABLED');
      if (enterpriseId && !teams.includes(enterpriseId)) throw new Refusal(403, '你不是该团队的成员', 'NOT_A_MEMBER');
      // With several teams and none named, the answer is a list of choices instead of a session; a
      // second login with an enterpriseId then enters one.
      if (enterpriseId || teams.length === 1) return people.signIn(account.id, enterpriseId ?? teams[0]);
      return { enterpriseChoices: teams.map(id => ({ enterpriseId: id, enterpriseName: people.teamOf(id)?.name ?? '' })) };
    },

    createScanLogin({ body }) {
      const scan = { id: randomUUID(), createNewAccount: body?.createNewAccount === true, expiresAt: Date.now() + scanLifeMs };
      scans.set(scan.id, scan);
      return ticketOf(scan);
    },

    async pollScanLogin({ params }) {
      const scan = scans.get(params.id);
      if (!scan) throw new Refusal(404, '二维码不存在，请刷新', 'NOT_FOUND');
      const ticket = await ticketOf(scan);
      if (!scan.signedIn) return ticket;
      scans.delete(scan.id); // a code can be used only once
      return { ...ticket, session: people.signIn(scan.signedIn.userId, scan.signedIn.teamId) };
    },

    getMe: ({ token }) => people.sessionOf(token),

    updateMe(call) {
      const { user } = people.caller(call);
      const displayName = call.body?.displayName?.trim();
      if (!displayName) throw new Refusal(400, '请输入昵称', 'INVALID_NAME');
      // user is changed in place, which is why save has to be called explicitly. A missing
      // avatarUrl keeps the present one, whereas the name is required.
      Object.assign(user, { displayName, avatarUrl: call.body.avatarUrl ?? user.avatarUrl });
      kit.records.save();
      return people.sessionOf(call.token);
    },

    listEnterprises(call) {
      const { user } = people.caller(call);
      const enterprises = people.membershipsOf(user.id).map(({ enterpriseId, role }) => {
        const team = people.teamOf(enterpriseId);
        return { enterpriseId, enterpriseName: team?.name ?? '', logoUrl: team?.logoUrl ?? '', role };
      });
      return { enterprises };
    },

    switchEnterprise(call) {
      const { user } = people.caller(call);
      const wanted = call.body?.enterpriseId;
      // The id comes from the request, so membership is checked before a session for that team is
      // made.
      if (!people.membershipsOf(user.id).some(member => member.enterpriseId === wanted))
        throw new Refusal(403, '你不是该团队的成员', 'NOT_A_MEMBER');
      return people.signIn(user.id, wanted);
    },

    acceptEnterpriseInvite(call) {
      const { user } = people.caller(call);
      // The invite supplies the team and role for join. The session is made after joining, so that
      // it opens in the new team.
      const invite = people.takeInvite(call.body?.inviteCode);
      people.join(user, invite.teamId, invite.role);
      return { token: people.signIn(user.id, invite.teamId).token, enterpriseName: people.teamOf(invite.teamId)?.name ?? '' };
    },

    logout({ token }) {
      people.signOut(token);
      return {};
    },
  });

  kit.operator.section('登录', drawSignIn, { live: true });
  kit.operator.action('accounts/confirm', ({ id, userId, name }) => {
    const scan = scans.get(id);
    // Checked again here because the form may be older than the code's five minutes, or submitted
    // twice.
    if (!scan || !isOpen(scan)) return '这个二维码已失效，请在登录页刷新';
    const known = people.accounts.find(account => account.id === userId);
    // Three cases follow: a known person signing in enters the first of their teams; a known
    // person creating an account gets a new team; with the empty choice known is undefined, and a
    // new account is made whatever the code was for.
    if (known && !scan.createNewAccount) {
      const [member] = people.membershipsOf(known.id);
      if (!member) return `${known.displayName}的账号已停用`;
      scan.signedIn = { userId: known.id, teamId: member.enterpriseId };
      return `已确认：${known.displayName}登录`;
    }
    // A known person who registers again keeps their user id and gets a new team.
    const { account, team } = known
      ? { account: known, team: people.addTeam(known, name || `${known.displayName}的新团队`) }
      : people.addAccount({ phone: '', displayName: name || '微信用户' });
    if (!known) welcome(kit, account.id);
    // This completes the sign-in: the page's next poll finds signedIn and receives the session.
    scan.signedIn = { userId: account.id, teamId: team.id };
    return `已确认：${account.displayName}进入${team.name}`;
  });

  function drawSignIn() {
    // A Map keeps insertion order, so reversing puts the newest code first.
    const open = [...scans.values()].filter(isOpen).reverse();
    const [account] = people.accounts;
    const options = people.accounts.map(({ id, displayName, phone }) => html`<option value="${id}">${displayName} ${phone}</option>`);
    const rows = people.accounts.map(({ id, displayName, phone }) => {
      const places = people.membershipsOf(id).map(({ enterpriseId, role }) => `${people.teamOf(enterpriseId)?.name}（${roles[role]}）`);
      return html`<tr><td>${displayName}</td><td>${phone}</td><td>${places.join('、') || '已停用'}</td></tr>`;
    });
    return html`<p>默认账号 <code>${account.phone}</code>，密码 <code>${developmentPassword()}</code>。其他人的密码相同。</p>
<details><summary>所有账号</summary><table><tr><th>姓名</th><th>手机号</th><th>团队与角色</th></tr>${rows}</table></details>
${open.map(
  scan => html`<div id="${scan.id}"><form method="post" action="/operator/accounts/confirm"><input type="hidden" name="id" value="${scan.id}">
${scan.createNewAccount ? '有人扫码创建新账号，微信属于' : '有人在等待扫码登录，身份是'}
<select name="userId">${options}<option value="">新用户</option></select><input name="name" placeholder="新用户或新团队的名称"><button>在手机上确认</button></form></div>`,
)}
${open.length === 0 && html`<p class="soft">没有等待扫码的登录页。</p>`}`;
  }
};
