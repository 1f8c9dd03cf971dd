/*
 * Lays out the purpose, the instructions and the completion rule of a step as a definition list.
 * The callers pass the three captions, so the checklist and the floating panel can word them
 * differently around the same content.
 */
import { Box, fontSizes, uiColors } from '../../../kit';
import type { OnboardingStep } from './onboardingSteps';

/** Why a step is taken, how, and when it is done, under the three given captions. */
export function StepAdvice({ step, captions: [why, how, when] }: { step: OnboardingStep; captions: [string, string, string] }) {
  // The instruction texts serve as React keys, so they must differ within a step.
  return (
    <Box
      component="dl"
      sx={{
        m: 0,
        fontSize: fontSizes.caption,
        color: uiColors.muted,
        '& dt': { mt: 1, fontWeight: 600, color: uiColors.text },
        '& dd': { m: 0 },
      }}
    >
      <dt>{why}</dt>
      <dd>{step.purpose}</dd>
      <dt>{how}</dt>
      <dd>
        <Box component="ol" sx={{ m: 0, pl: 2.5, listStyle: 'decimal' }}>
          {step.instructions.map(instruction => (
            <li key={instruction}>{instruction}</li>
          ))}
        </Box>
      </dd>
      <dt>{when}</dt>
      <dd>{step.completeWhen}</dd>
    </Box>
  );
}
