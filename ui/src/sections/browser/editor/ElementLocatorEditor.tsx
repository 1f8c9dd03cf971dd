import { useState } from 'react';
import type { ListIterationConfig } from '../../../../../common/browser/elementPicker';
import type { LocatorAnchor, LocatorRelation, MatchPolicy, UiSnapshot } from '../../../../../common/locator';
import type { StepLocator } from '../../../../../common/skill/pageOperations';
import { recordOf } from '../../../../../common/skill/values';
import { Box, Button, NoticeAlert, panelRadius, Stack, semanticTones, Typography, uiColors, useLatest } from '../../../kit';
import { ChoiceInput, DeleteButton, NumberInput } from './fields';
import { LocatorFields } from './LocatorFields';
import {
  anchorsOf,
  isLocated,
  type Matches,
  type Picked,
  pickedList,
  summaryOf,
  type TargetKind,
  withoutAnchor,
  withPickedAnchor,
  withPickedTarget,
  withPolicy,
  withRelation,
} from './locatorEdits';
import { FieldRow, Note, PanelSectionCard, panelFrame } from './panels';
import { usePicking } from './usePicking';

const maxAnchors = 3;
const waitingText = '等待选择…';

const policies: Record<MatchPolicy, string> = {
  unique: '停止并提示我（推荐）',
  first: '直接使用第一个',
  last: '直接使用最后一个',
  nth: '直接使用指定的第几个',
};
const policyHints: Record<MatchPolicy, string> = {
  unique: '辅助信息筛选后仍有多个目标时停止，避免操作错对象。',
  first: '不使用辅助信息，直接操作页面上第一个目标。',
  last: '不使用辅助信息，直接操作页面上最后一个目标。',
  nth: '不使用辅助信息，按页面顺序操作指定的目标。',
};
const relations: Record<LocatorRelation, string> = {
  sameRow: '在同一行',
  sameColumn: '在同一列',
  near: '在目标附近',
  within: '目标在这个区域里面',
  contains: '这个信息在目标里面',
};

interface ElementLocatorEditorProps extends TargetKind {
  label: string;
  value: unknown;
  pickerUrl: string;
  selectionMode?: 'element' | 'region';
  /** `around` is the page around an element that has been picked. */
  onChange(locator: StepLocator, around?: UiSnapshot): void;
  /** Given where the step may be turned into a loop over the list around its element. */
  onRequestListIteration?(listIteration: ListIterationConfig, around?: UiSnapshot): void;
}

/** Edits the locator of an element. The user points at the element instead of typing a selector. */
export function ElementLocatorEditor(props: ElementLocatorEditorProps) {
  const { label, pickerUrl, selectionMode = 'element', onChange, onRequestListIteration } = props;
  const locator: StepLocator = recordOf<StepLocator>(props.value);
  // The step can be edited while a pick is pending.
  const latest = useLatest({ locator, onChange });
  const picking = usePicking(pickerUrl);
  const [matches, setMatches] = useState<Matches>({ asksForAnchors: false });
  const anchors = anchorsOf(locator);
  const located = isLocated(locator);
  const isRegion = selectionMode === 'region';
  const policy = locator.matchPolicy || 'unique';

  function take(picked: Picked, around?: UiSnapshot) {
    latest.current.onChange(picked.locator, around);
    setMatches(known => ({ ...known, ...picked.matches }));
  }
  async function pickTargetElement() {
    const answer = await picking.pickTarget({
      title: label,
      allowListIteration: !!onRequestListIteration,
      ...(isRegion && { selectionMode: 'region' }),
    });
    if (!answer) return;
    const around = answer.ui ?? undefined;
    if (!answer.listIterationRequested) return take(withPickedTarget(latest.current.locator, answer, props), around);
    const list = pickedList(answer);
    if (!onRequestListIteration) picking.setError('当前节点不支持直接转换为批量操作，请先选择点击、填写或选择节点。');
    else if (list) onRequestListIteration(list, around);
    else picking.setError('已选择按顺序处理，但页面没有返回可用的列表定位信息，请重新选择一次。');
  }
  async function pickAnchor(slot: number) {
    const isNew = slot === anchors.length;
    const answer = await picking.pickAnchor(slot, {
      title: isNew ? '选择辅助文字或字段' : `重新选择辅助信息 ${slot + 1}`,
      targetLocator: isNew ? locator : withoutAnchor(locator, slot),
      resolveTargetDuplicates: true,
    });
    if (answer) take(withPickedAnchor(latest.current.locator, slot, answer));
  }
  const anchorButton = (slot: number, text: string) => (
    <Button variant="outlined" disabled={!picking.available || picking.anchorSlot !== undefined} onClick={() => pickAnchor(slot)}>
      {picking.anchorSlot === slot ? waitingText : text}
    </Button>
  );

  const firstPickText = isRegion ? '框选页面区域' : '选择元素';
  return (
    <PanelSectionCard
      title={label}
      action={
        <Button
          variant={located ? 'outlined' : 'contained'}
          disabled={!picking.available || picking.pickingTarget}
          onClick={pickTargetElement}
        >
          {picking.pickingTarget ? waitingText : located ? '重新选择' : firstPickText}
        </Button>
      }
    >
      <Summary locator={locator} isRegion={isRegion} />
      {located && (matches.asksForAnchors || anchors.length > 0) && (
        <Stack data-workflow-auxiliary="" spacing={1.5} sx={{ ...panelFrame, p: 1.5, borderColor: semanticTones.warning.border }}>
          <DuplicatesNote {...matches} />
          <Stack direction="row" spacing={1} sx={{ '&:empty': { display: 'none' } }}>
            {anchors.length === 0 && anchorButton(0, '选择辅助文字或字段')}
            {matches.asksForAnchors && (
              <Button color="inherit" onClick={() => setMatches({ ...matches, asksForAnchors: false })}>
                暂不添加，继续使用
              </Button>
            )}
          </Stack>
          {anchors.map((anchor, slot) => (
            <AnchorRow key={slot} {...{ anchor, slot, locator, onChange }} pickButton={anchorButton(slot, '重新选择')} />
          ))}
          {anchors.length > 0 && anchors.length < maxAnchors && <Box>{anchorButton(anchors.length, '再加一个辅助信息')}</Box>}
        </Stack>
      )}
      <FieldRow>
        <ChoiceInput
          label="辅助定位后仍有多个目标时"
          value={policy}
          options={policies}
          helperText={policyHints[policy]}
          onValueChange={next => onChange(withPolicy(locator, next))}
        />
        {policy === 'nth' && (
          <NumberInput
            label="使用第几个"
            value={locator.matchIndex ?? 1}
            min={1}
            whole
            helperText="从 1 开始，按页面可见顺序"
            onValueChange={index => onChange(withPolicy(locator, 'nth', index))}
          />
        )}
      </FieldRow>
      <LocatorFields locator={locator} dynamicContent={props.dynamicContent} onChange={onChange} />
      {picking.error && <NoticeAlert severity="error">{picking.error}</NoticeAlert>}
    </PanelSectionCard>
  );
}

