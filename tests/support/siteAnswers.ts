/*
 * Plays many small sites on one server, each under the first part of the path. `answerForm` reads
 * what was typed and finds the site: `dataForms` are pages whose script sends JSON, `postedForms`
 * are sent by the browser itself, and `framed` pages show a posted form in a frame. A few names,
 * such as `receipt` and `nextRecord`, are handled apart. `nextPerson` and `printedReceipts` belong
 * to the module, so they last from one request to the next.
 */
import type { IncomingMessage } from 'node:http';
import { setTimeout as sleep } from 'node:timers/promises';
import type { Answer } from './site';

// How business systems answer a form. Each has a page with one field, 凭证号, and a button, 保存; what is typed decides the answer: "ok|text" is
// accepted, "no|text" refused, with this text.

type Data = Record<string, never>;
/**
 * The functions run on the server and return what is sent. The strings other than `shows` and
 * `around` are source code that `dataPage` pastes into the page's click handler: `first` runs
 * before there is an answer, while `afterwards` can use `answer`, `isAccepted` and `field`.
 */
interface DataForm {
  /** What loading the records answers. */
  list: unknown;
  /**
   * Gets what follows the bar: "ok|text" gives "text", and a plain "ok" gives an empty string.
   */
  accepted(text: string): unknown;
  refused(text: string): unknown;
  /** How the page tells the two apart. It runs there. */
  isAccepted: string;
  /** How the page tells its user. */
  shows: 'colouredMessage' | 'greyMessage' | 'alert' | 'box' | 'besideForm' | 'nothing';
  /** What the page does before it sends. */
  first?: string;
  /** What it does once the site has answered, in place of emptying the form and loading the records. */
  afterwards?: string;
  /** Around the form. */
  around?: [string, string];
}

/**
 * The keys are also the first part of the address. The forms that print are added to this table
 * further down, while the module loads.
 */
