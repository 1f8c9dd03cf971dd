import type { BridgeApi } from '../../common/bridge/contract';
import type { elementPickerPage, PickerMode } from '../../common/browser/elementPicker';
import type { createPickBoxes } from '../overlay/pickBoxes';
import type { createOutline } from './outline';
import type { createRegionDrag } from './region';

const MODE_MESSAGE = '__qiwu_element_picker_mode__';

const regionTexts: Record<'browsing' | 'selecting', Omit<PickerMode, 'selecting'>> = {
  browsing: { title: '浏览网页', helper: '到达目标页面后，点击“开始框选”选择数据区域', modeButton: '开始框选' },
  selecting: { title: '框选采集区域', helper: '按住鼠标拖动，框住需要一次采集的全部内容', modeButton: '浏览页面' },
};
const auxiliaryTexts = { title: '选择辅助元素', helper: '请点击与目标同一行、同一列或附近的唯一文字或字段' };

interface Options {
  api: BridgeApi<typeof elementPickerPage>;
  isRegionMode: boolean;
  outline: ReturnType<typeof createOutline>;
  boxes: ReturnType<typeof createPickBoxes>;
  region: ReturnType<typeof createRegionDrag>;
}

/** Whether the pointer operates the page or picks in it: a target, or an auxiliary element for one. All frames of the page share it. */
export function createPickMode({ api, isRegionMode, outline, boxes, region }: Options) {
  const isTop = window.top === window;
  let selecting = false;
  /** The target for which an auxiliary element is picked. */
  let operated: Element | undefined;

  function modeTexts(): Omit<PickerMode, 'selecting'> {
    if (operated) return auxiliaryTexts;
    return isRegionMode ? regionTexts[selecting ? 'selecting' : 'browsing'] : {};
  }

  function setSelecting(next: boolean) {
    selecting = next;
    outline.unhighlight();
    if (selecting && operated?.isConnected) boxes.showAuxiliarySelection(operated);
    else boxes.closeAuxiliarySelection();
    region.drop();
    if (isTop) api.modeChanged({ selecting, ...modeTexts() });
    for (let index = 0; index < window.length; index++) window[index].postMessage({ type: MODE_MESSAGE, selecting }, '*');
  }

  return {
    isSelecting: () => selecting,
    isSelectingAuxiliary: () => operated !== undefined,
    selectAuxiliary(target: Element) {
      operated = target;
      setSelecting(true);
    },
    /** Lets the user operate the page. */
    browse() {
      operated = undefined;
      setSelecting(false);
    },
    /** Leaves the selection modes without notifying the main process. */
    endSelecting() {
      selecting = false;
      operated = undefined;
      outline.unhighlight();
      boxes.closeAuxiliarySelection();
    },
    /** Marks what a click would pick. */
    onHover(element: Element | null) {
      if (!operated) return element ? outline.highlight(element) : outline.unhighlight();
      const isPage = element === document.body || element === document.documentElement || element === operated;
      boxes.highlightAuxiliaryCandidate(isPage ? undefined : (element ?? undefined));
    },
    /** Follows the toolbar or, in a frame, the page around it. */
    follow() {
      if (isTop) {
        api.onSetMode(next => setSelecting(Boolean(next)));
        return setSelecting(false);
      }
      window.addEventListener('message', ({ source, data }) => {
        if (source === window.parent && data?.type === MODE_MESSAGE) setSelecting(Boolean(data.selecting));
      });
    },
  };
}
