/*
 * Drives a new user's first steps: an invitation to ask the assistant something, and the offer of
 * a first code project. One effect loads the registration task and the guide for each user and
 * decides between finishing, resuming a project step and showing the invitation; a second one
 * offers a project when the code section is open without any. The hook returns the state to show
 * and the callbacks with which the interface reports progress. What was done or visited is kept in
 * local storage, and completion is also sent to the server.
 */
import { useEffect, useState } from 'react';
import { type EnterpriseSession, type OnboardingGuide, type OnboardingTask, onboardingApi } from '../api';
import type { Place } from '../host/places';
import { isDesktop, isPersonalSession, jsonStorage } from '../kit';

const registrationKey = 'registration_ai_intro_v1';
const firstProjectKey = 'first_project_v1';
const projectAction = 'create_code_project';

const client = isDesktop ? 'desktop' : 'web';
const readAgainMs = 500;
/**
 * Six reads have five pauses of 500 ms between them, so a missing task costs about 2.5 seconds
 * plus the requests.
 */
const maxReads = 6;
const ignore = () => {}; // retried when the team or user changes

/**
 * Encoding keeps a colon inside an id from looking like a separator: "a:b" becomes "a%3Ab".
 */
const doneKey = (userId: string, taskKey: string) => `qiwu-onboarding-done:${encodeURIComponent(userId)}:${taskKey}`;
/**
 * The version is part of the key, so a new version of the guide starts with nothing visited.
 */
const visitedKey = (userId: string, scenarioKey: string, version: string) =>
  `qiwu-onboarding-visited:${[userId, scenarioKey, version].map(encodeURIComponent).join(':')}`;

type Guide = Omit<OnboardingGuide, 'items'> & {
  items: (OnboardingGuide['items'][number] & { visited: boolean })[];
  /** The storage key of the visited items. */
  visitedIn: string;
};

/**
 * A stored value that isn't an array counts as nothing visited.
 */
function readVisited(visitedIn: string): Set<unknown> {
  const stored = jsonStorage.get<unknown>(visitedIn, []);
  return new Set<unknown>(Array.isArray(stored) ? stored : []);
}

interface FirstSteps {
  session: EnterpriseSession;
  active: string;
  open(place: Place): void;
  codeMode: string | undefined;
  projects: { checked: boolean; has: boolean; setHas(): void };
}