const dataForms: Record<string, DataForm> = {
  code200: {
    list: { total: 1, rows: [{ no: 'A1' }], code: 200, msg: '查询成功' },
    accepted: text => ({ msg: text || '操作成功', code: 200 }),
    // The HTTP status stays 200 for a refusal, here and in the other data forms; the difference is
    // in the body.
    refused: text => ({ msg: text, code: 500 }),
    isAccepted: 'answer.code === 200',
    shows: 'colouredMessage',
  },
  longCode: {
    list: { code: 0, data: [{ no: 'A1' }], msg: '' },
    // The typed text is dropped, and for the empty `msg` the page falls back to 保存成功.
    accepted: () => ({ code: 0, data: 1024, msg: '' }),
    refused: text => ({ code: 1002003004, data: null, msg: text }),
    isAccepted: 'answer.code === 0',
    shows: 'colouredMessage',
  },
  flag: {
    list: { success: true, message: '', code: 200, result: [] },
    accepted: text => ({ success: true, message: text || '添加成功！', code: 200, result: null }),
    refused: text => ({ success: false, message: text, code: 500, result: null }),
    isAccepted: 'answer.success',
    shows: 'colouredMessage',
  },
  oneRefuses: {
    list: { code: 0, msg: '', count: 0, data: [] },
    accepted: () => ({ code: 0, msg: '' }),
    refused: text => ({ code: 1, msg: text }),
    isAccepted: 'answer.code === 0',
    shows: 'greyMessage',
  },
  status: {
    list: { status: 1, info: '', data: [] },
    // Here 1 means accepted and 0 refused, while in several other forms 0 is the success.
    accepted: text => ({ info: text || '操作成功', status: 1, url: '' }),
    refused: text => ({ info: text, status: 0, url: '' }),
    isAccepted: 'answer.status === 1',
    shows: 'alert',
  },
  state: {
    list: { rows: [], records: 0, page: 1, total: 0 },
    accepted: text => ({ state: 'success', message: text || '操作成功。', data: null }),
    refused: text => ({ state: 'error', message: text, data: null }),
    isAccepted: `answer.state === 'success'`,
    shows: 'greyMessage',
  },
  nested: {
    list: { Result: { ResponseStatus: { IsSuccess: true } } },
    // With no entry in `Errors` the page finds no message and shows 保存成功; a refusal has its text
    // in the first entry.
    accepted: () => ({ Result: { ResponseStatus: { IsSuccess: true, Errors: [] }, Id: 100 } }),
    refused: text => ({ Result: { ResponseStatus: { IsSuccess: false, Errors: [{ FieldName: null, Message: text }] } } }),
    isAccepted: 'answer.Result.ResponseStatus.IsSuccess',
    shows: 'box',
  },
  text: { list: [], accepted: () => 1, refused: text => text, isAccepted: 'answer === 1', shows: 'alert' },
  silent: {
    list: { code: '00000', msg: '', data: [] },
    // The answer has a message, but the page shows none: the emptied field and the reloaded list
    // are what can be seen of a success.
    accepted: () => ({ code: '00000', msg: '一切正常' }),
    refused: text => ({ code: 'A0506', msg: text }),
    isAccepted: `answer.code === '00000'`,
    shows: 'nothing',
  },
  reasonLater: {
    list: [],
    accepted: () => ({ success: true }),
    // `why` isn't among the fields in which the page looks for a message. `afterwards` shows it
    // 900 ms after the answer, so at first nothing visible tells of the refusal.
    refused: text => ({ success: false, why: text }),
    isAccepted: 'answer.success',
    shows: 'nothing',
    afterwards: `if (isAccepted) field.value = ''; else setTimeout(() => showAnswer('greyMessage', answer.why), 900)`,
  },
  eachRecord: {
    list: [],
    // The outer `code` is 0 for a refusal too; the outcome is in the record.
    accepted: () => ({ code: 0, data: [{ success: true }] }),
    refused: text => ({ code: 0, data: [{ success: false, msg: text }] }),
    isAccepted: 'answer.data[0].success',
    shows: 'greyMessage',
  },
  codeKept: {
    list: [],
    // A blank `afterwards` still replaces the default step, so the field stays filled and the list
    // isn't loaded again, even after a success.
    accepted: () => ({ code: 0, info: '凭证已入账' }),
    refused: text => ({ code: 31, info: text }),
    isAccepted: 'answer.code === 0',
    shows: 'greyMessage',
    afterwards: ' ',
  },
  countedCode: {
    list: [],
    accepted: () => ({ code: 0, info: '成功 1 条，失败 0 条' }),
    // Same code as a success, with only the counts swapped. The page takes both for accepted and
    // empties the field.
    refused: () => ({ code: 0, info: '成功 0 条，失败 1 条' }),
    isAccepted: 'true',
    shows: 'greyMessage',
  },
  inSteps: {
    list: [],
    // A success replaces the whole document with a heading. Before that, the button 下一步 hides the
    // label with the field and removes itself, so the value is out of sight when it is saved.
    accepted: () => ({ rc: 0 }),
    refused: text => ({ rc: 31, info: text }),
    isAccepted: 'answer.rc === 0',
    shows: 'nothing',
    afterwards: `if (isAccepted) document.body.innerHTML = '<h3>流程已发起</h3>'; else showAnswer('greyMessage', answer.info)`,
    around: ['', '<button onclick="no.parentElement.hidden = true; this.remove()">下一步</button>'],
  },
  asksFirst: {
    list: [],
    // Cancelling the question returns from the click handler, so nothing is sent.
    accepted: () => ({ errCode: 0 }),
    refused: text => ({ errCode: 7, errMsg: text }),
    isAccepted: 'answer.errCode === 0',
    shows: 'greyMessage',
    first: `if (!confirm('确定保存？')) return`,
  },
  thenAsks: {
    list: [],
    // The question comes 700 ms after a success, when the field has been emptied already.
    accepted: () => ({ errCode: 0 }),
    refused: text => ({ errCode: 9, errMsg: text }),
    isAccepted: 'answer.errCode === 0',
    shows: 'greyMessage',
    afterwards: `if (isAccepted) { field.value = ''; setTimeout(() => { if (confirm('是否打印凭证？')) ask('printed'); }, 700); }`,
  },
  late: {
    list: [],
    // `rtn` is 0 either way and `flag` decides. The request itself leaves 1.2 seconds after the
    // click, during which the button reads 保存中.
    accepted: () => ({ rtn: 0, flag: 'Y' }),
    refused: text => ({ rtn: 0, flag: 'N', info: text }),
    isAccepted: `answer.flag === 'Y'`,
    shows: 'greyMessage',
    first: `save.textContent = '保存中'; await new Promise(done => setTimeout(done, 1200)); save.textContent = '保存'`,
  },
  slowAnswer: {
    list: [],
    // Both outcomes carry their text in `info`, so the letter alone separates them. The answer
    // takes 3 seconds, and the field is emptied 800 ms after it.
    accepted: text => ({ code: 'S', info: text }),
    refused: text => ({ code: 'E', info: text }),
    isAccepted: `answer.code === 'S'`,
    shows: 'greyMessage',
    afterwards: `if (isAccepted) setTimeout(() => { field.value = ''; }, 800)`,
  },
  inDialog: {
    list: [],
    // The dialog closes 300 ms after a success and stays open, still filled, after a refusal.
    accepted: () => ({ ok: 1 }),
    refused: text => ({ ok: 0, reason: text }),
    isAccepted: 'answer.ok === 1',
    shows: 'greyMessage',
    afterwards: `if (isAccepted) setTimeout(() => { document.querySelector('dialog').close(); field.value = ''; }, 300)`,
    around: ['<dialog open style="width:400px;height:200px">', '</dialog>'],
  },
  record: {
    list: [],
    // A plain "ok" gives id 17, DONE and not urgent; "ok|急件" gives id 19, DRAFT and urgent. The
    // page then changes its address to `/record/19/view` without loading it, and replaces its
    // content.
    accepted: text => ({ id: text.length + 17, status: text ? 'DRAFT' : 'DONE', isUrgent: text !== '' }),
    refused: text => ({ id: null, message: text }),
    isAccepted: 'answer.id !== null',
    shows: 'greyMessage',
    afterwards: `if (isAccepted) { history.pushState(0, '', '/record/' + answer.id + '/view'); document.body.innerHTML = '<h3>凭证</h3><table><tr><td>记-1</table>'; }`,
  },
  alwaysReloads: {
    list: { code: 0 },
    // The list is loaded again after a refusal as well, so a reload says nothing about the
    // outcome; the field is emptied after a success only.
    accepted: () => ({ code: 0 }),
    refused: text => ({ code: 60021, msg: text }),
    isAccepted: 'answer.code === 0',
    shows: 'greyMessage',
    afterwards: `ask('list'); if (isAccepted) field.value = ''`,
  },
  staysFilled: {
    list: [],
    // Travels as the JSON text `""`, which the page parses back to an empty string, its sign of
    // success.
    accepted: () => '',
    refused: text => text,
    isAccepted: `answer === ''`,
    shows: 'greyMessage',
    afterwards: ' ',
  },
  quietFragment: {
    list: [],
    // The leading `<` makes this an HTML answer. Both outcomes have the same markup and the page
    // treats them alike, so the wording is the one difference.
    accepted: text => `<p>${text || '凭证已入账'}</p>`,
    refused: text => `<p>${text}</p>`,
    isAccepted: 'true',
    shows: 'besideForm',
    afterwards: ' ',
  },
  quietMessage: {
    list: [],
    // `title` differs between the outcomes, but this page doesn't look at it: message and field
    // behave the same for both.
    accepted: text => `<p title="1">${text || '凭证已入账'}</p>`,
    refused: text => `<p title="0">${text}</p>`,
    isAccepted: 'true',
    shows: 'greyMessage',
    afterwards: ' ',
  },
  onlyRecord: {
    list: [],
    // After a plain "ok" the paragraph is empty, and the table added below the form is the visible
    // sign of success.
    accepted: text => `<p title="1">${text}</p>`,
    refused: text => `<p title="0">${text}</p>`,
    isAccepted: `answer.includes('"1"')`,
    shows: 'besideForm',
    afterwards: `if (isAccepted) document.body.insertAdjacentHTML('beforeend', '<table><tr><th>凭证号<tr><td>已入账</table>')`,
  },
  keptWithHint: {
    list: [],
    // A plain "ok" empties the field. "ok|缺附件" answers 凭证已入账，缺附件, and because of the comma the
    // page keeps what was typed.
    accepted: text => `<p title="1">凭证已入账${text && `，${text}`}</p>`,
    refused: text => `<p title="0">${text}</p>`,
    isAccepted: `answer.includes('"1"')`,
    shows: 'besideForm',
    afterwards: `if (isAccepted && !answer.includes('，')) field.value = ''`,
  },
  leavesLate: {
    list: [],
    // The form stays filled for 4 seconds after a success, and then the list's heading replaces
    // it.
    accepted: text => `<p title="1">${text || '凭证已入账'}，稍后返回</p>`,
    refused: text => `<p title="0">${text}</p>`,
    isAccepted: `answer.includes('"1"')`,
    shows: 'besideForm',
    afterwards: `if (isAccepted) setTimeout(() => { document.body.innerHTML = '<h3>凭证列表</h3>'; }, 4000)`,
  },
};

