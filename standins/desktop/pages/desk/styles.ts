/**
 * Styles the whole tab as one string, which is put into a style element at the start. The scripts
 * rely on some rules. The desktop's transform origin is its top left corner, as fitTab's offsets
 * assume. The hidden rule needs its !important, or the grid display of #ended would keep it
 * visible. The typing field is transparent rather than hidden, because a hidden field can't take
 * the focus. Disabling touch actions keeps pointer moves coming during a touch. The desktop's
 * transform confines the strip's high z-index, so dialogs with only 2 still cover it.
 */
export const styles = `
* { box-sizing: border-box; }
html, body { margin: 0; height: 100%; overflow: hidden; background: #20242c; }
body, button, input { font: 13px/1.5 system-ui, "Noto Sans CJK SC", "Microsoft YaHei", sans-serif; color: #24262b; }
[hidden] { display: none !important; }
button { cursor: default; }
#desktop { position: absolute; transform-origin: 0 0; overflow: hidden; background: linear-gradient(160deg, #47566e, #2c3442); }
#ended { position: fixed; inset: 0; z-index: 3; display: grid; place-items: center; background: #20242cd0; color: #fff; font-size: 16px; }
.typing { position: fixed; width: 1px; height: 20px; padding: 0; border: 0; outline: 0; opacity: 0; resize: none; z-index: 0; pointer-events: none; }

.window { position: absolute; left: 0; top: 0; display: flex; flex-direction: column; box-shadow: 0 6px 24px #0005, 0 0 0 1px #0002; }
.window.focused { box-shadow: 0 12px 40px #0007, 0 0 0 1px #0003; }
.window.rounded, .window.rounded .content { border-radius: 8px; }
.window.rounded header:not([hidden]) + .content { border-radius: 0 0 8px 8px; }
.window header { flex: none; display: flex; align-items: center; padding-left: 12px; background: #e9eaee; border-radius: 8px 8px 0 0; user-select: none; }
.window header span { flex: 1; overflow: hidden; white-space: nowrap; text-overflow: ellipsis; color: #777; }
.window.focused header span { color: #24262b; }
.window header button { width: 42px; height: 100%; border: 0; background: none; }
.window header button:hover { background: #0001; }
.window header .close:hover { background: #e0443e; color: #fff; }
.window .content { position: relative; flex: 1; overflow: hidden; }
.page { position: absolute; display: block; touch-action: none; }
.edge { position: absolute; z-index: 1; touch-action: none; }
.fixed .edge { display: none; }
.n, .s { left: 6px; right: 6px; height: 6px; cursor: ns-resize; } .n { top: -3px; } .s { bottom: -3px; }
.w, .e { top: 6px; bottom: 6px; width: 6px; cursor: ew-resize; } .w { left: -3px; } .e { right: -3px; }
.nw, .ne, .sw, .se { width: 10px; height: 10px; }
.nw { left: -4px; top: -4px; cursor: nwse-resize; } .se { right: -4px; bottom: -4px; cursor: nwse-resize; }
.ne { right: -4px; top: -4px; cursor: nesw-resize; } .sw { left: -4px; bottom: -4px; cursor: nesw-resize; }

.strip { position: absolute; left: 0; right: 0; bottom: 0; z-index: 10000; background: #1b1f27e0; }
.strip nav { display: flex; gap: 4px; height: 100%; padding: 5px 8px; max-width: 80%; }
.strip nav button { max-width: 180px; padding: 0 12px; border: 0; border-radius: 4px; overflow: hidden; white-space: nowrap; text-overflow: ellipsis; background: #ffffff14; color: #fff; }
.strip nav .focused { background: #ffffff38; }
.icons button { position: absolute; top: 0; padding: 8px 6px; border: 0; background: none; color: #fff; }
.icons button:hover { background: #ffffff1c; }
.icons img { width: 100%; height: 100%; object-fit: contain; }
aside { position: absolute; right: 12px; z-index: 10001; display: flex; flex-direction: column; gap: 8px; width: 320px; }
article { position: relative; padding: 12px 32px 12px 16px; border-radius: 8px; background: #fff; box-shadow: 0 6px 24px #0005; }
article p { margin: 4px 0 0; white-space: pre-wrap; color: #555; }
article button { position: absolute; right: 8px; top: 8px; border: 0; background: none; }

.choices { position: fixed; z-index: 2; margin: 0; padding: 4px; max-height: 60vh; overflow: auto; border-radius: 6px; background: #fff; box-shadow: 0 6px 24px #0005; }
.choices button { display: block; width: 100%; padding: 4px 12px; border: 0; border-radius: 4px; background: none; text-align: left; white-space: nowrap; }
.choices button:hover, .choices .selected { background: #e8eefc; }

.shade { position: fixed; inset: 0; z-index: 2; display: grid; place-items: center; background: #0005; }
dialog { position: static; width: min(480px, 92vw); padding: 20px 24px; border: 0; border-radius: 10px; box-shadow: 0 12px 48px #0008; }
dialog.files { width: min(760px, 94vw); }
dialog h1 { margin: 0 0 12px; font-size: 16px; }
dialog pre { margin: 0; white-space: pre-wrap; font: inherit; color: #666; }
dialog footer { display: flex; justify-content: flex-end; gap: 8px; margin-top: 20px; }
dialog button { padding: 5px 16px; border: 1px solid #ccd; border-radius: 6px; background: #fff; }
dialog button.default { border-color: #2f6fec; background: #2f6fec; color: #fff; }
dialog button:disabled { opacity: .45; }
dialog input:not([type=checkbox]) { width: 100%; padding: 6px 10px; border: 1px solid #ccd; border-radius: 6px; }
dialog main { display: flex; height: 46vh; margin: 10px 0; border: 1px solid #dde; border-radius: 6px; }
dialog nav { flex: none; width: 130px; padding: 6px; border-right: 1px solid #dde; background: #f7f8fa; }
dialog nav button { width: 100%; border: 0; background: none; text-align: left; }
dialog ul { flex: 1; margin: 0; padding: 4px; overflow: auto; list-style: none; }
dialog li { display: flex; gap: 12px; padding: 4px 10px; border-radius: 4px; user-select: none; }
dialog li span { flex: 1; overflow: hidden; text-overflow: ellipsis; white-space: nowrap; }
dialog li.folder span::before { content: "📁 "; }
dialog li.file span::before { content: "📄 "; }
dialog li time { color: #999; }
dialog li.chosen { background: #dbe6fd; }
`;
