/*
 * Draws the whole onboarding path as a numbered list in an overlay, with a progress bar above the
 * rows and the buttons below them. Nothing is kept here: progress, the current step and the
 * handlers come from the `guide` object, so a render shows what the hook last knew. `placeOf`
 * tells for each step whether it can be done in this app, and `StepRow` turns that answer into a
 * text and a button. Only the row of the current step offers the way into its module.
 */
import {
  Avatar,
  Box,
  Button,
  brandColor,
  CheckIcon,
  cleanTokens,
  fontSizes,
  LinearProgress,
  LockIcon,
  NoticeAlert,
  OverlayFrame,
  panelRadius,
  Spinner,
  successTone,
  ToneChip,
  Typography,
  uiColors,
} from '../../../kit';
import { type GuideSetting, type OnboardingStep, placeOf, supplyChainOnboardingSteps as steps } from './onboardingSteps';
import { StepAdvice } from './StepAdvice';
import type { Onboarding } from './useOnboarding';

export function Checklist({ guide, setting }: { guide: Onboarding; setting: GuideSetting }) {
  const { doneCount, checking } = guide;
  // `guide.current` is the first step that isn't done, so it is undefined only when all of them
  // are. Before the first check has answered, no step counts as done and this is false.
  const finished = !guide.current;
  // While practising, progress follows the user's own confirmations and not the data, so the
  // button that checks the data is left out.
  const footer = finished ? (
    <>
      <Button variant="text" color="inherit" onClick={guide.practiseAgain}>
        再做一次
      </Button>
      <Button variant="contained" onClick={guide.closeList}>
        知道了
      </Button>
    </>
  ) : (
    <>
      <Button variant="text" color="inherit" onClick={guide.closeList}>
        稍后再做
      </Button>
      {!guide.practising && (
        <Button variant="outlined" disabled={checking} onClick={guide.check}>
          检查进度
        </Button>
      )}
    </>
  );
  // The bar takes a percentage: 3 of 6 steps give 50. The success notice waits until `checking` is
  // over, because a running check still shows the previous results, and its answer may take a step
  // away again.
  return (
    <OverlayFrame title="完成第一次库存闭环" width={680} onClose={guide.closeList} footer={footer}>
      <Box sx={{ display: 'grid', gap: 1.5 }}>
        <Box sx={{ display: 'flex', justifyContent: 'space-between', gap: 2 }}>
          按顺序建立基础资料，完成首笔入库，再查看库存和效期结果。
          <b>
            {doneCount}/{steps.length}
          </b>
        </Box>
        <LinearProgress
          variant="determinate"
          value={(doneCount / steps.length) * 100}
          aria-label={`新手任务已完成 ${doneCount} 项，共 ${steps.length} 项`}
        />
        {guide.failed && (
          <NoticeAlert
            severity="warning"
            action={
              <Button color="inherit" onClick={guide.check}>
                重新检查
              </Button>
            }
          >
            部分任务状态暂时没有加载成功，可以稍后重新检查。
          </NoticeAlert>
        )}
        {finished && !checking && <NoticeAlert colorMode="semantic">库存闭环已完成，你已经会建档、入库并核对库存效期数据。</NoticeAlert>}
        <Box component="ol" aria-live="polite" aria-busy={checking} sx={{ m: 0, p: 0, listStyle: 'none' }}>
          {steps.map(step => (
            <StepRow key={step.key} step={step} guide={guide} place={placeOf(step, setting)} />
          ))}
        </Box>
      </Box>
    </OverlayFrame>
  );
}

function StepRow({ step, guide, place }: { step: OnboardingStep; guide: Onboarding; place: ReturnType<typeof placeOf> }) {
  const done = guide.isDone(step);
  // Comparing by identity works because both objects come from the same array of steps.
  const isCurrent = step === guide.current;
  const usable = place === 'module';
  const texts = {
    module: step.description,
    platform: '当前数据由栖梧协作平台维护，请在协作平台完成此步骤。',
    closed: '当前账号没有这个菜单的权限，请联系管理员开通。',
  };
  const waitingColor = isCurrent ? brandColor.main : uiColors.subtle;

  // The order of the cases matters. During a check every row shows the spinner, even a done one,
  // since its old answer may no longer hold.
  function end() {
    if (guide.checking) return <Spinner placement="inline" />;
    if (done) return <ToneChip label="已完成" tone="success" />;
    if (!isCurrent) return <ToneChip label="待开始" tone="muted" />;
    // A current step that can't be done in this app keeps its button, but disabled and with a
    // lock; the matching entry of `texts` says whom to turn to.
    return (
      <Button
        variant="contained"
        disabled={!usable}
        startIcon={usable ? undefined : <LockIcon />}
        onClick={() => guide.goTo(step)}
        sx={{ flexShrink: 0 }}
      >
        {step.action}
      </Button>
    );
  }

  return (
    <Box
      component="li"
      sx={{
        display: 'flex',
        alignItems: 'flex-start',
        gap: 1.5,
        px: 1.5,
        py: 1,
        borderRadius: panelRadius,
        backgroundColor: isCurrent ? cleanTokens.color.brandSoft : undefined,
      }}
    >
      <Avatar
        sx={{
          width: 24,
          height: 24,
          fontSize: fontSizes.caption,
          color: uiColors.surface,
          backgroundColor: done ? successTone.main : waitingColor,
        }}
      >
        {done ? <CheckIcon sx={{ fontSize: 16 }} /> : steps.indexOf(step) + 1}
      </Avatar>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ fontWeight: 600 }}>{step.title}</Typography>
        <Typography variant="caption" color="textSecondary">
          {done ? '已完成，系统已检查到相关数据。' : texts[place]}
        </Typography>
        {isCurrent && usable && <StepAdvice step={step} captions={['这一步有什么用', '照着做', '完成标准：']} />}
      </Box>
      {end()}
    </Box>
  );
}