/** What pages do to print what they have saved. */
const prints: Record<string, string> = {
  prints: 'print()',
  printsWindow: `const page = open('', '', 'width=300,height=300'); page.document.write('<p>记-0001'); page.print(); page.close()`,
  printsFrame: `await new Promise(done => {
    const frame = document.createElement('iframe');
    frame.srcdoc = '<p>记-0001';
    frame.onload = () => { frame.contentWindow.print(); done(); };
    document.body.append(frame);
  })`,
  printsLoadingFrame: `{
    const frame = document.createElement('iframe');
    frame.srcdoc = '<body onload="print(); parent.hasPrinted()">记-0001';
    await new Promise(done => { window.hasPrinted = done; document.body.append(frame); });
  }`,
  printsNewWindow: `open('/receipt/window', '', 'noopener')`,
  printsForeignFrame: `{
    const frame = document.createElement('iframe');
    frame.src = 'http://localhost:' + location.port + '/receipt/frame';
    document.body.append(frame);
    await fetch('/receipt/frame/logo');
  }`,
};
/** Prints while its logo loads, but never opens the printer's dialog, which nobody would close. */
const receipt = (path: string) => `<img src="${path}/logo"><script>
  const looking = setInterval(() => {
    if (String(print).includes('[native code]')) return;
    clearInterval(looking);
    print();
    document.body.append(Object.assign(document.createElement('button'), { textContent: '已打印' }));
    fetch('${path}/printed');
  }, 20);</script>`;
