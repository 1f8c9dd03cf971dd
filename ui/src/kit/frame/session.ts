/** What the kit reads of the signed-in session. */
export interface EnterpriseSession {
  user: { id: string };
  enterpriseId?: string | null;
  member?: { role?: string | null } | null;
  scenarioKey?: string | null;
  scenario?: { subjectType?: string | null } | null;
}

/** Owners and administrators. */
export const isTeamAdmin = (session: EnterpriseSession): boolean => session.member?.role === 'owner' || session.member?.role === 'admin';

export const isPersonalSession = (session: EnterpriseSession): boolean =>
  session.scenario?.subjectType === 'personal' || session.scenarioKey === 'personal';
