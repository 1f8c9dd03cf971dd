import { isNextPageControl } from '../../../../common/browser/nextPage';
import type { ElementLocator } from '../../../../common/locator';
import type { RecordedStep, Recording } from '../../../../common/recording';
import { shownNameOf } from '../../../../common/skill/fieldName';
import type { StepLocator } from '../../../../common/skill/pageOperations';
import type { BrowserSkillSpec, BrowserSkillStep, ParamDefinition, StepAction } from '../../../../common/skill/spec';
import { isField, toItemLocator, toStepLocator, type Use } from './stepLocator';

/** Focus and modifier keys: their effect is already in the surrounding steps. */
const focusAndModifierKeys = new Set(['Tab', 'Shift', 'Control', 'Alt', 'Meta']);
const editingKeys = new Set(['a', 'c', 'v', 'x', 'y', 'z']);
const redirectMs = 3000;

/** Compiles a recording into a skill spec that replays it. */
export function compileRecording(recording: Recording): BrowserSkillSpec {
  const { site, intent, viewport, outcome } = recording;
  const steps: BrowserSkillStep[] = [];
  const params: Record<string, unknown> = {};
  const paramDefinitions: Record<string, ParamDefinition> = {};
  let loop: BrowserSkillStep | undefined;
  let isHandledByLoop = false;
  const add = (step: Omit<BrowserSkillStep, 'id'>) => {
    const made = { enabled: true, failurePolicy: 'stop', ...step, id: `step-${steps.length + 1}` } as BrowserSkillStep;
    steps.push(made);
    return made;
  };

  const recorded = withoutPreparatorySteps(recording.steps);
  if (recorded[0]?.type !== 'navigate' && site.startUrl) add({ action: 'navigate', intent: '打开网页', url: site.startUrl });

  for (const step of recorded) {
    const { iteration, element } = step;
    // Wait for a navigation caused by an action instead of replaying it: its URL holds this recording's search terms and ids.
    if (step.navigationEffect) {
      const cause = steps.at(-1);
      if (cause && !isHandledByLoop) cause.waitForNavigation = true;
      continue;
    }
    // The loop handles pagination and repeats its body on each page, so steps recorded on later pages are skipped.
    isHandledByLoop = !!loop && isInBatch(step) && (!!loop.until || turnsPage(step, loop.over?.css ?? ''));
    if (isHandledByLoop) {
      if (loop && element) loop.until ??= { next: toNextLocator(element) };
      continue;
    }
    if (iteration?.requested && iteration.over.css) {
      loop = add({ action: 'forEach', intent: '批量操作', over: { css: iteration.over.css }, body: [] });
    } else if (!isInBatch(step)) loop = undefined;

    const isInItem = loop && element && (iteration?.requested || isInListItem(step, loop.over?.css ?? ''));
    const locate = (use: Use = 'act') => (!element ? undefined : isInItem ? toItemLocator(element, use) : toStepLocator(element, use));
    const compiled = compileStep(step, locate, addParameter);
    if (!compiled) continue;
    const made = add({
      ...compiled,
      ...(step.loadingBaseline && { loadingBaseline: { ...step.loadingBaseline, target: null } }),
      ...(step.ui && { ui: step.ui }),
    } as BrowserSkillStep);
    loop?.body?.push(made.id);
  }

  const expectText = recorded.at(-1)?.nodeAction === 'verify' ? '' : successMessageOf(recording);
  if (expectText)
    add({ action: 'verify', intent: `确认页面提示“${expectText}”`, assertion: 'textContains', expectText, severity: 'confirm' });

  function addParameter(stem: string, definition: ParamDefinition): string {
    let name = stem;
    for (let number = 2; name in params; number++) name = `${stem}${number}`;
    params[name] = '';
    paramDefinitions[name] = { required: true, ...definition };
    return name;
  }

  return {
    meta: {
      schemaVersion: '2.0',
      name: intent.slice(0, 40) || site.name,
      source: 'recording',
      recordingCompiled: true,
      recordedViewportWidth: viewport.w,
      recordedZoomFactor: viewport.zoomFactor ?? 1,
      paramDefinitions,
    },
    params,
    steps,
    notes: [intent && `目标：${intent}`, outcome?.notices[0] && `完成后页面提示：${outcome.notices[0]}`].filter(Boolean).join('\n'),
  };
}