/**
 * Names are not taken out again, so once a receipt has been printed, later requests for the logo
 * of that name are answered at once.
 */
const printedReceipts = new Set<string>();
/** The logo is there once the receipt has been printed. */
async function answerReceipt({ url = '', socket }: IncomingMessage): Promise<Answer> {
  // `/receipt/window/logo` gives the name `window` and the part `logo`; `/receipt/window` has no
  // further part and gets the document itself.
  const [, , name, what] = url.split('/');
  if (!what) return receipt(url);
  if (what === 'printed') printedReceipts.add(name);
  // Holds the logo back until the receipt reports its printing, looking every 20 ms. The check of
  // the socket ends the wait when the browser has gone away; otherwise the loop could run for
  // ever.
  while (!printedReceipts.has(name) && !socket.destroyed) await sleep(20);
  return '';
}
// These forms share their answers and differ in how they print. The code in `way` may use `await`,
// since it lands in an async handler; the list is loaded after it. This loop has to run before
// `answeringForms` is computed from the keys.
for (const [name, way] of Object.entries(prints))
  dataForms[name] = {
    list: [],
    accepted: () => ({ code: 0 }),
    refused: text => ({ code: 1, msg: text }),
    isAccepted: 'answer.code === 0',
    shows: 'greyMessage',
    afterwards: `if (isAccepted) { field.value = ''; ${way}; ask('list'); }`,
  };