const summaryTexts = {
  element: {
    kind: '网页元素',
    located: '系统已经记录页面位置。可点击本节点右上角的播放按钮实际调试；如果页面有多个同名目标，请继续选择辅助信息。',
    emptyTitle: '先告诉系统要操作页面上的哪个位置',
    empty: '点击“选择元素” → 在打开的浏览器中点击目标。选完后可以继续选择同一行、同一列或附近的文字，帮助系统确定唯一目标。',
  },
  region: {
    kind: '网页区域',
    located: '系统会按框选区域一次读取其中的多项文字；可点击本节点右上角的播放按钮实际调试。',
    emptyTitle: '先框住需要一起采集的页面内容',
    empty: '打开选择窗口后，先到达目标页面，再按住鼠标拖动，框住需要一起采集的内容。',
  },
};

function Summary({ locator, isRegion }: { locator: StepLocator; isRegion: boolean }) {
  const texts = summaryTexts[isRegion ? 'region' : 'element'];
  const located = isLocated(locator);
  const summary = summaryOf(locator);
  const backgroundColor = located ? semanticTones.success.light : uiColors.canvas;
  return (
    <Box data-workflow-locator-summary="" sx={{ px: 1.5, py: 1, borderRadius: panelRadius, backgroundColor }}>
      <Typography variant="body2" sx={{ fontWeight: 500, overflowWrap: 'anywhere' }}>
        {located ? `已选择${summary ? `：“${summary}”` : texts.kind}` : texts.emptyTitle}
      </Typography>
      <Note>{located ? texts.located : texts.empty}</Note>
    </Box>
  );
}

function DuplicatesNote({ count, place }: Matches) {
  const isUnique = count !== undefined && count <= 1;
  const several = count === undefined ? '可能存在相同目标' : `发现 ${count} 个相同目标`;
  const advice = `${place ? `你刚才选择的是第 ${place} 个。` : ''}可以再选择固定字段文案、同一行或附近的稳定文字；也可以暂时跳过。`;
  return (
    <Box>
      <Typography variant="subtitle2" component="p">
        {isUnique ? '已通过辅助信息确定目标' : several}
      </Typography>
      <Note>{isUnique ? '执行时会使用已选的辅助信息，准确找到这个目标。' : advice}</Note>
    </Box>
  );
}

interface AnchorRowProps {
  anchor: LocatorAnchor;
  slot: number;
  locator: StepLocator;
  pickButton: React.ReactNode;
  onChange(locator: StepLocator): void;
}

function AnchorRow({ anchor, slot, locator, pickButton, onChange }: AnchorRowProps) {
  const text = summaryOf(recordOf<StepLocator>(anchor?.locator));
  return (
    <Stack spacing={1.5} sx={{ ...panelFrame, p: 1.5 }}>
      <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Typography variant="body2" sx={{ overflowWrap: 'anywhere' }}>
            {text ? `已选择：“${text}”` : `辅助信息 ${slot + 1}`}
          </Typography>
          <Note>执行时会先找到这条信息，再确定真正要操作的目标</Note>
        </Box>
        {pickButton}
        <DeleteButton label={`删除辅助信息 ${slot + 1}`} onClick={() => onChange(withoutAnchor(locator, slot))} />
      </Stack>
      <ChoiceInput
        label="辅助信息在目标的什么位置"
        value={anchor?.relation || 'sameRow'}
        options={relations}
        onValueChange={relation => onChange(withRelation(locator, slot, relation))}
      />
    </Stack>
  );
}
