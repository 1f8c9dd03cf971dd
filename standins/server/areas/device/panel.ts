/** The operator page's device panel: confirm codes, see devices, send them any message and watch their responses. */
export function devicePanel(): string {
  // The source of these function declarations becomes the page's script, so they may refer only to each other.
  const parts = [
    make,
    button,
    postJson,
    createLog,
    createReporter,
    createWishRow,
    createMessageEditor,
    codeRow,
    deviceCard,
    createDeviceList,
  ];
  return `<style>
#device .row{display:flex;gap:8px;align-items:center;flex-wrap:wrap;margin:6px 0}#device .row>input{flex:1;min-width:280px}#device summary{cursor:pointer;margin:10px 0 4px}#device textarea{font:13px/1.5 ui-monospace,monospace;min-height:130px}
#device .dot{width:10px;height:10px;border-radius:50%;background:#c9bfb8}#device .dot.on{background:#3a9b5c}
#device .device{border:1px solid var(--line);border-radius:10px;padding:8px 12px;margin:6px 0;cursor:pointer}#device .device.chosen{border-color:var(--accent);background:#fdf8f5}
#device .log{background:#f7f2ee;border-radius:10px;padding:8px 12px;height:380px;overflow:auto;font-size:14px}
#device .log>div{white-space:pre-wrap;overflow-wrap:anywhere;margin:3px 0}#device .log img{max-width:100%;max-height:240px;display:block;margin:6px 0;border:1px solid var(--line)}
#device .to{color:var(--accent)}#device .result{background:#e6f3ea;border-radius:6px;padding:4px 8px}#device .error{background:#fbe7e3;border-radius:6px;padding:4px 8px}
</style><div id="device"></div><script>(() => {${parts.join('\n')};
(${runDevicePanel})(document.getElementById('device'))})()</script>`;
}

interface Shown {
  id: string;
  name: string;
  userId: string;
  online: boolean;
  answered: number;
  ready?: { clientVersion: string; capabilities: string[]; safeDirs: string[] };
}
interface State {
  accounts: { id: string; displayName: string }[];
  codes: { id: string; deviceName: string }[];
  devices: Shown[];
}
type Fields = Record<string, unknown>;

type Log = ReturnType<typeof createLog>;
type Post = (path: string, body: unknown) => Promise<void>;
type Send = (message: Fields) => Promise<void>;

function runDevicePanel(root: HTMLElement) {
  const log = createLog();
  const report = createReporter(log);
  const post: Post = (path, body) => postJson(path, body, log);
  const list = createDeviceList(post);
  const send: Send = message => post('send', { deviceId: list.chosen(), message });
  /** The tasks without a response, with their device. */
  const running = new Map<string, string>();

  /** Stops the most recently started task; without an id the computer stops its current one. */
  function stop() {
    const taskId = [...running.keys()].findLast(id => running.get(id) === list.chosen());
    void send({ type: 'stop', taskId });
  }

  const wish = createWishRow(send, stop);
  root.append(list.codes, list.devices, wish.element, log.element, createMessageEditor(send, wish.conversationId, log));

  const states: Record<string, string> = { online: '上线', offline: '离线', bound: '已绑定', revoked: '已解除绑定', code: '有新的绑定码' };
  const events = new EventSource('/operator/device/events');
  events.onopen = () => {
    log.element.replaceChildren();
    running.clear();
  };
  events.onmessage = ({ data }) => {
    const { direction, message, deviceId } = JSON.parse(data);
    if (direction === 'to' && message.type === 'execute') running.set(message.taskId, deviceId);
    if (message.type === 'result' || message.type === 'error') running.delete(message.taskId);
    if (direction === 'to') log.say('to', `→ ${typeof message.task === 'string' ? message.task : JSON.stringify(message)}`);
    else if (direction === 'from') report(message);
    else log.say('soft', `${list.nameOf(deviceId) ?? '电脑'}：${states[message.type] ?? message.type}`);
    if (direction === 'state' || message.type === 'ready' || message.type === 'result') list.refresh();
  };
  list.refresh();
}

