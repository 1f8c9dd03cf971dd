/*
 * Joins the parts of the guide: a button with the progress, the checklist and the floating step.
 * One call of `useOnboarding` holds the state for all three, so they can't disagree about it. The
 * checklist goes before the floating step: while the list is open, the step stays active but isn't
 * shown.
 */
import { useState } from 'react';
import { Box, Button, CheckIcon, Tooltip } from '../../../kit';
import { GuideIcon } from '../icons';
import { Checklist } from './Checklist';
import { FloatingStep } from './FloatingStep';
import { type GuideSetting, supplyChainOnboardingSteps } from './onboardingSteps';
import { useOnboarding } from './useOnboarding';

/** Leads a new team from its first brand to its first stock. */
export function SupplyChainOnboardingGuide({ onNavigate, ...setting }: GuideSetting & { onNavigate(key: string): void }) {
  const guide = useOnboarding(setting, onNavigate);
  const finished = !guide.current;
  // State instead of a ref, because the floating step needs the element as its anchor: setting it
  // causes the render in which the step can appear.
  const [button, setButton] = useState<HTMLElement | null>(null);
  // The key on the floating step gives each step a fresh panel, unfolded and without the warning
  // of the step before.
  return (
    <>
      <Tooltip title="查看供应链使用指南" describeChild>
        <Button
          ref={setButton}
          fullWidth
          variant="text"
          color={finished ? 'success' : 'primary'}
          startIcon={finished ? <CheckIcon /> : <GuideIcon />}
          onClick={guide.openList}
        >
          使用指南
          <Box component="span" sx={{ ml: 'auto', pl: 1 }}>
            {guide.doneCount}/{supplyChainOnboardingSteps.length}
          </Box>
        </Button>
      </Tooltip>
      {guide.listOpen && <Checklist guide={guide} setting={setting} />}
      {guide.active && !guide.listOpen && button && (
        <FloatingStep key={guide.active.key} step={guide.active} guide={guide} button={button} />
      )}
    </>
  );
}
