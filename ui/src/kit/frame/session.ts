/*
 * Derives yes-or-no answers from a session's fields; a session without a member is no
 * administrator.
 */
import type { EnterpriseSession } from '../../api';

/** Owners and administrators. */
export const isTeamAdmin = (session: Pick<EnterpriseSession, 'member'>): boolean =>
  session.member?.role === 'owner' || session.member?.role === 'admin';

/**
 * Either field suffices, so the key still decides when no scenario is set.
 */
export const isPersonalSession = (session: Pick<EnterpriseSession, 'scenario' | 'scenarioKey'>): boolean =>
  session.scenario?.subjectType === 'personal' || session.scenarioKey === 'personal';