function make<Tag extends keyof HTMLElementTagNameMap>(tag: Tag, fields: object = {}, ...children: (Node | string)[]) {
  const element = Object.assign(document.createElement(tag), fields);
  element.append(...children);
  return element;
}

function button(label: string, onclick: () => void, className = 'quiet') {
  return make('button', { type: 'button', onclick, className }, label);
}

async function postJson(path: string, body: unknown, log: Log) {
  const answer = await fetch(`/operator/device/${path}`, {
    method: 'POST',
    headers: { 'content-type': 'application/json' },
    body: JSON.stringify(body),
  });
  const value = await answer.json();
  if (!answer.ok) log.say('error', value.error);
}

/** The line in which a task is typed, as a new conversation or a follow-up. */
function createWishRow(send: Send, stop: () => void) {
  let conversationId = '';
  const wish = make('input', { placeholder: '想让电脑做什么？例如：写一个文件 你好.txt，然后列出文件夹', ariaLabel: '任务' });

  function sendWish(isFollowUp: boolean) {
    if (!wish.value.trim()) return wish.focus();
    if (!isFollowUp || !conversationId) conversationId = `c-${Date.now()}`;
    void send({ type: 'execute', task: wish.value.trim(), conversationId });
    wish.value = '';
  }
  wish.onkeydown = event => {
    if (event.key === 'Enter' && !event.isComposing) sendWish(false);
  };

  const buttons = [button('新任务', () => sendWish(false), ''), button('追问', () => sendWish(true)), button('停止', stop)];
  return { element: make('div', { className: 'row' }, wish, ...buttons), conversationId: () => conversationId };
}

/** Any other message, written as JSON. */
function createMessageEditor(send: Send, conversationId: () => string, log: Log) {
  const editor = make('textarea', { spellcheck: false, ariaLabel: '消息' });
  const file = make('input', { type: 'file', hidden: true });
  const presets = make('div', { className: 'row' });

  /** Templates for other messages, to be edited before sending. */
  const starts: [string, () => Fields][] = [
    ['截图', () => ({ type: 'screenshot', hint: '' })],
    ['打开网页', () => ({ type: 'navigate', url: 'https://example.com', newTab: true })],
    ['浏览器任务', () => ({ type: 'execute', channel: 'browser', task: '找到最便宜的一种，放进购物车', conversationId: conversationId() })],
    ['读取网页', () => ({ type: 'scrape', payload: { url: 'https://example.com' } })],
    ['取回文件', () => ({ type: 'capture_file', path: '~/便签.txt' })],
  ];
  const show = (message: Fields) => {
    editor.value = JSON.stringify(message, null, 2);
  };
  for (const [label, start] of starts) presets.append(button(label, () => show(start())));
  presets.append(button('发送文件…', () => file.click()));
  file.onchange = async () => {
    const [picked] = file.files ?? [];
    if (!picked) return;
    const query = new URLSearchParams({ name: picked.name, type: picked.type });
    const headers = { 'content-type': 'application/octet-stream' };
    const stored = await (await fetch(`/operator/device/file?${query}`, { method: 'POST', headers, body: picked })).json();
    show({ type: 'download_file', fileUrl: stored.url, fileName: picked.name });
    file.value = '';
  };
  function sendEdited() {
    try {
      void send(JSON.parse(editor.value));
    } catch {
      log.say('error', '消息不是有效的 JSON');
    }
  }

  show(starts[0][1]());
  return make('details', {}, make('summary', {}, '其他消息'), presets, editor, file, button('发送消息', sendEdited, ''));
}

/** The open binding codes and the bound computers, of which one is chosen. */
function createDeviceList(post: Post) {
  const codes = make('div');
  const devices = make('div');
  let state: State = { accounts: [], codes: [], devices: [] };
  let chosen = '';
  let shownCodes = '';

  function choose(id: string) {
    chosen = id;
    void refresh();
  }

  async function refresh() {
    state = await (await fetch('/operator/device/state')).json();
    if (!state.devices.some(device => device.id === chosen))
      chosen = (state.devices.find(device => device.online) ?? state.devices[0])?.id ?? '';
    const openCodes = state.codes.map(code => code.id).join();
    // Redrawn only for a new code, so that an account selection in progress is not lost.
    if (openCodes !== shownCodes) codes.replaceChildren(...state.codes.map(code => codeRow(code, state, post)));
    shownCodes = openCodes;
    devices.replaceChildren(...state.devices.map(device => deviceCard(device, state, { chosen, choose, post })));
    if (!state.devices.length) devices.append(make('p', {}, '还没有绑定的电脑。在电脑上打开绑定面板，绑定码会出现在这里。'));
  }

  return { codes, devices, refresh, chosen: () => chosen, nameOf: (id: string) => state.devices.find(device => device.id === id)?.name };
}

