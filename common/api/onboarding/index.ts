/*
 * Declares the requests through which a client reads and advances a new user's task and fetches
 * the guide. A task is looked up or ensured by its key, and the `id` in the answer is what the
 * routes for completing and resuming it take. Looking up may yield no task, whereas ensuring is
 * typed to return one.
 */
import { operation } from '../contract';

export type OnboardingClient = 'desktop' | 'web';

export interface OnboardingTask {
  id: string;
  /** `completed` when done. */
  status: string;
  currentStep: string;
}

export interface OnboardingGuide {
  enabled: boolean;
  guideVersion: string;
  /**
   * An item may come without `title` or `description`, so a display has to cope with both missing.
   */
  items: { key: string; action: string; title?: string; description?: string }[];
}

/** The server's part of guiding a new user. */
export const onboardingTable = {
  getTask: operation('GET /api/enterprise/onboarding/tasks', (taskKey: string, client: OnboardingClient) => ({
    query: { taskKey, client },
  })).returns<{ task?: OnboardingTask }>(),
  ensure: operation('POST /api/enterprise/onboarding/tasks', (taskKey: string) => ({ body: { taskKey } }))
    .unkeyed()
    .returns<{
      task: OnboardingTask;
    }>(),
  complete: operation('POST /api/enterprise/onboarding/tasks/:id/complete').takes<undefined>().unkeyed().returns<object>(),
  getGuide: operation('GET /api/enterprise/onboarding/guide', (client: OnboardingClient) => ({ query: { client } })).returns<{
    guide: OnboardingGuide;
    scenarioKey: string;
  }>(),
  resumeFromDesktop: operation('POST /api/enterprise/onboarding/tasks/:id/resume').takes<undefined>().unkeyed().returns<object>(),
};
