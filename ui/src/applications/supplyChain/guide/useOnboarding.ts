/*
 * Holds the state of the guide and the actions that change it. Normally the done steps come from a
 * check of the team's data; in a replay they come from a counter, and the data is ignored.
 * Following a step closes the list and navigates to its module, and a successful confirmation
 * leads back to the list. Two facts outlast a reload in `storedTexts`: that the guide was seen,
 * and that the inventory was viewed.
 */
import { useEffect, useRef, useState } from 'react';
import { useLatest } from '../../../kit';
import { storedTexts } from '../storedTexts';
import {
  checkOnboardingTasks,
  type GuideSetting,
  type OnboardingStep,
  supplyChainOnboardingSteps as steps,
  type TaskCheck,
} from './onboardingSteps';

/** The state of the guide: what is done, which step is followed, and the replay of a finished guide. */
export function useOnboarding(setting: GuideSetting, onNavigate: (key: string) => void) {
  // Read while the first render runs, before the effect below stores '1', so the list opens by
  // itself on the first visit only.
  const [listOpen, setListOpen] = useState(() => storedTexts.get('onboarding:v1:seen') !== '1');
  const [inventoryViewed, setInventoryViewed] = useState(() => storedTexts.get('onboarding:v1:inventory-viewed') === '1');
  const [tasks, setTasks] = useState<TaskCheck & { checking: boolean }>({ done: [], failed: false, checking: true });
  // Undefined outside a replay, otherwise the number of steps confirmed in it: at 2 the first two
  // steps are done and the third is current.
  const [practice, setPractice] = useState<number>();
  const [active, setActive] = useState<OnboardingStep>();
  const lastCheck = useRef(0);

  async function check(): Promise<TaskCheck> {
    // Checks can overlap. Only the latest may write the state, so a slow older answer can't
    // replace a newer one; its caller still gets its own result.
    const number = ++lastCheck.current;
    setTasks(old => ({ ...old, failed: false, checking: true }));
    const result = await checkOnboardingTasks(setting, inventoryViewed);
    if (number === lastCheck.current) setTasks({ ...result, checking: false });
    return result;
  }

  const latestCheck = useLatest(check);
  // Compared as text, because the setting may be a new object with the same content in each
  // render.
  const question = JSON.stringify([setting, inventoryViewed]);
  useEffect(() => storedTexts.set('onboarding:v1:seen', '1'), []);
  // The check runs again whenever what it depends on has changed.
  useEffect(() => void latestCheck.current(), [question]);

  const isDone = (step: OnboardingStep) => (practice === undefined ? tasks.done.includes(step.key) : steps.indexOf(step) < practice);
  function backToList() {
    setActive(undefined);
    setListOpen(true);
  }

  return {
    checking: tasks.checking,
    failed: tasks.failed,
    practising: practice !== undefined,
    doneCount: steps.filter(isDone).length,
    current: steps.find(step => !isDone(step)),
    listOpen,
    active,
    isDone,
    check,
    backToList,
    closeList: () => setListOpen(false),
    closeStep: () => setActive(undefined),
    openList() {
      setListOpen(true);
      // Colleagues may have added data since the last check. A replay doesn't depend on it.
      if (practice === undefined) void check();
    },
    practiseAgain() {
      setPractice(0);
      setActive(undefined);
    },
    goTo(step: OnboardingStep) {
      if (step.target === 'inventory-overview') {
        // This changes `question`, so the effect checks again, now including the inventory
        // balances.
        setInventoryViewed(true);
        storedTexts.set('onboarding:v1:inventory-viewed', '1');
      }
      setActive(step);
      setListOpen(false);
      onNavigate(step.target);
    },
    /** Checks the step that the user reports as done; false if the data doesn't show it. */
    async confirm(step: OnboardingStep): Promise<boolean> {
      // A replay trusts the user and moves on by one, up to the number of steps; at that point
      // `current` is undefined and the list shows the guide as finished.
      if (practice !== undefined) setPractice(Math.min(steps.length, practice + 1));
      else if (!(await check()).done.includes(step.key)) return false;
      backToList();
      return true;
    },
  };
}
export type Onboarding = ReturnType<typeof useOnboarding>;
