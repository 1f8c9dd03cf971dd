/*
 * Puts together the context that goes to the assistant with a message: what the page supplies, the
 * latest browser run, what the caller gives and the picked skills. The parts are merged in that
 * order, so a later one replaces equal fields of an earlier one.
 */
import type { AssistantClientContext, AssistantMessage, BrowserSkillCard, SkillRef } from '../../../api/chat';

const capabilities = ['assistant_interactions_v1', 'assistant_pending_queue_v1'];

/** The text that represents a picked automation in a message. */
export const skillToken = (name: string) => `技能「${name}」`;
const toSkillCards = (skills: SkillRef[]): BrowserSkillCard[] =>
  skills.map(({ id, name }) => ({ kind: 'browser-skill', skillId: id, skillName: name }));

/** The context sent to the assistant about the newest run in the thread that has a step trace. */
export function buildBrowserRunContext(messages: AssistantMessage[]): Pick<AssistantClientContext, 'browserRun'> {
  // A newer card whose trace is empty or missing is passed over in favour of an older one that has
  // steps.
  const card = messages.findLast(({ metadata }) => metadata?.browserRunCard?.runTrace?.length)?.metadata?.browserRunCard;
  if (!card) return {};
  const { skillId, skillName, status, fastSteps, escalatedSteps, failedSteps, runSummary, collectionPreview, outputDirectory } = card;
  const outcome = { skillId, skillName, status, fastSteps, escalatedSteps, failedSteps, runSummary, collectionPreview, outputDirectory };
  const trace = {
    runError: card.runError,
    runTrace: card.runTrace,
    traceTruncated: card.traceTruncated === true,
    recoveryIds: card.recoveryIds,
  };
  // `JSON.stringify` leaves out undefined fields, so a run without an error has no `runError` in
  // the text, whereas `traceTruncated` is always written as true or false.
  return { browserRun: { content: JSON.stringify({ ...outcome, ...trace }) } };
}

export function buildClientContext(
  page: AssistantClientContext,
  messages: AssistantMessage[],
  given: AssistantClientContext | undefined,
  skills: SkillRef[],
): AssistantClientContext {
  // With no skills picked nothing is spread, and any `skillRefs` in `given` survive.
  // `capabilities` stands last so that no other part can override it.
  return {
    ...page,
    ...(page.scene === 'browser' && buildBrowserRunContext(messages)),
    ...given,
    ...(skills.length > 0 && { skillRefs: skills, browserSkillCards: toSkillCards(skills) }),
    capabilities,
  };
}