/** Onboarding of a new user: a first question to the assistant, and a first code project. */
export function useOnboarding({ session, active, open, codeMode, projects }: FirstSteps) {
  const userId = session.user.id;
  const personal = isPersonalSession(session);
  const createCodeProject = () => open({ section: 'code', createProject: true });
  const [registration, setRegistration] = useState<OnboardingTask>();
  const [guide, setGuide] = useState<Guide>();
  const [initialSend, setInitialSend] = useState<{ text: string; nonce: number }>();
  const [firstProject, setFirstProject] = useState<OnboardingTask>();
  const [firstProjectOpen, setFirstProjectOpen] = useState(false);

  // The local mark is set before the request and whatever its result, so this user isn't invited
  // again with this storage. A task that is already completed isn't sent again.
  const complete = (task: OnboardingTask | undefined) => {
    jsonStorage.set(doneKey(userId, registrationKey), 'completed');
    if (task && task.status !== 'completed') onboardingApi.complete(task.id).catch(ignore);
  };

  // Once for each user; the callbacks only act on the window.
  useEffect(() => {
    let cancelled = false;
    async function begin() {
      if (jsonStorage.get<unknown>(doneKey(userId, registrationKey), '') === 'completed') return;
      // Both are needed: if either request fails, nothing is shown and no mark is set.
      const [task, answer] = await Promise.all([readTask(() => cancelled), onboardingApi.getGuide(client)]);
      if (cancelled) return;
      // Completed elsewhere, for example on another computer; complete() then only sets the local
      // mark.
      if (task?.status === 'completed') return complete(task);
      if (!answer.guide) return;
      const { items = [], enabled, guideVersion } = answer.guide;
      const visitedIn = visitedKey(userId, answer.scenarioKey, guideVersion);
      const visited = readVisited(visitedIn);
      // every() is true for an empty list, so without the length check a guide without items would
      // count as finished.
      const allVisited = () => items.length > 0 && items.every(item => visited.has(item.key));

      // The task is waiting at the project step, so this goes straight to creating one and skips
      // the invitation. The step is marked as visited first, since that may be what completes the
      // guide.
      if (task?.currentStep === projectAction && isDesktop) {
        visited.add(items.find(item => item.action === projectAction)?.key ?? 'create-code-project');
        jsonStorage.set(visitedIn, [...visited]);
        if (allVisited()) complete(task);
        else onboardingApi.resumeFromDesktop(task.id).catch(ignore);
        return createCodeProject();
      }
      // Comes before the check of enabled, so a guide that was visited in full is completed even
      // if it is switched off or has no task.
      if (allVisited()) return complete(task);
      if (!enabled || !task) return;
      open({ section: 'wubao' });
      setGuide({ ...answer.guide, visitedIn, items: items.map(item => ({ ...item, visited: visited.has(item.key) })) });
      setRegistration(task);
    }
    begin().catch(ignore);
    return () => {
      cancelled = true;
    };
  }, [userId]);

  // An undefined codeMode means no offer yet, just like unchecked projects. As a boolean, this
  // restarts the effect below only when it flips, not whenever one of its parts changes.
  const wantsProject =
    isDesktop && active === 'code' && projects.checked && !projects.has && codeMode !== undefined && codeMode !== 'disabled';
  useEffect(() => {
    if (!wantsProject) return;
    let cancelled = false;
    onboardingApi.ensure(firstProjectKey).then(({ task }) => {
      // The wish may have ended during the request, for example because the user left the code
      // section.
      if (cancelled || task.status === 'completed') return;
      setFirstProject(task);
      setFirstProjectOpen(true);
    }, ignore);
    return () => {
      cancelled = true;
    };
  }, [wantsProject]);

  return {
    initialSend,
    registration: registration && {
      guide,
      text: personal ? '先问一个问题，快速了解梧宝能为你做什么。' : '先问一个问题，快速了解梧宝能为企业做什么。',
      button: personal ? '问问梧宝能干什么' : '问问梧宝能为企业做什么',
      // Only hands over the question; the task is completed in initialSendConsumed(). The nonce
      // makes a second request with the same text a different value.
      ask() {
        setInitialSend({ text: personal ? '梧宝，你可以帮我做什么？' : '梧宝，你可以为我们企业做什么？', nonce: Date.now() });
        open({ section: 'wubao' });
      },
    },
    // The pending question is cleared in any case, so that it isn't sent twice; the rest applies
    // only while the invitation is up.
    initialSendConsumed() {
      setInitialSend(undefined);
      if (!registration || !guide) return;
      const { items, visitedIn } = guide;
      // A step of "ask_assistant" picks the item with that action. If no item matches the step,
      // the first one that isn't about a project is taken.
      const asked = items.find(item => item.action === registration.currentStep) ?? items.find(item => item.action !== projectAction);
      // Reads storage again instead of using the guide's state, so that keys stored since the
      // start aren't lost.
      if (asked) jsonStorage.set(visitedIn, [...readVisited(visitedIn).add(asked.key)]);
      complete(registration);
      setRegistration(undefined);
    },
    firstProjectOpen,
    // Keeps the task, which is completed only once projectCreated() reports a project.
    createFirstProject() {
      setFirstProjectOpen(false);
      createCodeProject();
    },
    // Also works without an offer: then there is no task to complete, and only the parent learns
    // that a project exists.
    projectCreated() {
      projects.setHas();
      setFirstProjectOpen(false);
      if (firstProject) onboardingApi.complete(firstProject.id).catch(ignore);
      setFirstProject(undefined);
    },
  };
}

/** After registration the task can appear a moment later than the sign-in, so this retries. */
async function readTask(ended: () => boolean): Promise<OnboardingTask | undefined> {
  // The condition is checked again after each pause, so an unmounted hook sends no further
  // request. The last read returns even without a task, and without another pause.
  for (let read = 1; !ended(); read++) {
    const { task } = await onboardingApi.getTask(registrationKey, client);
    if (task || read === maxReads) return task;
    await new Promise(done => setTimeout(done, readAgainMs));
  }
  return undefined;
}
