/*
 * Renders the steps behind one reply as a count button, with the step lines below it and a
 * foldable detail under a line. The panel owns the folding state: lines report clicks back to it,
 * and it works out on each render which details are open from the steps, the user's choice and the
 * step being followed. While the reply runs, the collapsed panel still shows one line; once
 * finished, it shows the count alone. The set of expanded panels lives at module level, so it
 * outlasts a single mount.
 */
import { memo, useLayoutEffect, useRef, useState } from 'react';
import type { ProcessStep } from '../../../../../common/api/chat';
import { Box, ButtonBase, brandColor, ChevronRightIcon, fontSizes, oneLine, Spinner, uiColors } from '../../../kit';
import { ThoughtIcon, ToolIcon } from '../icons';
import { processStepTitle } from './storedSteps';

interface ProcessHistoryProps {
  steps: ProcessStep[];
  running: boolean;
  hasFollowingContent?: boolean;
  /** The reply goes on once the user has answered its question. */
  awaitsUser?: boolean;
  detailsDeferred?: boolean;
  onRequestDetails?(): Promise<unknown>;
  /** Identifies the panel, so that it stays expanded until the page reloads. */
  cacheKey?: string;
}

/**
 * Changing this set renders nothing. It is read just for the initial state, so a mounted panel
 * must update its own state as well, as show does.
 */
const expandedPanels = new Set<string>();
const hasDetail = (step?: ProcessStep) => Boolean(step?.detail?.trim());

/** What the assistant did for a reply: a count that unfolds to one line for each step. */
export function ProcessHistory({
  steps,
  running,
  hasFollowingContent = false,
  awaitsUser = false,
  detailsDeferred,
  onRequestDetails,
  cacheKey,
}: ProcessHistoryProps) {
  const [expanded, setExpanded] = useState(cacheKey !== undefined && expandedPanels.has(cacheKey));
  const [unfoldsAll, setUnfoldsAll] = useState(expanded);
  const [load, setLoad] = useState<'loading' | 'failed'>();
  // The choice is stored with the situation it was made in. A stale choice is then ignored by
  // comparison, with no effect needed to clear it.
  const [chosen, setChosen] = useState<{ situation: string; ids: string[] }>();

  const current = running ? steps.findLast(step => step.status === 'running') : undefined;
  const detailed = steps.filter(hasDetail);
  // A running step without detail does not take over: the latest step with text stays open until
  // there is something newer to read.
  const followed = hasDetail(current) ? current : detailed.at(-1);
  // A running step is not counted yet: with three steps, one of them running, the label says 2,
  // and 3 once the reply has finished.
  const count = running ? steps.filter(step => step.status !== 'running').length : steps.length;
  // With no steps this would hold undefined, but the empty case returns before the list is
  // rendered.
  const collapsedSteps = running ? [current ?? detailed.at(-1) ?? steps.at(-1)!] : [];

  // The user's own choice of unfolded steps lasts until the running reply moves on.
  const situation = running ? `${followed?.id}:${detailed.length}` : 'finished';
  const followedIds = followed && running ? [followed.id] : [];
  // Unfolding all wins, then a choice made in the same situation, then the followed step. A choice
  // made at "b:2" is dropped when a third detail turns the situation into "b:3" or "c:3".
  const unfolded = unfoldsAll ? detailed.map(step => step.id) : chosen?.situation === situation ? chosen.ids : followedIds;

  function show(open: boolean) {
    setExpanded(open);
    setUnfoldsAll(open);
    setChosen(undefined);
    if (cacheKey) expandedPanels[open ? 'add' : 'delete'](cacheKey);
  }
  // Collapsing needs no request. A failed load leaves the panel collapsed, so the next click tries
  // again; on success the panel opens only after the request has resolved.
  async function togglePanel() {
    if (expanded || !detailsDeferred || !onRequestDetails) return show(!expanded);
    setLoad('loading');
    try {
      await onRequestDetails();
      setLoad(undefined);
      show(true);
    } catch {
      setLoad('failed');
    }
  }
  function toggleStep(id: string) {
    // The new choice starts from what is unfolded now, so folding one step after unfolding all
    // leaves the others open.
    setUnfoldsAll(false);
    setChosen({ situation, ids: unfolded.includes(id) ? unfolded.filter(other => other !== id) : [...unfolded, id] });
  }

  // This return has to stay below the hooks, which must run in the same order on every render.
  if (steps.length === 0)
    return running ? (
      <Box data-assistant-process-preparing="" sx={lineLook}>
        {!awaitsUser && <Spinner placement="inline" aria-hidden />}
        {awaitsUser ? '等待你的回答' : '准备回复中…'}
      </Box>
    ) : null;

  const counted = `${running ? '已执行' : '共执行'} ${count} 轮`;
  const summary = load === 'loading' ? '正在加载过程…' : load === 'failed' ? `${counted} · 加载失败，点击重试` : counted;
  return (
    <Box
      data-assistant-process=""
      data-has-following-content={hasFollowingContent || undefined}
      sx={{ minWidth: 0, ...(hasFollowingContent && { pb: 0.75, borderBottom: `1px solid ${uiColors.border}` }) }}
    >
      {count > 0 && (
        <ButtonBase
          disabled={load === 'loading'}
          aria-label={`${summary}，${expanded ? '收起执行过程' : '展开执行过程'}`}
          aria-expanded={expanded}
          onClick={togglePanel}
          sx={lineLook}
        >
          {summary}
          <Chevron open={expanded} />
        </ButtonBase>
      )}
      {(expanded ? steps : collapsedSteps).map(step => (
        <Box key={step.id}>
          <StepLine step={step} active={step === current} open={unfolded.includes(step.id)} onToggle={() => toggleStep(step.id)} />
          {hasDetail(step) && unfolded.includes(step.id) && <StepDetail step={step} follows={running && step === followed} />}
        </Box>
      ))}
    </Box>
  );
}

