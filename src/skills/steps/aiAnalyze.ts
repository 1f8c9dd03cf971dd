/*
 * Sends one chat request, made of the user's intent and the start of a text, through the
 * configured proxy and returns the reply as a trimmed string. A missing token or a failed fetch
 * rejects, while a reply without content gives an empty string.
 */
import type { SkillRun } from '../skillRun';

const rule = '你是网页数据抽取/分析助手。根据给定的页面或列表条目内容完成用户要求，只返回结果值本身，不要任何解释、引号或多余文字。';
const maxTextLength = 4000;
const answerMs = 30_000;

interface Reply {
  choices?: { message?: { content?: unknown } }[];
}

/** Asks the model to extract the requested information from a text; the result may be empty. It never acts on the page. */
export async function aiAnalyze(contextText: string, intent: string, run: Pick<SkillRun, 'services' | 'signal'>): Promise<string> {
  const deviceToken = run.services.deviceToken();
  if (!deviceToken) throw new Error('设备未绑定，无法调用模型');
  const response = await fetch(`${run.services.llmProxyBaseUrl()}/chat/completions`, {
    method: 'POST',
    headers: { authorization: `Bearer ${deviceToken}`, 'content-type': 'application/json' },
    body: JSON.stringify({
      model: 'qwen3.5-plus',
      temperature: 0,
      messages: [
        { role: 'system', content: rule },
        { role: 'user', content: `要求：${intent}\n\n内容：\n${contextText.slice(0, maxTextLength)}` },
      ],
    }),
    signal: AbortSignal.any([run.signal, AbortSignal.timeout(answerMs)]),
  });
  // A body that can't be parsed becomes null, and the optional chain then turns it into an empty
  // string, just like a reply without choices.
  const reply = (await response.json().catch(() => null)) as Reply | null;
  return String(reply?.choices?.[0]?.message?.content ?? '').trim();
}
