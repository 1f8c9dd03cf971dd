import { Refusal } from './kit';

/** An OpenAI-compatible service, if the environment names one. */
export function modelSettings(variables: Record<string, string | undefined> = process.env) {
  const { OPENAI_BASE_URL, OPENAI_API_KEY = '', OPENAI_MODEL = 'gpt-4o-mini' } = variables;
  return OPENAI_BASE_URL
    ? { url: `${OPENAI_BASE_URL.replace(/\/+$/, '')}/chat/completions`, key: OPENAI_API_KEY, model: OPENAI_MODEL }
    : undefined;
}

interface Question<Answer> {
  /** The model's role and the required answer format. */
  task: string;
  text: string;
  /** Data addresses of pictures. */
  images?: string[];
  /** Parses the model's text; throws if it is unusable. */
  read(text: string): Answer;
  /** The answer by fixed rules, used while no model is configured. */
  rules(): Answer | Promise<Answer>;
}

/** Gets an AI answer from the configured model, else from the given rules. A model failure is reported as an error. */
export async function askModel<Answer>({ task, text, images = [], read, rules }: Question<Answer>, signal?: AbortSignal): Promise<Answer> {
  const settings = modelSettings();
  if (!settings) return rules();
  const content = [{ type: 'text', text }, ...images.map(url => ({ type: 'image_url', image_url: { url } }))];
  const body = {
    model: settings.model,
    messages: [
      { role: 'system', content: task },
      { role: 'user', content: images.length > 0 ? content : text },
    ],
  };
  try {
    const limit = AbortSignal.timeout(120_000);
    const response = await fetch(settings.url, {
      method: 'POST',
      headers: { 'content-type': 'application/json', authorization: `Bearer ${settings.key}` },
      body: JSON.stringify(body),
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    });
    if (!response.ok) throw new Error(`模型服务返回 ${response.status}`);
    const answer = (await response.json()) as { choices?: { message?: { content?: string } }[] };
    return read(answer.choices?.[0]?.message?.content ?? '');
  } catch (error) {
    console.error('model', error instanceof Error ? error.message : error);
    throw new Refusal(502, 'AI 服务暂时不可用，请稍后重试', 'MODEL_UNAVAILABLE');
  }
}

/** The JSON value in a model's text, with or without a code fence around it. */
export function readModelJson<Value>(text: string): Value {
  const start = text.search(/[[{]/);
  const end = Math.max(text.lastIndexOf(']'), text.lastIndexOf('}'));
  return JSON.parse(text.slice(start, end + 1));
}
