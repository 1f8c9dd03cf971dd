/*
 * Draws the frame of the archive wizard: a page with header, step bar, scrolling content and
 * footer buttons. The active step belongs to the parent; a click on the bar or in the footer only
 * reports the wanted index through `onStepChange`, and the new step comes back as a prop. The step
 * bar remembers the previous step in a ref, just to know in which direction to animate.
 */
import { type ReactNode, useLayoutEffect, useRef } from 'react';
import {
  Box,
  Button,
  ButtonBase,
  brandColor,
  CheckIcon,
  equipForm,
  fontSizes,
  guardFields,
  PersonnelPage,
  PersonnelPageHeader,
  radii,
  uiColors,
  workspaceTokens,
} from '../../../../kit';

export function EmployeeArchiveWizardShell({
  activeStep,
  title,
  description,
  actions,
  navigation,
  footer,
  children,
}: {
  activeStep: number;
  title: string;
  description: string;
  actions: ReactNode;
  navigation: ReactNode;
  footer: ReactNode;
  children: ReactNode;
}) {
  // `guardFields` listens in the capture phase, so it runs before the click handlers of the
  // buttons inside the navigation and the footer. The header's `actions` are outside both boxes.
  // `minHeight: 0` lets the content area become smaller than its content, so that it scrolls.
  return (
    <PersonnelPage data-employee-archive-wizard-shell="">
      <PersonnelPageHeader
        heading="h2"
        title={title}
        description={description}
        actions={actions}
        tabs={
          <Box data-employee-archive-wizard-progress="" onClickCapture={guardFields} sx={{ overflowX: 'auto', scrollbarWidth: 'none' }}>
            {navigation}
          </Box>
        }
      />
      {/* Each step has a scroll area of its own, so it starts at the top. */}
      <Box key={activeStep} data-employee-archive-wizard-scroll="" sx={{ flex: 1, minHeight: 0, overflow: 'auto', p: 2 }}>
        <Box sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2 }}>{children}</Box>
      </Box>
      <Box
        ref={equipForm}
        data-employee-archive-wizard-footer=""
        data-form-footer=""
        onClickCapture={guardFields}
        sx={{ display: 'flex', gap: 1, px: 2, py: 1.5, borderTop: `1px solid ${uiColors.border}` }}
      >
        {footer}
      </Box>
    </PersonnelPage>
  );
}

/**
 * Depth of the arrow point in pixels. Each step moves left by 14 - 3 = 11 pixels into the point of
 * the one before, which leaves a slanted gap of 3 pixels between them.
 */
const tip = 14;
/**
 * The clip path cuts a point on the right and a matching notch on the left; the first step has no
 * notch and no negative margin. Clipping would also cut off a focus outline, so keyboard focus
 * underlines the text. The sheen crosses the current step in the first 40% of 3.2 seconds, about
 * 1.3 seconds, and then pauses until the next round.
 */
const chevron = {
  flex: '1 0 138px',
  flexDirection: 'column',
  height: 48,
  ml: `-${tip - 3}px`,
  overflow: 'hidden',
  fontFamily: 'inherit',
  clipPath: `polygon(0 0, calc(100% - ${tip}px) 0, 100% 50%, calc(100% - ${tip}px) 100%, 0 100%, ${tip}px 50%)`,
  color: uiColors.muted,
  backgroundColor: uiColors.canvas,
  '&:first-of-type': { ml: 0, clipPath: `polygon(0 0, calc(100% - ${tip}px) 0, 100% 50%, calc(100% - ${tip}px) 100%, 0 100%)` },
  '&[data-state="completed"]': { color: brandColor.hover, backgroundColor: workspaceTokens.navActiveBg },
  '&[data-state="current"]': { color: uiColors.surface, backgroundColor: brandColor.main },
  '&:disabled': { opacity: 0.6 },
  '&.Mui-focusVisible': { textDecoration: 'underline' },
  '@keyframes archive-step-sheen': { from: { transform: 'translateX(-100%)' }, '40%, to': { transform: 'translateX(100%)' } },
  '@media (prefers-reduced-motion: no-preference)': {
    '&[data-state="current"]::after': {
      content: '""',
      position: 'absolute',
      inset: 0,
      background: 'linear-gradient(100deg, transparent 30%, rgba(255, 255, 255, 0.25), transparent 70%)',
      animation: 'archive-step-sheen 3.2s infinite',
    },
  },
};

