import { createLayer, draw } from '../overlay/layers';

const CHECKING_HOST_ID = '__qiwu_element_picker_checking__';
/** A page that isn't being painted must not block the pick. */
const maxPaintMs = 250;

/** Shows that a pick is being analysed; returns the function that removes the message. */
export function showChecking(): () => void {
  document.getElementById(CHECKING_HOST_ID)?.remove();
  // Let pointer events through: the analysis hit-tests the page's elements.
  const layer = createLayer({
    id: CHECKING_HOST_ID,
    css,
    closed: true,
    isPicture: true,
    place: { inset: '0', 'z-index': '2147483647' },
  });
  layer.root.append(
    draw(
      'div',
      { className: 'mask' },
      draw('p', { role: 'status', ariaLive: 'polite' }, draw('i', { ariaHidden: 'true' }), '正在检查相同元素'),
    ),
  );
  return layer.remove;
}

/** Resolves once the pending changes have been painted. */
export const waitForCheckingPaint = () =>
  new Promise<void>(done => {
    setTimeout(done, maxPaintMs);
    requestAnimationFrame(() => setTimeout(done));
  });

const css = `
.mask { position: absolute; inset: 0; display: grid; place-items: center; background: rgb(29 33 41 / .35); }
p { display: flex; align-items: center; gap: 10px; margin: 0; padding: 14px 22px; border-radius: 12px; background: #fff; font-size: 14px;
  box-shadow: 0 12px 36px rgb(29 33 41 / .22); }
i { width: 16px; height: 16px; border: 2px solid #ff7d00; border-right-color: transparent; border-radius: 50%;
  animation: turn .72s linear infinite; }
@keyframes turn { to { transform: rotate(1turn); } }
@media (prefers-reduced-motion: reduce) { i { animation: none; } }
`;
