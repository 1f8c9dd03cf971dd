/*
 * Assembles the stylesheet text that the panel adopts in its shadow root. Rules for the host go
 * through `hostRule`, because the page's own rules reach that element too; the others match only
 * inside the shadow root and need no such marking. The panel switches states mainly through class
 * names, such as `open` and `expanded` on the host and the looks on the indicator, so a class
 * renamed here has to be renamed there.
 */
import { hostRule } from '../ownElement';

/**
 * `all: initial` has to stay first, since it resets everything and the declarations after it build
 * on that. Each declaration needs its closing semicolon, the last one included: `hostRule` turns
 * every semicolon into ` !important;`, so a value must not contain one either. The width leaves
 * 32px free on narrow screens: a 360px viewport gives 328px, and from 432px on the panel is 400px
 * wide.
 */
const host = `
  all: initial; position: fixed; left: 50%; bottom: 28px; z-index: 2147483647; display: none; width: min(400px, calc(100vw - 32px));
  opacity: 0; transform: translate(-50%, 20px); transition: opacity 240ms ease, transform 240ms ease;
  font: 13px/1.6 -apple-system, 'PingFang SC', 'Segoe UI', 'Microsoft YaHei UI', 'Noto Sans CJK SC', system-ui,
    'Apple Color Emoji', 'Segoe UI Emoji', 'Noto Color Emoji', sans-serif;
  color: #1f2638; text-align: left; -webkit-font-smoothing: antialiased;`;

/**
 * Opening takes two classes because a transition cannot start from `display: none`: `displayed`
 * creates the box, then `open` changes opacity and position. The history unfolds by animating its
 * grid row from 0fr to 1fr, which works without a known height but needs `min-height: 0` on the
 * list; its end spacing is made of pseudo-elements, as padding would keep the closed row from
 * shrinking to nothing. `.prompt[hidden]` is needed because the `display: block` above it would
 * otherwise defeat the attribute.
 */
export const panelStyle = `
${hostRule(':host', host)}
${hostRule(':host(.displayed)', 'display: block;')}
${hostRule(':host(.open)', 'opacity: 1; transform: translate(-50%, 0);')}
* { box-sizing: border-box; }
.background {
  position: absolute; inset: 0; border-radius: 16px;
  background: #fff; border: 1px solid rgb(110 125 175 / 22%);
  box-shadow: 0 12px 36px rgb(28 38 80 / 18%), 0 2px 8px rgb(28 38 80 / 8%);
}
.body { position: relative; display: flex; flex-direction: column; }
.history { display: grid; grid-template-rows: 0fr; transition: grid-template-rows 240ms ease; }
:host(.expanded) .history { grid-template-rows: 1fr; }
.list { min-height: 0; max-height: min(380px, 55vh); overflow-y: auto; border-radius: 16px 16px 0 0; overscroll-behavior: contain; scrollbar-width: thin; scrollbar-color: #c9d0e2 transparent; }
.list::before, .list::after { content: ''; display: block; height: 12px; }
:host(:not(.expanded)) .list { overflow: hidden; visibility: hidden; }
.card { display: flex; gap: 8px; margin: 0 12px 6px; padding: 8px 10px; border-radius: 10px; background: #f5f7fb; }
.card:last-child { margin-bottom: 0; }
.card.input { background: #eaf1ff; }
.card.output { background: #eef8f3; }
.card.question { background: #fff5e3; }
.card.observation { background: transparent; color: #6a7288; padding-block: 3px; font-size: 12px; }
.icon { flex: none; width: 18px; text-align: center; }
.content { flex: 1; min-width: 0; overflow-wrap: anywhere; white-space: pre-wrap; }
.line + .line { margin-top: 3px; }
.meta { margin-top: 2px; font-size: 11px; line-height: 1.4; color: #8a92a8; }
.header { display: flex; align-items: center; gap: 10px; min-height: 48px; padding: 8px 8px 8px 16px; cursor: pointer; user-select: none; }
:host(.expanded) .header { border-top: 1px solid rgb(110 125 175 / 16%); }
.status { flex: 1; min-width: 0; display: flex; align-items: center; gap: 10px; }
.indicator { flex: none; width: 8px; height: 8px; border-radius: 50%; background: #a6aec2; }
.indicator.thinking { background: #5b7cfa; animation: breathe 1.6s ease-in-out infinite; }
.indicator.executing { background: #7a5cf0; animation: breathe 0.9s ease-in-out infinite; }
.indicator.retrying { background: #e9a13b; animation: breathe 1.2s ease-in-out infinite; }
.indicator.completed { background: #2fa772; }
.indicator.error { background: #dd5252; }
.text { overflow: hidden; text-overflow: ellipsis; white-space: nowrap; font-weight: 500; }
.text.fade-out { opacity: 0; transform: translateY(-4px); transition: opacity 150ms ease, transform 150ms ease; }
.text.fade-in { animation: arrive 300ms ease; }
button {
  all: unset; flex: none; display: grid; place-items: center; width: 32px; height: 32px; border-radius: 8px;
  font-size: 10px; color: #6a7288; cursor: pointer; transition: background 120ms ease, color 120ms ease;
}
button:hover { background: #eef1f8; color: #1f2638; }
button:focus-visible { outline: 2px solid #5b7cfa; outline-offset: -2px; }
.stop { font-size: 12px; }
.stop.running { color: #dd5252; }
.stop.running:hover { background: #fdeeee; }
.prompt { display: block; padding: 0 12px 12px; }
.prompt[hidden] { display: none; }
input {
  all: unset; box-sizing: border-box; display: block; width: 100%; height: 38px; padding: 0 12px; border-radius: 10px;
  background: #f3f5fa; border: 1px solid transparent; font: inherit; color: inherit; cursor: text;
  text-overflow: ellipsis; transition: border-color 120ms ease, background 120ms ease;
}
input::placeholder { color: #7c849a; }
input:focus { background: #fff; border-color: #5b7cfa; }
@keyframes breathe { 50% { opacity: 0.45; transform: scale(0.8); } }
@keyframes arrive { from { opacity: 0; transform: translateY(4px); } }
@media (prefers-reduced-motion: reduce) { :host, *, *::before, *::after { animation: none !important; transition: none !important; } }
`;
