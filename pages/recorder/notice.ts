import { draw, type Layer, type Layers } from '../overlay/layers';

const shownMs = 10_000;

export const notRecordable = '网页的这个部分无法录制，刚才的操作不会写进技能';

const ifItOpensMore = '如果它打开的是弹窗，请打开节点标注，重新点它并选择“点击”';
/** Nothing happens in the page when such a step is recorded. */
const heldBack = {
  upload: `已记为“上传文件”，执行时再选文件。接着演示后面的步骤：变灰的“提交”等按钮照常点，也会记下来。${ifItOpensMore}`,
  download: `已记为“下载文件”，执行时才下载。${ifItOpensMore}`,
};

/** Tells the user, in the frame in which it happened, why the page did not react or an action was not recorded. */
export function createNotice(layers: Layers) {
  let layer: Layer | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let awaitsFile = false;

  function hide() {
    clearTimeout(timer);
    layer?.remove();
    layer = undefined;
  }
  function show(text: string) {
    if (layer?.root.textContent !== text) {
      hide();
      // Above the recording bar.
      layer = layers.add({ id: '__qiwu_rec_notice', css, place: { right: '16px', bottom: '72px' } });
      layer.root.append(draw('div', { className: 'notice', role: 'alert' }, text));
    }
    clearTimeout(timer);
    timer = setTimeout(hide, shownMs);
  }
  return {
    hide,
    show,
    /** An upload or download has been recorded, and the page doesn't get it. */
    showHeldBack(type: keyof typeof heldBack) {
      awaitsFile ||= type === 'upload';
      show(heldBack[type]);
    },
    /** Whether the page lacks a file that only a run provides. Its buttons may stay disabled until then. */
    awaitsFile: () => awaitsFile,
  };
}
export type Notice = ReturnType<typeof createNotice>;

const css = `
.notice { max-width: min(420px, calc(100vw - 32px)); padding: 10px 16px; border-radius: 10px; background: #fff7e8; color: #d25f00;
  border: 1px solid #ffcf8b; box-shadow: 0 6px 24px rgb(0 0 0 / .18); }
`;