const documentOf = (title: string, body: string) => `<!doctype html><meta charset="utf-8"><title>${title}</title><h3>${title}</h3>${body}`;
/**
 * Without an `action` the browser posts to the address that the form was loaded from. An empty
 * `problem` leaves out the whole paragraph.
 */
const form = (no = '', problem = '', style = 'background:#fde8e8;color:#a00;padding:8px') =>
  documentOf(
    '凭证录入',
    `${problem && `<p style="${style}">${problem}</p>`}<form method="post">
    <p><label>凭证号 <input id="no" name="no" value="${no}"></label><p><button>保存</button></form>`,
  );
const list = (text: string) =>
  documentOf('凭证列表', `${text && `<p>${text}</p>`}<table><tr><th>凭证号<tr><td>记-0001<tr><td>记-0002</table>`);

/** Forms that the browser sends itself: what the next document is. */
const postedForms: Record<string, (isAccepted: boolean, text: string, no: string) => string> = {
  // `no` is the complete typed value: after "no|重复" the form comes back with "no|重复" in its field
  // and 重复 as the problem.
  list: (isAccepted, text, no) => (isAccepted ? list(text) : form(no, text)),
  // "ok" leads to the list, but "ok|text" to an empty form with the text above it in no special
  // colour.
  listOrNext: (isAccepted, text, no) => (isAccepted ? (text ? form('', text, '') : list('')) : form(no, text)),
  // A success shows just an empty form, without a word about it.
  sameForm: (isAccepted, text, no) => (isAccepted ? form() : form(no, text)),
  // Gives the same documents as `sameForm`, but the form is posted to another address, which
  // `sendings` names.
  againElsewhere: (isAccepted, text, no) => (isAccepted ? form() : form(no, text)),
  // Success and refusal are both red; the words and the emptied field tell them apart.
  redLine: (isAccepted, text, no) => form(isAccepted ? '' : no, text || '凭证已入账', 'color:red'),
  // The time in the message makes the text of each success different, so it can't be recognised by
  // comparing whole messages.
  redSuccess: (isAccepted, text, no) => form(isAccepted ? '' : no, isAccepted ? `保存成功，编号 ${Date.now()}` : text, 'color:red'),
  tableResult: (isAccepted, text) =>
    documentOf(
      '系统提示',
      `<table border=1><tr><td>系统提示<tr><td>${isAccepted ? '操作成功！' : `操作失败！${text}`}<tr><td><input type="button" value="返 回"></table>`,
    ),
  countedResult: isAccepted => documentOf('导入结果', `<p>成功 ${isAccepted ? 1 : 0} 条，失败 ${isAccepted ? 0 : 1} 条</p>`),
  // Both outcomes have the same layout, and after 3 seconds the browser moves on to `/saved`,
  // which shows the list.
  passingResult: (_isAccepted, text) =>
    `${documentOf('提示信息', `<p>${text || '操作成功'}</p>`)}<meta http-equiv="refresh" content="3;url=/saved">`,
  elsewhere: (isAccepted, text, no) => (isAccepted ? list('') : form(no, text)),
  byGet: (isAccepted, text, no) => (isAccepted ? list('') : form(no, text)),
  // Sent with status 200 like the other documents, so the error is found in the page's text and
  // not in the response.
  errorPage: (isAccepted, text) =>
    isAccepted ? list('') : documentOf('凭证', `<h1>出错了：${text}</h1><pre>${'at voucher.save (voucher.js:88)\n'.repeat(20)}</pre>`),
  // A success moves on to the next person, and `personForm` remembers that one; a refusal keeps
  // the same person and refills the field.
  nextPerson: (isAccepted, text, no) => (isAccepted ? personForm(nextPerson + 1) : personForm(nextPerson, no, text)),
  // A refusal shows the sign-in form in place of the voucher form and drops the typed text.
  signIn: isAccepted =>
    isAccepted
      ? form()
      : documentOf('登录', '<form method="post"><input name="user"><input name="pin" type="password"><button>登录</button></form>'),
  newAccount: isAccepted => (isAccepted ? list('') : postedForms.signIn(false, '', '')),
  // The field comes back empty after a refusal too, so the message alone shows the outcome.
  emptyForm: (_isAccepted, text) => form('', text || '凭证已入账', ''),
  result: (_isAccepted, text) => documentOf('提示信息', `<p>${text || '操作成功'}</p><a href="javascript:history.back()">返回</a>`),
};