const success = /\p{sc=Han}{0,2}成功\p{sc=Han}{0,2}|已\p{sc=Han}{2}|\p{sc=Han}{2}完成/u;

/** The words by which the page said that the demonstration was done, without what fits only that demonstration: 已保存 of 订单 SF001 已保存. */
function successMessageOf({ outcome, steps }: Recording): string {
  const typed = steps.flatMap(({ value, optionText }) => [value, optionText].map(text => text?.trim()).filter(Boolean) as string[]);
  const messages = (outcome?.notices ?? []).filter(notice => !/失败|错误|异常|未|尚|请/.test(notice));
  const general = messages.map(notice => typed.reduce((text, value) => text.replaceAll(value, ' '), notice));
  return general.map(text => success.exec(text)?.[0]).find(Boolean) ?? '';
}

const sameElement = (one: RecordedStep, other: RecordedStep | undefined) =>
  !!one.element && one.element.cssSelector === other?.element?.cssSelector && one.element.frameUrl === other.element.frameUrl;

/** Kinds of steps that are recorded without saying whether they belong to the batch. */
const unmarked = new Set<RecordedStep['type']>(['navigate', 'tab', 'key', 'drag', 'visualClick']);
/** Whether a step belongs to the batch that is open, which lasts until the user ends it. */
const isInBatch = ({ type, iteration }: RecordedStep) => !iteration?.endBefore && (iteration?.continuation === true || unmarked.has(type));

/** Drops steps that only prepare the next one. */
function withoutPreparatorySteps(steps: RecordedStep[]): RecordedStep[] {
  return steps.filter((step, index) => {
    const before = steps[index - 1];
    const next = steps[index + 1];
    if (step.type === 'click' && !step.nodeAction) return !((next?.type === 'input' || next?.type === 'select') && sameElement(step, next));
    if (step.type === 'key') {
      const { key = '', ctrlKey, metaKey } = step;
      return !focusAndModifierKeys.has(key) && !((ctrlKey || metaKey) && editingKeys.has(key.toLowerCase()));
    }
    // Scrolling inside a batch is not needed: each step scrolls its own target into view.
    if (step.type === 'scroll' && !step.nodeAction)
      return !step.iteration?.continuation && !steps.slice(index).find(({ type }) => type !== 'scroll')?.iteration?.continuation;
    if (step.type !== 'navigate' || step.navigationEffect || !before) return true;
    // Drop the navigation of a new tab, and redirects.
    return before.type !== 'tab' && !isRedirect(step, before);
  });
}

/** A redirect closely follows a load. The step at time 0 is no load: that page was already open when the recording started. */
const isRedirect = (step: RecordedStep, before: RecordedStep) =>
  before.type === 'navigate' && before.ts > 0 && step.ts - before.ts < redirectMs;