const lineLook = {
  display: 'flex',
  alignItems: 'center',
  gap: 0.75,
  maxWidth: '100%',
  minHeight: 26,
  fontFamily: 'inherit',
  fontSize: 13,
  color: uiColors.subtle,
} as const;

const Chevron = ({ open }: { open: boolean }) => <ChevronRightIcon sx={{ fontSize: 16, rotate: open ? '90deg' : '0deg' }} />;

function StepLine({ step, active, open, onToggle }: { step: ProcessStep; active: boolean; open: boolean; onToggle(): void }) {
  const title = processStepTitle(step, active);
  const Icon = step.kind === 'thinking' ? ThoughtIcon : ToolIcon;
  return (
    <ButtonBase disabled={!hasDetail(step)} aria-label={`${open ? '收起' : '展开'}步骤：${title}`} onClick={onToggle} sx={lineLook}>
      {active ? <Spinner placement="inline" aria-hidden sx={{ mx: '1px' }} /> : <Icon sx={{ fontSize: 14 }} />}
      <Box component="span" sx={{ ...oneLine, color: active ? brandColor.main : undefined }}>
        {title}
      </Box>
      {hasDetail(step) && <Chevron open={open} />}
    </ButtonBase>
  );
}

const followTolerancePx = 24;

const StepDetail = memo(function StepDetail({ step, follows }: { step: ProcessStep; follows: boolean }) {
  const box = useRef<HTMLDivElement>(null);
  // A ref, because scrolling should not cause a render. It starts true so that a new detail
  // follows its text from the beginning.
  const atEnd = useRef(true);
  const detail = step.detail ?? '';
  // Thinking text is shown without bold marks, and three or more line breaks in a row shrink to
  // two. Tool output is left as it is.
  const text = step.kind === 'thinking' ? detail.replace(/\*\*/g, '').replace(/\n{3,}/g, '\n\n') : detail;
  // Runs before the browser paints, so growing text does not show at the old scroll position
  // first.
  useLayoutEffect(() => {
    if (follows && atEnd.current && text && box.current) box.current.scrollTop = box.current.scrollHeight;
  }, [follows, text]);
  return (
    <Box
      ref={box}
      data-selectable=""
      onScroll={({ currentTarget: { scrollHeight, scrollTop, clientHeight } }) => {
        // With a height of 500 and a view of 130, a scrollTop of 350 leaves 20 px and keeps
        // following; 340 leaves 30 px and stops it.
        atEnd.current = scrollHeight - scrollTop - clientHeight <= followTolerancePx;
      }}
      sx={{
        maxHeight: '8.25lh',
        overflowY: 'auto',
        ml: '6px',
        mb: 0.5,
        pl: 1.5,
        borderLeft: `2px solid ${uiColors.border}`,
        fontSize: fontSizes.caption,
        lineHeight: 1.6,
        color: uiColors.subtle,
        whiteSpace: 'pre-wrap',
        overflowWrap: 'anywhere',
      }}
    >
      {text.trim()}
    </Box>
  );
});