const people = ['张三', '李四', '王芳', '赵国强', '欧阳娜'];

/** Leads from one record to the next, whose number its address names. */
function nextRecord(id: number, no: string | undefined, isAccepted: boolean, text: string): Answer {
  // Without a number the address leads to record 1; a success at record 3 leads to record 4.
  // Status 303 makes the browser load the next address with GET instead of posting again.
  if (!id || isAccepted) return { status: 303, headers: { location: `/nextRecord/${id + 1}` } };
  // Names repeat after five records: record 1 is 李四, and record 5 is 张三 again.
  return form(no, text).replace('<form', `<p>客户 <b>${people[id % 5]}</b></p><form`);
}

/** Whose form is at `/nextPerson`: there, all have the same address. */
let nextPerson = 0;
/**
 * Called without arguments it shows the current person with an empty form. A given person becomes
 * the current one, so the next plain GET shows the same.
 */
function personForm(person = nextPerson, no?: string, text?: string) {
  nextPerson = person;
  return form(no, text).replace('<form', `<p>客户：<b>${people[person % 5]}</b></p><form`);
}

/** How forms are sent that aren't just posted to their own address. */
const sendings: Record<string, string> = {
  elsewhere: 'method="post" action="/elsewhere/save"',
  againElsewhere: 'method="post" action="/againElsewhere/save"',
  byGet: 'action="/byGet/save"',
};

/** Shows one of the posted forms in a frame. */
const framed: Record<string, string> = { framed: 'sameForm', besideMenu: 'againElsewhere', framedSignIn: 'signIn' };

export const framedForms = Object.keys(framed);
export const printingForms = Object.keys(prints);
/** Without those that print: the person who teaches would have to answer the printer's dialog. */
export const answeringForms = [...[dataForms, postedForms, framed].flatMap(Object.keys), 'nextRecord'].filter(
  name => !printingForms.includes(name) && name !== 'thenAsks',
);

/** Runs in the page. */
const showAnswer = `function showAnswer(kind, text, isAccepted) {
  const add = (style, html) => {
    const box = document.createElement('div');
    box.style.cssText = 'position:fixed;top:20px;left:40%;padding:10px;' + style;
    box.innerHTML = html;
    document.body.append(box);
    return box;
  };
  const colour = isAccepted ? 'background:#f0f9eb;color:#67c23a' : 'background:#fef0f0;color:#f56c6c';
  if (kind === 'alert') alert(text);
  if (kind === 'besideForm') document.getElementById('save').nextElementSibling.innerHTML = text;
  if (kind === 'colouredMessage') setTimeout(message => message.remove(), 3000, add(colour, text));
  if (kind === 'greyMessage') setTimeout(message => message.remove(), 3000, add('background:#333;color:#fff', text));
  if (kind === 'box') {
    const box = add('background:#fff;border:1px solid', '<p>' + text + '</p><button>确定</button>');
    box.setAttribute('role', 'dialog');
    box.querySelector('button').onclick = () => box.remove();
  }
  window.lastAnswer = text;
}`;

/**
 * On a click the page runs `first`, saves, judges the answer with `isAccepted`, shows the message
 * and then runs `afterwards` or its default. `ask` returns text that begins with `<` as it is and
 * parses anything else as JSON, so `answer` may be a string, a number or an object.
 */
