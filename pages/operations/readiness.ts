import type { LoaderDescription, LoadingBaseline } from '../../common/locator';
import type { LoaderState, LoadingState, PageOperations, ReadinessSnapshot } from '../../common/skill/pageOperations';
import { describeLoader, isVisible, queryAll, tagOf, visibleLoaders } from '../locator';
import { candidates, candidatesOfAnyForm, isCovered } from './candidates';
import { topDialog } from './dialogs';
import { renderedText } from './meaning';
import { rootFor } from './target';

type Baseline = LoadingBaseline | LoadingState | null | undefined;

const busyClass = /(^|\s)(ant-spin-spinning|el-loading-mask|van-loading)(\s|$)/i;
const loadingWord = /(^|[-_\s])(loading|spinner|spin)([-_\s]|$)/i;

/** Whether an indicator is more than a container whose class merely says "loading". */
function isMeaningful(element: Element, area: number, overlay: boolean): boolean {
  const classes = element.getAttribute('class') ?? '';
  if (element.getAttribute('aria-busy') === 'true' || element.getAttribute('role') === 'progressbar' || busyClass.test(classes))
    return overlay || area >= 1200;
  if (/skeleton/i.test(classes)) return area >= 4000;
  return loadingWord.test(classes) && overlay && area >= 4000;
}

function isNew({ signature, rect }: LoaderDescription, baseline: Baseline): boolean {
  const known = Array.isArray(baseline?.loaders) ? baseline.loaders.filter(loader => loader?.signature === signature) : [];
  const differs = (side: keyof typeof rect, by: number, old?: Partial<typeof rect>) => Math.abs((old?.[side] ?? 0) - rect[side]) > by;
  return known.every(
    ({ rect: old }) => differs('x', 4, old) || differs('y', 4, old) || differs('width', 8, old) || differs('height', 8, old),
  );
}

export function collectLoadingState(target?: Element | null, scope?: Element | null, baseline?: Baseline): LoadingState {
  const targetBox = target?.getBoundingClientRect();
  const scopeBox = scope?.getBoundingClientRect() ?? targetBox;
  const x = targetBox ? Math.round(targetBox.left + targetBox.width / 2) : -1;
  const y = targetBox ? Math.round(targetBox.top + targetBox.height / 2) : -1;
  const blocksTarget = (loader: Element, overlay: boolean) => {
    if (!target) return false;
    try {
      const hit = document.elementFromPoint(x, y);
      return !!hit && loader.contains(hit) && !target.contains(hit);
    } catch {
      return overlay;
    }
  };
  const loaders: LoaderState[] = [];
  for (const element of visibleLoaders()) {
    if (loaders.length === 24) break;
    if (!isVisible(element)) continue;
    const box = element.getBoundingClientRect();
    const overlay = ['fixed', 'absolute'].includes(getComputedStyle(element).position);
    if (!isMeaningful(element, box.width * box.height, overlay)) continue;
    const coversTarget = x >= box.left && x <= box.right && y >= box.top && y <= box.bottom;
    const inScope =
      !!scopeBox && box.left < scopeBox.right && box.right > scopeBox.left && box.top < scopeBox.bottom && box.bottom > scopeBox.top;
    loaders.push({
      ...describeLoader(element),
      meaningful: true,
      overlay,
      coversTarget,
      inScope,
      hitBlocksTarget: coversTarget && blocksTarget(element, overlay),
    });
  }
  const relevant = loaders.filter(loader => loader.hitBlocksTarget || (baseline && loader.inScope && isNew(loader, baseline)));
  return {
    readyState: document.readyState,
    loaders,
    relevantCount: relevant.length,
    targetBlocked: loaders.some(loader => loader.hitBlocksTarget),
    busy: relevant.length > 0,
  };
}

/** The region whose loading state matters for a target. */
function scopeForTarget(target?: Element): Element | undefined {
  return (
    target?.closest('[role="dialog"], [role="alertdialog"], form, table, [role="grid"], [role="list"], section, main') ??
    target?.parentElement ??
    target
  );
}

export function loadingAround(target?: Element, baseline?: Baseline) {
  const loading = collectLoadingState(target, scopeForTarget(target), baseline);
  return { loading, busy: document.readyState === 'loading' || loading.busy };
}

function signatureOf(element: Element): string {
  const { x, y, width, height } = element.getBoundingClientRect();
  return [
    tagOf(element),
    renderedText(element).slice(0, 80),
    ...[x, y, width, height].map(Math.round),
    isDisabled(element) ? 'disabled' : 'enabled',
  ].join(':');
}

const isOff = (element: Element) =>
  (element as HTMLButtonElement).disabled === true || element.matches(':disabled, [aria-disabled="true"]');

/** Whether the page lets nobody use an element, or what a click on it would use: it can be the label of a field, or around a button or inside it. */
export function isDisabled(element: Element): boolean {
  const used = element.closest('a, button, label');
  const field = (used as HTMLLabelElement | null)?.control;
  if ([element, used, field].some(one => one && isOff(one))) return true;
  const inner = queryAll(element, 'button:disabled, [aria-disabled="true"]');
  return inner.some(one => renderedText(one) !== '' && renderedText(one) === renderedText(element));
}

export function readinessSnapshot(operation: PageOperations['targetState'][0]): ReadinessSnapshot {
  const { locator, loadingBaseline: baseline, anyForm } = operation;
  const dialog = topDialog();
  const root = rootFor(operation);
  const all = root ? (anyForm ? candidatesOfAnyForm : candidates)(locator ?? {}, root) : [];
  // The caption of a disabled button is an element of its own, which looks ready.
  const found = all.filter(element => !isDisabled(element));
  return {
    status: 'ok',
    count: found.length,
    covered: all.length === 0 && locator?.scope === 'loopItem' && root !== undefined && isCovered(locator, root),
    ...loadingAround(found[0], baseline),
    readyState: document.readyState,
    url: location.href,
    targetSignature: found.slice(0, 3).map(signatureOf).join('|'),
    dialogPresent: !!dialog,
    dialogSignature: dialog ? renderedText(dialog).slice(0, 240) : '',
  };
}
