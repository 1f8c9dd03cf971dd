import type { Caller } from '../../company';
import type { ServerKit } from '../../kit';
import { perServer } from '../../perServer';
import type { Turn } from './turn';

type MediaType = 'image' | 'video';
/** Starts a generation task and returns its id. */
type StartTask = (caller: Caller, mediaType: MediaType, prompt: string) => string | Promise<string>;

const generation = perServer((): { start?: StartTask } => ({}));

/** Lets the assistant generate images and videos through the area that runs such tasks. */
export function offerMediaTasks(kit: ServerKit, start: StartTask): void {
  generation(kit).start = start;
}

export async function generateMedia({ kit, caller, run, text, metadata }: Turn, mediaType: MediaType): Promise<void> {
  const { start } = generation(kit);
  const thing = mediaType === 'image' ? '图片' : '视频';
  if (!start) return run.say(`这台服务器没有开通${thing}生成。`);
  const taskId = await run.callTool(`generate_${mediaType}`, `生成${thing}`, () => start(caller, mediaType, text));
  metadata.generationTasks = [{ taskId, mediaType, source: 'qiwu', status: 'pending', prompt: text }];
  await run.say(`${thing}任务已提交，结果会显示在下面的卡片里。`);
}