function codeRow(code: State['codes'][number], state: State, post: Post) {
  const options = state.accounts.map(account => make('option', { value: account.id }, account.displayName));
  const account = make('select', { ariaLabel: '账号' }, ...options);
  const confirm = button('确认绑定', () => post('confirm', { code: code.id, userId: account.value }), '');
  return make('div', { className: 'row' }, `“${code.deviceName}”请求绑定，绑定码 ${code.id}`, account, confirm);
}

function deviceCard(device: Shown, state: State, { chosen, choose, post }: { chosen: string; choose(id: string): void; post: Post }) {
  const owner = state.accounts.find(account => account.id === device.userId)?.displayName ?? device.userId;
  const details = device.ready
    ? `版本 ${device.ready.clientVersion} · ${device.ready.capabilities.length} 项能力 · 安全目录 ${device.ready.safeDirs.join('、') || '无'}`
    : '';
  const line = make(
    'div',
    { className: 'row' },
    make('span', { className: device.online ? 'dot on' : 'dot' }),
    make('b', {}, device.name),
    `${owner} · ${device.online ? '在线' : '离线'} · 已完成 ${device.answered} 项`,
    button('解除绑定', () => post('revoke', { deviceId: device.id })),
  );
  const className = device.id === chosen ? 'device chosen' : 'device';
  return make('div', { className, onclick: () => choose(device.id) }, line, make('small', {}, details));
}

function createLog() {
  const log = make('div', { className: 'log' });

  function say(className: string, ...content: (Node | string)[]) {
    const atEnd = log.scrollTop + log.clientHeight > log.scrollHeight - 30;
    const line = make('div', { className }, ...content);
    log.append(line);
    while (log.childElementCount > 500) log.firstElementChild?.remove();
    if (atEnd) log.scrollTop = log.scrollHeight;
    return line;
  }

  return { element: log, say };
}

/** Returns a function that writes a computer's message into the log. */
function createReporter({ element: log, say }: Log) {
  /** The log line to which chunks of the same streamed text are appended. */
  let flowing: { key: string; line: HTMLElement } | undefined;
  return (message: Fields) => {
    if (message.type === 'progress') {
      const event = message.event as Fields;
      const kind = String(event.stream ?? event.stage ?? '');
      if (kind === 'text' || kind === 'thought') {
        const key = `${message.taskId} ${kind}`;
        if (flowing?.key !== key) flowing = { key, line: say(kind === 'text' ? '' : 'soft') };
        flowing.line.append(String(event.text ?? ''));
        log.scrollTop = log.scrollHeight;
        return;
      }
      flowing = undefined;
      if (kind === 'tool_call') return say('soft', `· 使用工具 ${event.name}`);
      if (kind === 'tool_call_update' || kind === 'response_end') return;
      const { stream: _stream, stage: _stage, ...rest } = event;
      const [firstLine] = String(event.text ?? event.tabUrl ?? event.task ?? '').split('\n');
      return say('soft', `· ${kind} ${firstLine || JSON.stringify(rest)}`);
    }
    flowing = undefined;
    if (message.type === 'ready') return say('soft', '电脑报告了它的能力');
    if (message.type === 'error') return say('error', `✗ ${message.message}`);
    const data = String(message.data ?? '');
    const line = say('result', `✓ ${data}${message.repeated ? '（重复，只计一次）' : ''}`);
    const picture = /"url":"([^"]+\.(?:png|jpe?g))"/i.exec(data)?.[1];
    if (picture) line.append(make('img', { src: picture, alt: '截图' }));
  };
}
