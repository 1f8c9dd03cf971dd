/**
 * Sends pictures and an optional question to the vision model in a single chat message and returns
 * the trimmed text of its answer. A missing address, a timeout, a failed connection, an error
 * status and an empty answer each end in an error with a sentence that can be shown as it is.
 */
interface Options {
  /** The platform's vision model: an OpenAI-compatible address. */
  proxyBase: string;
  token: string;
}

const notConfigured = '平台未配置识图模型';
const answerMs = 90_000;
const instructions = [
  '你是应用开发任务的识图助手，请用中文逐张描述图片，供编程模型直接使用。',
  '说明可见文字、页面结构、组件、颜色、字体、间距、图标和交互线索；报错截图要完整抄录错误文字。',
  '只描述看得清的内容，不得编造；看不清或不能确定的部分写明“无法确认”。',
].join('\n');

/** Asks the platform's vision model about pictures, given as data addresses. */
export async function understandImages({ proxyBase, token }: Options, question: string, pictures: string[], signal?: AbortSignal) {
  if (!proxyBase) throw new Error(notConfigured);
  // An empty question is filtered out, which leaves the general instructions alone.
  const text = [instructions, question && `需要回答的问题：${question}`].filter(Boolean).join('\n\n');
  const content = [{ type: 'text', text }, ...pictures.map(url => ({ type: 'image_url', image_url: { url } }))];
  // Kept in a variable so that the `catch` below can tell this time limit from other failures.
  const limit = AbortSignal.timeout(answerMs);
  const response = await fetch(`${proxyBase}/chat/completions`, {
    method: 'POST',
    headers: { 'content-type': 'application/json', authorization: `Bearer ${token}` },
    body: JSON.stringify({ model: 'platform-code-media', messages: [{ role: 'user', content }], temperature: 0.2, max_tokens: 4096 }),
    signal: signal ? AbortSignal.any([signal, limit]) : limit,
  }).catch(error => {
    throw new Error(limit.aborted ? '识图超时，请减少图片后重试' : `识图服务无法连接：${error.cause?.message ?? error.message}`);
  });
  if (response.status === 503) throw new Error(notConfigured);
  // A body that isn't JSON counts as `{}`, so a 502 with an HTML page is still reported, as `HTTP
  // 502`.
  const answer = (await response.json().catch(() => ({}))) as {
    error?: { message?: string };
    message?: string;
    choices?: { message?: { content?: string } }[];
  };
  if (!response.ok) throw new Error(`识图失败：${answer.error?.message || answer.message || `HTTP ${response.status}`}`);
  const description = answer.choices?.[0]?.message?.content?.trim();
  if (!description) throw new Error('识图模型未返回识别结果');
  return description;
}
