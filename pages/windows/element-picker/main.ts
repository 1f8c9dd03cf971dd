// The toolbar above the page in which an element is picked.
import '../../toolbar.css';
import './styles.css';
import type { BridgeApi } from '../../../common/bridge/contract';
import type { elementPickerHost, PickerMode } from '../../../common/browser/elementPicker';
import { element } from '../elements';

const { qiwuElementPickerHost: picker } = window as unknown as { qiwuElementPickerHost: BridgeApi<typeof elementPickerHost> };

const texts = {
  browsing: { title: '浏览网页', helper: '现在可正常操作网页；到达目标页面后再开始选择', modeButton: '选择操作元素' },
  selecting: { title: '选择网页元素', helper: '移动鼠标查看目标，按下鼠标即可回填定位信息，不会执行网页操作', modeButton: '浏览页面' },
};
/**
 * The mode last reported. The mode button asks for its opposite.
 */
let selecting = false;

/** The page reports its mode and the texts for it. */
function show({ selecting: isSelecting, title, helper, modeButton }: PickerMode) {
  // A missing value counts as browsing, which lets `show` accept an empty object.
  selecting = isSelecting === true;
  const defaults = texts[selecting ? 'selecting' : 'browsing'];
  // An empty text is replaced by the default too, not just a missing one.
  element('picker-title').textContent = title || defaults.title;
  element('picker-helper').textContent = element('picker-helper').title = helper || defaults.helper;
  element('picker-mode').textContent = modeButton || defaults.modeButton;
}

// This asks for the other mode without changing `selecting`; the flag and the texts change when
// `show` receives a state.
element('picker-mode').onclick = () => picker.setMode(!selecting);
element('picker-cancel').onclick = () => picker.cancel();
window.addEventListener('keydown', ({ key }) => {
  if (key === 'Escape') picker.cancel();
});
picker.onState(show);
// Fills the toolbar with the browsing texts until the first state arrives.
show({});
