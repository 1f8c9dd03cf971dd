// The toolbar above a task's pages: its progress, its tabs, and the buttons to pause or stop it.
import '../../toolbar.css';
import './styles.css';
import type { BridgeApi } from '../../../common/bridge/contract';
import type { ExecutionState, executionWindowBridge, RunStatus } from '../../../common/browser/executionWindow';
import { element, reasonOf } from '../elements';

const { task } = window as unknown as { task: BridgeApi<typeof executionWindowBridge> };

const labels: Record<RunStatus, string> = {
  preparing: '准备中',
  running: '进行中',
  pausing: '即将暂停',
  paused: '已暂停',
  stopping: '停止中',
  success: '成功',
  failed: '失败',
  partial: '部分完成',
  stopped: '已停止',
  needs_confirmation: '待确认',
};

/**
 * Redraws the whole toolbar from one state, so the order in which states arrive is the order in
 * which they are seen. The file list alone is skipped when it hasn't changed.
 */
function show(state: ExecutionState) {
  const { status, running, index, total } = state;
  element('status').textContent = labels[status];
  element('status').dataset.status = status;
  element('name').textContent = element('name').title = state.skillName;
  element('step').textContent = element('step').title = state.stepText;
  // Success fills the bar whatever the index says. Otherwise 3 of 4 steps give 75%, an index
  // beyond the total is capped at 100%, and a total of 0 gives 0 instead of a division by zero.
  const share = status === 'success' ? 1 : total > 0 ? Math.min(1, index / total) : 0;
  element('meter').querySelector('i')!.style.width = `${share * 100}%`;

  element('debug').hidden = !state.isDebugging || !running;
  // Pause and resume never show together. While the run is preparing, pausing or stopping, pause
  // stays visible but is disabled.
  element('pause').hidden = !running || !state.canPause || status === 'paused';
  element<HTMLButtonElement>('pause').disabled = status !== 'running';
  element('resume').hidden = !running || !state.canPause || status !== 'paused';
  element('stop').hidden = !running;
  element<HTMLButtonElement>('stop').disabled = status === 'stopping';
  element('edit').hidden = !state.canEdit;
  // The editor belongs to the debug controls, so it closes when they disappear, for example at the
  // end of the run.
  if (element('debug').hidden) showVariables(false);
  showFiles(state.files);
  element('tabs').replaceChildren(...state.tabs.map(tab => tabOf(tab, state.tabs.length > 1)));
}

/**
 * The list last drawn, as JSON. It starts as an empty list, so a first state without files draws
 * nothing.
 */
let shownFiles = '[]';

function showFiles(files: ExecutionState['files']) {
  // States also arrive for other reasons than files. Redrawing for each would wipe the answer to
  // the last press and replace a button that has the focus.
  if (JSON.stringify(files) === shownFiles) return;
  shownFiles = JSON.stringify(files);
  element('files').hidden = files.length === 0;
  element('count').textContent = `产出物 ${files.length} 个`;
  const answer = (text = '') => {
    element('answer').textContent = text;
  };
  // An answer about the previous list would mislead beside the new one.
  answer();
  // Undefined for an empty list, but then the area with the button that uses it is hidden.
  const [first] = files;
  element('names').replaceChildren(
    ...files.map(({ name, path }) => {
      const button = document.createElement('button');
      button.type = 'button';
      button.className = 'line';
      button.textContent = name;
      button.title = `打开 ${name}`;
      // A reply without an error passes undefined, which becomes the default empty text and clears
      // an earlier failure.
      button.onclick = async () => answer((await task.openLocalFile(path)).error);
      return button;
    }),
  );
  element('reveal').onclick = async () => answer((await task.revealLocalFile(first.path)).error);
  element('copy').onclick = async () => {
    const { count, error } = await task.copyLocalArtifacts(files);
    answer(error || `已复制 ${count} 个文件`);
  };
}

function tabOf({ id, title, favicon, loading, active }: ExecutionState['tabs'][number], canClose: boolean) {
  const [tab, name, close] = [document.createElement('div'), document.createElement('span'), document.createElement('button')];
  tab.className = 'tab';
  tab.role = 'tab';
  tab.ariaSelected = String(active);
  tab.title = title;
  tab.onclick = () => task.activateTab(id);
  name.className = 'line';
  name.textContent = title;
  close.type = 'button';
  close.textContent = '×';
  close.ariaLabel = `关闭 ${title}`;
  close.hidden = !canClose;
  close.onclick = event => {
    // The button lies inside the tab, whose own click handler would otherwise activate the tab
    // that is being closed.
    event.stopPropagation();
    void task.closeTab(id);
  };
  // The spinner takes the icon's place while the page loads; with neither, the title stands first.
  tab.append(...(loading ? [spinner()] : favicon ? [iconOf(favicon)] : []), name, close);
  return tab;
}

function spinner() {
  const wheel = document.createElement('i');
  wheel.className = 'spinner';
  return wheel;
}
function iconOf(address: string) {
  const icon = new Image();
  icon.src = address;
  icon.alt = '';
  // An icon that can't be loaded leaves no broken picture behind.
  icon.onerror = () => icon.remove();
  return icon;
}

// ---- variables of a debugged run

const values = element<HTMLTextAreaElement>('values');

function showVariables(shows: boolean) {
  element('variables').hidden = !shows;
  element('showVariables').ariaExpanded = String(shows);
}

/**
 * Fills the editor with the run's current variables, or `{}` if there are none. On failure the old
 * text stays and the reason is shown.
 */
async function readVariables() {
  element('problem').textContent = '';
  try {
    const session = (await task.debugInspect()) as { variables?: unknown } | undefined;
    values.value = JSON.stringify(session?.variables ?? {}, null, 2);
  } catch (error) {
    element('problem').textContent = reasonOf(error);
  }
}

element('variables').onsubmit = async event => {
  event.preventDefault();
  // Parsing and sending share one `try`: text that isn't JSON is never sent, and the editor closes
  // only once the variables are accepted, so a failure keeps what was typed.
  try {
    await task.debugSetVariables(JSON.parse(values.value));
    showVariables(false);
  } catch (error) {
    element('problem').textContent = error instanceof SyntaxError ? 'JSON 格式不正确' : reasonOf(error);
  }
};

/** Shows a failure to step or continue in the area that shows the steps. */
const showFailure = (call: Promise<unknown>) =>
  call.catch(error => {
    // Stays until the next state writes its own step text.
    element('step').textContent = reasonOf(error);
  });
element('showVariables').onclick = () => {
  // Read before the area is switched, since it decides both the new visibility and whether to
  // fetch the variables.
  const opens = Boolean(element('variables').hidden);
  showVariables(opens);
  if (opens) void readVariables();
};
element('debugStep').onclick = async () => {
  await showFailure(task.debugStep());
  // Runs after a failed step too, because `showFailure` turns the rejection into a message.
  if (!element('variables').hidden) await readVariables();
};
element('debugContinue').onclick = () => {
  showVariables(false);
  void showFailure(task.debugContinue());
};
element('pause').onclick = () => task.pause();
element('resume').onclick = () => task.resume();
element('stop').onclick = () => task.stop();
element('edit').onclick = () => task.edit();

// Opening the editor or listing files changes the height of the body, and the main process has to
// learn of it. The observer also reports once at the start.
new ResizeObserver(() => task.setHeight(document.body.offsetHeight)).observe(document.body);
// Listening begins before the current state is requested, so no change falls between the two.
task.onState(show);
void task.getState().then(state => state && show(state));