const dataPage = (name: string, { isAccepted, shows, first = '', afterwards, around = ['', ''] }: DataForm) =>
  documentOf(
    '凭证录入',
    `${around[0]}<label>凭证号 <input id="no"></label> <button id="save">保存</button><div></div>${around[1]}<script>
    ${showAnswer}
    const ask = (path, init) => fetch('/${name}/' + path, init).then(answer => answer.text()).then(text => text.startsWith('<') ? text : JSON.parse(text));
    const messageOf = answer => typeof answer === 'string' ? answer : answer.msg ?? answer.message ?? answer.info ?? answer.errMsg ?? answer.reason ?? answer.data?.[0]?.msg ?? answer.Result?.ResponseStatus.Errors[0]?.Message;
    ask('list');
    document.getElementById('save').onclick = async () => {
      const field = document.getElementById('no');
      ${first};
      const answer = await ask('save', { method: 'POST', body: JSON.stringify({ no: field.value }) });
      const isAccepted = ${isAccepted};
      showAnswer('${shows}', messageOf(answer) || '保存成功', isAccepted);
      ${afterwards ?? "if (isAccepted) { field.value = ''; ask('list'); }"}
    };</script>`,
  );

/**
 * Undefined means that nothing was sent and the form is merely being opened; an empty string means
 * that it was sent empty. `answerForm` relies on this difference.
 */
async function typedIn(request: IncomingMessage): Promise<string | undefined> {
  if (request.method !== 'POST') return new URL(request.url ?? '', 'http://site').searchParams.get('no') ?? undefined;
  let sent = '';
  for await (const part of request) sent += part;
  // Scripts send a JSON object, recognised by its brace; the browser's own forms send URL-encoded
  // fields.
  return sent.startsWith('{') ? (JSON.parse(sent) as Data).no : (new URLSearchParams(sent).get('no') ?? '');
}

/** Answers the requests of the forms, which are at `/<name>`. */
export async function answerForm(request: IncomingMessage): Promise<Answer | undefined> {
  const [, name, what] = (request.url ?? '').split('?')[0].split('/');
  if (name === 'receipt') return answerReceipt(request);
  const no = await typedIn(request);
  // "no|重复" splits into `no` and 重复, and a further bar would cut off the rest. Any kind other than
  // `ok` counts as a refusal.
  const [kind, text = ''] = (no ?? '').split('|');
  if (name === 'nextRecord') return nextRecord(Number(what ?? 0), no, kind === 'ok', text);
  // `hasOwn` keeps names such as `constructor`, which each object inherits, from passing as forms.
  if (Object.hasOwn(postedForms, name)) {
    const shown = name === 'nextPerson' ? personForm : form;
    const answer = no === undefined ? shown() : postedForms[name](kind === 'ok', text, no);
    // Changes the first form's tag and leaves documents without one as they are. For `byGet` the
    // method disappears, so the browser falls back to GET and puts the value into the query.
    const sent = answer.replace('method="post"', sendings[name] ?? 'method="post"');
    // Adds a password field that isn't for signing in. The sign-in page, which is this form's
    // refusal, doesn't contain the replaced text and stays unchanged.
    if (name === 'newAccount') return sent.replace('<p><button>保存', '<p>初始密码 <input name="pin" type="password"><p><button>保存');
    return name === 'byGet' ? sent.replace('<button>保存</button>', '<input type="submit" value=" 保存 ">') : sent;
  }
  if (Object.hasOwn(framed, name)) {
    // The frame's name is what the link in `/menu` targets, so a click in one frame loads the form
    // in the other.
    const work = `<iframe name="work" src="/${framed[name]}" style="width:900px;height:400px"></iframe>`;
    return documentOf('财务系统', `<nav>首页</nav>${name === 'besideMenu' ? '<iframe src="/menu"></iframe>' : ''}${work}`);
  }
  if (name === 'menu') return '<a href="/againElsewhere" target="work">凭证录入</a>';
  if (name === 'saved') return list('');
  // Undefined makes `startSite` respond with 404.
  if (!Object.hasOwn(dataForms, name)) return undefined;
  const system = dataForms[name];
  if (!what) return dataPage(name, system);
  // Any action other than `list` is answered like a save.
  const data = what === 'list' ? system.list : system[kind === 'ok' ? 'accepted' : 'refused'](text);
  // Markup goes out as HTML; other values, even plain strings and numbers, are sent as JSON, which
  // the page's `ask` parses.
  const isFragment = typeof data === 'string' && data.startsWith('<');
  const delayMs = name === 'slowAnswer' ? 3000 : 0;
  return isFragment ? data : { body: JSON.stringify(data), headers: { 'content-type': 'application/json' }, delayMs };
}
