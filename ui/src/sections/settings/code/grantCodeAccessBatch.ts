/*
 * Sends the requested grants through a small pool of workers that share one queue, and sorts every
 * member taken from it by outcome.
 */
import type { CodeMode, MemberCodeAccess } from '../../../api';

export interface CodeGrantRequest {
  userId: string;
  mode: CodeMode;
  canPublish: boolean;
}

const maxInFlight = 5;

export const isGranted = ({ enterpriseGrantedMode }: MemberCodeAccess): boolean => enterpriseGrantedMode !== 'disabled';
export const isEligible = (member: MemberCodeAccess): boolean => !isGranted(member) && member.platformMaxMode !== 'disabled';

/** Grants access to several members in parallel. It continues after a failure; the unsaved requests are returned as `pending`. */
export async function grantCodeAccessBatch(
  members: MemberCodeAccess[],
  requests: CodeGrantRequest[],
  grant: (request: CodeGrantRequest) => Promise<{ access: Partial<MemberCodeAccess> }>,
  report: (error: unknown, member: MemberCodeAccess) => void,
) {
  const [saved, failed, cancelled]: MemberCodeAccess[][] = [[], [], []];
  const requested = new Map(requests.map(request => [request.userId, request]));
  // The order follows `members`. A request whose user isn't among them is neither sent nor
  // returned as pending.
  const waiting = members.filter(({ userId }) => requested.has(userId));

  async function work() {
    // `shift` runs without a wait in between, so two workers can't take the same member. An empty
    // queue ends the worker.
    for (let member = waiting.shift(); member; member = waiting.shift()) {
      try {
        saved.push({ ...member, ...(await grant(requested.get(member.userId)!)).access });
      } catch (error) {
        const aborted = (error as Error | undefined)?.name === 'AbortError';
        (aborted ? cancelled : failed).push(member);
        // `report` must not throw: that would reject the whole batch and lose its result.
        if (!aborted) report(error, member);
      }
    }
  }
  // With two members, three of the five workers finish at once.
  await Promise.all(Array.from({ length: maxInFlight }, work));
  return { saved, failed, cancelled, pending: [...failed, ...cancelled].map(({ userId }) => requested.get(userId)!) };
}
