import { publicText } from '../engine';
import type { StagedTaskAttachment } from './taskAttachments';

export interface CodeMediaUnderstanding {
  /** `none`: no picture or video was attached; `unconfigured`: the platform has no model for them. */
  status: 'none' | 'skipped' | 'unconfigured' | 'failed' | 'completed';
  /** The description, or why there is none. */
  text: string;
}

interface Asked {
  /** The model proxy of this execution. */
  proxyBase: string;
  deviceToken: string;
  signal: AbortSignal;
}

const maxMedia = 6;
const limitMs = 120_000;
const imageName = /\.(png|jpg|jpeg|gif|webp|bmp|svg|heic|heif)($|[?#])/;
const videoName = /\.(mp4|mov|webm|m4v|avi|mkv|ogg)($|[?#])/;

export function codeMediaType({ mimeType, name, url }: Partial<StagedTaskAttachment>): 'image' | 'video' | '' {
  const type = (mimeType ?? '').toLowerCase();
  const file = (name || url || '').toLowerCase();
  if (type.startsWith('image/') || imageName.test(file)) return 'image';
  return type.startsWith('video/') || videoName.test(file) ? 'video' : '';
}

/** Has the platform's model describe a message's pictures and videos for engines that can't see. Fails only when the task is stopped. */
export async function understandCodeMedia(
  task: string,
  attachments: StagedTaskAttachment[],
  { proxyBase, deviceToken, signal }: Asked,
): Promise<CodeMediaUnderstanding> {
  const candidates = attachments.map(attachment => ({ ...attachment, type: codeMediaType(attachment) })).filter(({ type }) => type);
  const media = candidates.filter(({ url }) => url).slice(0, maxMedia);
  if (candidates.length === 0) return { status: 'none', text: '' };
  if (media.length === 0) return { status: 'failed', text: '本轮图片/视频附件缺少可访问地址（上传未完成或已过期），平台媒体理解已跳过' };

  const failed = (reason: unknown) => ({ status: 'failed' as const, text: publicText(reason).slice(0, 1000) });
  try {
    const response = await fetch(`${proxyBase}/chat/completions`, {
      method: 'POST',
      headers: { authorization: `Bearer ${deviceToken}`, 'content-type': 'application/json' },
      body: JSON.stringify({
        model: 'platform-code-media',
        messages: [{ role: 'user', content: [{ type: 'text', text: instructionFor(task, media) }, ...media.map(toPart)] }],
        temperature: 0.2,
        max_tokens: 4096,
      }),
      signal: AbortSignal.any([signal, AbortSignal.timeout(limitMs)]),
    });
    const body = readBody(await response.text());
    if (response.status === 503) return { status: 'unconfigured', text: '' };
    if (!response.ok) return failed(messageOf(body.error) || messageOf(body) || `HTTP ${response.status}`);
    const description = contentOf(body).trim();
    if (!description) return { status: 'failed', text: '媒体理解模型未返回识别结果' };
    return { status: 'completed', text: publicText(description).slice(0, 20_000) };
  } catch (error) {
    if (signal.aborted) throw new Error('任务已被停止');
    return failed((error as Error).message);
  }
}

type Body = { error?: unknown; message?: unknown; choices?: { message?: { content?: unknown } }[] };

function readBody(text: string): Body {
  try {
    return (JSON.parse(text) as Body | null) ?? {};
  } catch {
    return { error: { message: text } };
  }
}

const messageOf = (value: unknown) => (typeof value === 'string' ? value : ((value as { message?: string } | undefined)?.message ?? ''));
const contentOf = ({ choices }: Body) => String(choices?.[0]?.message?.content ?? '');

type Medium = StagedTaskAttachment & { type: string };

const toPart = ({ type, url }: Medium) =>
  type === 'image' ? { type: 'image_url', image_url: { url } } : { type: 'video_url', video_url: { url } };

const instructionFor = (task: string, media: Medium[]) =>
  [
    '你是 Code 开发任务的媒体理解助手。',
    '请逐个分析用户上传的图片或视频，用中文输出编程模型可以直接使用的结构化说明。',
    '图片：说明可见文字、页面结构、组件、颜色、字体、间距、图标、交互线索，以及素材的用途。',
    '视频：说明主要场景、时间顺序、界面变化、操作、字幕、声音线索，以及需要复现的交互。',
    '不要编造看不清的内容；无法确认的地方请注明。',
    `用户开发需求：${task.slice(0, 6000)}`,
    `附件顺序：${media.map(({ name, type }, index) => `${index + 1}. ${name}（${type}）`).join('；')}`,
  ].join('\n');
