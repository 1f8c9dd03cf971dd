/*
 * Shows the instructions for the step being followed next to the user's work, and lets the user
 * report the step as done. The report goes to `guide.confirm`, which answers whether the step
 * counts as done. After a yes the guide clears its active step and opens the list, so this panel
 * disappears; after a no the panel stays and shows a warning. Only the folding and the state of
 * that report are kept here.
 */
import { useState } from 'react';
import {
  Box,
  Button,
  CloseIcon,
  cleanTokens,
  ExpandMoreIcon,
  FloatingAbove,
  IconButton,
  NoticeAlert,
  Paper,
  Typography,
  uiColors,
  workspaceTokens,
} from '../../../kit';
import { type OnboardingStep, supplyChainOnboardingSteps } from './onboardingSteps';
import { StepAdvice } from './StepAdvice';
import type { Onboarding } from './useOnboarding';

interface Props {
  step: OnboardingStep;
  guide: Onboarding;
  /** The button of the guide, below the navigation. */
  button: HTMLElement;
}

/** The advice for one step. It floats over the navigation, where it covers no form, and stays above the dialogs in which the step is done. */
export function FloatingStep({ step, guide, button }: Props) {
  // Folding hides the advice and the warning but doesn't unmount this component, so a 'notFound'
  // is still there after unfolding.
  const [expanded, setExpanded] = useState(true);
  // 'checking' blocks the confirm button, so that a second click can't start another confirmation;
  // in a replay that would skip a step.
  const [state, setState] = useState<'working' | 'checking' | 'notFound'>('working');

  async function confirm() {
    setState('checking');
    // False means that the data doesn't show the result yet. The user can save the form and
    // confirm again, which first replaces the warning by 'checking'.
    setState((await guide.confirm(step)) ? 'working' : 'notFound');
  }

  // A replay doesn't look at the data, so its button promises the next step instead of a check.
  const confirmText = guide.practising ? '我已完成，下一步' : '我已完成，检查结果';
  return (
    <FloatingAbove anchor={button}>
      <Paper
        component="aside"
        aria-label={`${step.title}操作指引`}
        sx={{
          width: workspaceTokens.navWidth - 16,
          maxHeight: 'calc(100vh - 160px)',
          overflow: 'auto',
          p: 1.5,
          border: `1px solid ${uiColors.border}`,
          boxShadow: cleanTokens.shadow.overlay,
        }}
      >
        <Box sx={{ display: 'flex', alignItems: 'center' }}>
          <Box sx={{ flex: 1 }}>
            <Typography variant="caption" color="textSecondary">
              使用指南 · 第 {supplyChainOnboardingSteps.indexOf(step) + 1} 步
            </Typography>
            <Typography sx={{ fontWeight: 600 }}>{step.title}</Typography>
          </Box>
          <IconButton size="small" aria-label={expanded ? '收起操作指引' : '展开操作指引'} onClick={() => setExpanded(!expanded)}>
            <ExpandMoreIcon fontSize="small" sx={{ transform: expanded ? undefined : 'rotate(180deg)' }} />
          </IconButton>
          <IconButton size="small" aria-label="关闭操作指引" onClick={guide.closeStep}>
            <CloseIcon fontSize="small" />
          </IconButton>
        </Box>
        {expanded && (
          <Box sx={{ display: 'grid', gap: 1.5 }}>
            <StepAdvice step={step} captions={['为什么要做', '在当前页面照着做', '完成标准']} />
            {state === 'notFound' && (
              <NoticeAlert severity="warning">还没有检测到完成结果。请确认已经保存或提交成功，再重新检查。</NoticeAlert>
            )}
            <Box sx={{ display: 'grid', gap: 0.5 }}>
              <Button variant="contained" disabled={state === 'checking'} onClick={confirm}>
                {state === 'checking' ? '检查中…' : confirmText}
              </Button>
              <Button variant="text" color="inherit" onClick={guide.backToList}>
                返回完整指南
              </Button>
            </Box>
          </Box>
        )}
      </Paper>
    </FloatingAbove>
  );
}