export function EmployeeArchiveStepBar({
  steps,
  activeStep,
  incomplete,
  disabled,
  onStepChange,
}: {
  /**
   * The titles are also the React keys, so they must differ from each other.
   */
  steps: string[];
  activeStep: number;
  /** The steps that are marked because something required is missing there. */
  incomplete: number[];
  disabled: boolean;
  onStepChange(index: number): void;
}) {
  const bar = useRef<HTMLElement>(null);
  // Starts with the present step, so the first render has direction 0 and neither scrolls nor
  // animates.
  const previous = useRef(activeStep);
  useLayoutEffect(() => {
    // Going from step 1 to 3 gives 1, so step 3 is nudged to the right and step 4 follows 45 ms
    // later. Going back from 3 to 1 gives -1, and step 0 follows step 1. At either end there is no
    // neighbour to follow.
    const direction = Math.sign(activeStep - previous.current);
    previous.current = activeStep;
    // The buttons are found by step index, so the nav may contain nothing but one element per
    // step, in order.
    const buttons = bar.current?.children;
    if (!direction || !buttons) return;
    buttons[activeStep].scrollIntoView({ block: 'nearest', inline: 'nearest' });
    // Checked after the scrolling, so the active step still comes into view when reduced motion is
    // preferred; only the nudge is left out.
    if (matchMedia('(prefers-reduced-motion: reduce)').matches) return;
    const nudge = { transform: ['none', `translateX(${6 * direction}px)`, 'none'] };
    buttons[activeStep].animate(nudge, 240);
    buttons[activeStep + direction]?.animate(nudge, { duration: 240, delay: 45 });
  }, [activeStep]);

  // The state depends on position alone: with step 2 active, 0 and 1 are completed, even if
  // something is missing there, and 3 is pending and reads "STEP 04". The badge for missing
  // entries replaces that number or the check mark.
  return (
    <Box component="nav" ref={bar} aria-label="员工档案填写步骤" sx={{ display: 'flex' }}>
      {steps.map((title, index) => (
        <ButtonBase
          key={title}
          data-employee-archive-step-chevron=""
          data-state={index === activeStep ? 'current' : index < activeStep ? 'completed' : 'pending'}
          {...(index === activeStep && { 'aria-current': 'step', 'data-employee-archive-step-active-sheen': '' })}
          disabled={disabled}
          onClick={() => onStepChange(index)}
          sx={chevron}
        >
          <Box component="span" sx={{ display: 'flex', alignItems: 'center', gap: 0.5, fontSize: fontSizes.caption, lineHeight: '16px' }}>
            {incomplete.includes(index) ? (
              <Box
                component="strong"
                sx={{ px: 0.5, borderRadius: `${radii.control}px`, color: uiColors.surface, backgroundColor: 'error.main' }}
              >
                待补全
              </Box>
            ) : (
              <>STEP {index < activeStep ? <CheckIcon fontSize="inherit" /> : String(index + 1).padStart(2, '0')}</>
            )}
          </Box>
          <Box component="span" sx={{ fontSize: fontSizes.body, fontWeight: 600 }}>
            {title}
          </Box>
        </ButtonBase>
      ))}
    </Box>
  );
}

export function EmployeeArchiveWizardFooter({
  isEditMode,
  step,
  totalSteps,
  disabled,
  onStepChange,
  onSaveDraft,
  onSubmit,
}: {
  isEditMode: boolean;
  step: number;
  totalSteps: number;
  disabled: boolean;
  onStepChange(step: number): void;
  onSaveDraft(): void;
  onSubmit(): void;
}) {
  // With four steps, index 3 is the last. A new archive can be submitted only there, while an
  // edited one can be saved from each step and loses the draft button on the last.
  const isLast = step >= totalSteps - 1;
  // The fragment's buttons are laid out by the flex row of whatever contains them, where the
  // automatic right margin keeps the back button on the left and pushes the others to the right.
  return (
    <>
      <Button variant="outlined" disabled={disabled || step === 0} onClick={() => onStepChange(step - 1)} sx={{ mr: 'auto' }}>
        上一步
      </Button>
      {!(isEditMode && isLast) && (
        <Button variant="outlined" disabled={disabled} onClick={onSaveDraft}>
          保存草稿
        </Button>
      )}
      {!isLast && (
        <Button variant={isEditMode ? 'outlined' : 'contained'} disabled={disabled} onClick={() => onStepChange(step + 1)}>
          下一步
        </Button>
      )}
      {(isEditMode || isLast) && (
        <Button variant="contained" disabled={disabled} onClick={onSubmit}>
          {isEditMode ? '保存' : '提交员工档案'}
        </Button>
      )}
    </>
  );
}