/** Whether a step's element is inside an item of the list, judged by its recorded containers. */
function isInListItem({ ui, element }: RecordedStep, over: string): boolean {
  if (element?.scope === 'dialog') return false;
  const [tag = '', ...classes] = (over.split(/[\s>]+/).at(-1) ?? '').replace(/[:[].*$/, '').split('.');
  return (ui?.ancestors ?? []).some(brief => brief.tag === tag && classes.every(name => brief.cls.includes(name.replace(/\\/g, ''))));
}

/** Whether a click shows the next records of the list being processed: those of another page, or more below the first. */
function turnsPage(step: RecordedStep, over: string): boolean {
  const { type, nodeAction = 'click', element, ui } = step;
  if (type !== 'click' || nodeAction !== 'click' || !element || element.scope === 'dialog' || isInListItem(step, over)) return false;
  const name = nameOf(element);
  return (
    /^(点击)?(加载|查看|显示)更多(数据|记录)?\P{sc=Han}*$/u.test(name) ||
    isNextPageControl(name, [...(element.classes ?? []), ui?.ancestors?.[0]?.cls].join(' '))
  );
}

/** On the last page another element may be in the control's position. */
function toNextLocator(element: ElementLocator): StepLocator {
  const { fallbacks = [], ...locator } = toStepLocator(element);
  return { ...locator, fallbacks: fallbacks.filter(({ tag, xpath }) => tag || !xpath) };
}

type Draft = Omit<BrowserSkillStep, 'id'>;
type Locate = (use?: Use) => StepLocator | undefined;
/** Adds a value that each run asks for, and returns its unique name. */
type AddParameter = (stem: string, definition: ParamDefinition) => string;

function compileStep(step: RecordedStep, locate: Locate, addParameter: AddParameter): Draft | undefined {
  const { type, element, nodeAction } = step;
  const name = nameOf(element, step.ui, type === 'input');
  switch (type) {
    case 'navigate':
      return { action: 'navigate', intent: `打开${step.title ? `「${step.title}」` : '网页'}`, url: step.url };
    case 'tab':
      return { action: 'tab', intent: '等待新标签页', command: 'wait-new' };
    case 'input': {
      const isSecret = step.valueSource?.kind === 'secret';
      const label = name || '密码';
      const value = isSecret ? `{{${addParameter('password', { type: 'string', secret: true, label, description: label })}}}` : step.value;
      return { action: 'input', intent: `在「${name || '输入框'}」填入内容`, locator: locate('fill'), value };
    }
    case 'select': {
      const { value, optionText } = step;
      return {
        action: 'select',
        intent: `在「${name || '下拉框'}」选择「${optionText || value}」`,
        locator: locate('fill'),
        value,
        optionText,
      };
    }
    case 'upload': {
      const multiple = element?.multiple === true;
      const parameter = addParameter('filePath', { type: 'file', multiple, description: name || '上传文件' });
      const source = { mode: 'parameter', parameter, multiple };
      return { action: 'upload', intent: `上传文件${name && `到「${name}」`}`, locator: locate(), source };
    }
    case 'download':
      return { action: 'download', intent: `下载文件${name && `「${name}」`}`, locator: locate() };
    case 'scroll':
      return { action: 'scroll', intent: '滚动页面', scrollMode: 'position', to: step.to };
    case 'drag': {
      const [from, to] = [step.from, step.to].map(place => toStepLocator(place as ElementLocator));
      return { action: 'drag', intent: `拖拽「${nameOf(step.from as ElementLocator)}」`, locator: from, targetLocator: to };
    }
    case 'key': {
      const { key, metaKey, ctrlKey, altKey, shiftKey } = step;
      return { action: 'key', intent: `按下 ${key}`, key, metaKey, ctrlKey, altKey, shiftKey, locator: locate('fill') };
    }
    case 'visualClick':
      return { action: 'visualClick', intent: '点击画面位置', locator: locate(), point: step.point };
    case 'click':
      return nodeAction && nodeAction !== 'click' ? compileNode(step, nodeAction as StepAction, locate) : compileClick(step, name, locate);
    default:
      return undefined;
  }
}

/** A click on a checkbox compiles to its new state, so that a replay doesn't untick a box that is already ticked. */
function compileClick({ element, nodeAction }: RecordedStep, elementName: string, locate: Locate): Draft {
  const wantChecked = element ? stateAfterClick(element, nodeAction === 'click') : undefined;
  const locator = locate();
  const name = elementName || shortName(element?.text || element?.domText);
  return {
    action: 'click',
    intent: wantChecked === undefined ? `点击「${name || '元素'}」` : `${wantChecked ? '勾选' : '取消勾选'}「${name || '选项'}」`,
    locator: wantChecked === undefined ? locator : { ...locator, toggle: true, wantChecked },
  };
}

/** A click that was named in the menu is recorded after it took effect. Of the others, only a native input has changed by then. */
function stateAfterClick({ tag, type, role, checked, checkedAfter }: ElementLocator, isRecordedAfter: boolean): boolean | undefined {
  if (tag === 'input') return type === 'checkbox' || type === 'radio' ? checkedAfter : undefined;
  if (typeof checked !== 'boolean') return undefined;
  if (isRecordedAfter) return tag === 'label' || /^(checkbox|radio|switch)$/.test(role) ? checked : undefined;
  if (role === 'radio') return true;
  if (role === 'checkbox' || role === 'switch') return !checked;
  return tag === 'label' && !checked ? true : undefined;
}

/** Without a file, collected data would stay in the run's variables, where the user never sees it. */
const toFile = (outputFormat: string, fileName: string) => ({
  outputMode: 'file',
  outputFormat,
  fileName,
  destination: { mode: 'downloads', collision: 'rename' },
});

/** Compiles a node chosen in the node menu. Settings that the recording lacks are set in the editor. */
function compileNode(step: RecordedStep, action: StepAction, locate: Locate): Draft {
  const { element, selectionText = '', region, nodeLabel, sourceMode } = step;
  const text = selectionText || element?.text || '';
  const name = nameOf(element, step.ui) || selectionText.slice(0, 20);
  const draft: Draft = { action, intent: name ? `${nodeLabel ?? action}「${name}」` : (nodeLabel ?? action) };
  const place = () => ({ ...locate('read'), ...(region && { region }) });
  switch (action) {
    case 'check':
      return { ...draft, locator: locate(), checked: element?.checked !== false };
    case 'hover':
      return { ...draft, locator: locate(), durationMs: step.durationMs ?? 2000 };
    case 'extract':
      return sourceMode === 'page'
        ? { ...draft, intent: nodeLabel, sourceMode, into: 'pageData' }
        : {
            ...draft,
            sourceMode: 'selection',
            locator: place(),
            into: 'extracted',
            collectInto: 'collected',
            ...toFile('txt', '网页采集结果'),
          };
    case 'extractRecord':
      // The current content would be a poor field name.
      return {
        ...draft,
        fields: [{ name: element?.labelText.trim() || step.ui?.caption || '字段1', locator: place() }],
        into: 'currentRecord',
        collectInto: 'collectedRecords',
        ...toFile('csv', '网页结构化采集结果'),
      };
    case 'verify':
      return text ? { ...draft, assertion: 'textContains', expectText: text } : { ...draft, assertion: 'elementExists', locator: locate() };
    case 'waitFor':
      return { ...draft, condition: text ? { text, operator: 'contains' } : { locator: locate() } };
    case 'wait':
      return { ...draft, intent: '等待', mode: 'fixed', durationMs: 1000 };
    case 'navigate':
      return {
        ...draft,
        ...(element?.href && URL.canParse(element.href, step.url) ? { url: new URL(element.href, step.url).href } : { locator: locate() }),
      };
    case 'if':
    case 'while':
      return { ...draft, condition: { locator: locate() }, body: [] };
    case 'forEach':
      return { ...draft, over: { css: step.ui?.item?.sel || element?.cssSelector || '' }, body: [] };
    case 'scroll':
      return { ...draft, scrollMode: 'element', locator: locate() };
    case 'key':
      return { ...draft, key: 'Enter', locator: locate() };
    case 'tab':
      return { ...draft, command: 'wait-new' };
    case 'browser':
      return { ...draft, command: 'refresh' };
    case 'script':
      return { ...draft, intent: nodeLabel, code: '' };
    default:
      return { ...draft, locator: locate() };
  }
}

/** A short display name for a step's target. */
function nameOf(element: ElementLocator | null | undefined, ui?: RecordedStep['ui'], isTypedInto = false): string {
  if (!element) return '';
  const { text, domText, ariaLabel, placeholder, labelText, title, alt } = element;
  const ofField = () => shownNameOf(element, ui) || (isTypedInto && element.name) || placeholder;
  return shortName(isTypedInto || isField(element) ? ofField() : text || domText || ariaLabel || title || alt || labelText || ui?.caption);
}

const shortName = (name = '') =>
  name
    .replace(/[\s\u200b]+/g, ' ')
    .trim()
    .slice(0, 20);
