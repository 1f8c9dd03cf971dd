/*
 * Covers signing in, registering and moving between teams. Registration, switching teams and a
 * finished login all yield an `EnterpriseSession`, which ties a token to one user in one team. A
 * login by password may instead answer with a list of teams, and is then repeated with the chosen
 * `enterpriseId`. A login by scan starts with a ticket, which is polled by its id until it holds a
 * session or expires.
 */
import { operation } from '../contract';
import type { MemberProfileConfig } from '../library';

export type TeamRole = 'owner' | 'admin' | 'member';

export interface EnterpriseSession {
  token: string;
  user: { id: string; displayName: string; avatarUrl: string };
  enterpriseId: string;
  enterpriseName: string;
  member: { role: TeamRole };
  isPlatformAdmin: boolean;
  scenarioKey: string;
  scenario: { subjectType: string; memberProfile?: MemberProfileConfig };
}

export interface EnterpriseChoice {
  enterpriseId: string;
  enterpriseName: string;
}

/** The account belongs to several teams, and the user must choose one. */
export interface ChoiceAnswer {
  /**
   * Nothing but this field tells the answer from a session, so test for it before reading `token`.
   */
  enterpriseChoices: EnterpriseChoice[];
}

export interface ScanLoginTicket {
  /** `expired`: the code can no longer be used; any other status means still waiting. */
  scanLogin: { id: string; status: string };
  miniProgramCode: { imageDataUrl: string };
  /**
   * Absent while the login is waiting. Its presence, not a particular status, shows that the login
   * is done.
   */
  session?: EnterpriseSession;
}

export interface Registration {
  account: string;
  password: string;
  displayName?: string;
  enterpriseName?: string;
}

export interface Credentials {
  account: string;
  password: string;
  /**
   * Left out on the first attempt; set from an `EnterpriseChoice` when the login answered with
   * choices.
   */
  enterpriseId?: string;
}

/**
 * Accepting an invite returns only a token and the team's name, not a whole session; `getMe` is
 * the operation that reads one. `createScanLogin` sends `createNewAccount: false` unless told
 * otherwise.
 */
export const authTable = {
  register: operation('POST /api/enterprise/auth/register').takes<Registration>().unkeyed().returns<EnterpriseSession>(),
  login: operation('POST /api/enterprise/auth/login').takes<Credentials>().unkeyed().returns<EnterpriseSession | ChoiceAnswer>(),
  createScanLogin: operation('POST /api/enterprise/auth/scan-login', (createNewAccount: boolean = false) => ({
    body: { createNewAccount },
  }))
    .unkeyed()
    .returns<ScanLoginTicket>(),
  pollScanLogin: operation('GET /api/enterprise/auth/scan-login/:id').takes<undefined>().returns<ScanLoginTicket>(),
  getMe: operation('GET /api/enterprise/auth/me').takes<undefined>().returns<EnterpriseSession>(),
  updateMe: operation('PATCH /api/enterprise/auth/me').takes<{ displayName: string; avatarUrl?: string }>().returns<EnterpriseSession>(),
  listEnterprises: operation('GET /api/enterprise/auth/enterprises')
    .takes<undefined>()
    .returns<{ enterprises: (EnterpriseChoice & { role: TeamRole; logoUrl: string })[] }>(),
  acceptEnterpriseInvite: operation('POST /api/auth/enterprise-invites/accept', (inviteCode: string) => ({
    body: { inviteCode },
  }))
    .unkeyed()
    .returns<{ token: string; enterpriseName: string }>(),
  switchEnterprise: operation('POST /api/enterprise/auth/switch-enterprise', (enterpriseId: string) => ({
    body: { enterpriseId },
  }))
    .unkeyed()
    .returns<EnterpriseSession>(),
  logout: operation('POST /api/enterprise/auth/logout').takes<undefined>().unkeyed().returns<object>(),
};
