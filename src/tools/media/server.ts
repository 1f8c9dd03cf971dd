/*
 * Registers the tools through which a model looks at pictures, orders new ones and captures pages
 * of its application. Each tool checks its input against a schema and then hands the work to one
 * of three helpers: the device API for image tasks and uploads, the bridge for anything that
 * concerns captures, and the vision model for descriptions. Local files go through the task files,
 * which keep reading and saving inside the task's folder and ask the bridge for absolute paths
 * elsewhere. Image tasks take two steps: one tool returns a task number, another is called with it
 * until the pictures are ready.
 */
import { basename } from 'node:path';
import { z } from 'zod';
import { mayHaveArrived } from '../../lostConnection';
import { createToolServer } from '../../toolServer';
import { askBridge } from '../askBridge';
import { type DeviceApi, download } from '../deviceApi';
import type { BridgeConnection } from '../loopbackBridge';
import type { DemoPage } from './mediaCaptureBridge';
import { pictureType } from './pictureType';
import type { CachedCapture } from './screenshotCache';
import { createTaskFiles } from './taskFiles';
import { understandImages } from './understandImage';

interface Options {
  api: DeviceApi;
  /** Address of the vision model. */
  proxyBase: string;
  /**
   * Sent to the vision model only; `api` is handed in ready to use.
   */
  token: string;
  /**
   * An empty `url` in it means that there is no desktop browser, and the tools that need one then
   * fail with a sentence saying so.
   */
  bridge: BridgeConnection;
  /** The task's folder; empty for tasks without one. */
  outputDir: string;
}

const maxImageBytes = 50 * 1024 * 1024;
const defaultSaveDir = 'generated-images';
/**
 * The whole entry is spread into the capture request, so `mobile: true` reaches the bridge along
 * with the size.
 */
const viewports = { pc: { width: 1440, height: 900 }, mobile: { width: 390, height: 844, mobile: true } };
const purpose = z.string().max(200).default('').describe('截图用途，写入缓存，便于以后复用');
const saveDir = z.string().optional().describe('应用目录内的子目录，例如 public/images');

/** Pictures as tools for a model: understanding, generating, and capturing the application it works on. */
export function createMediaServer({ api, proxyBase, token, bridge, outputDir }: Options) {
  const tools = createToolServer('qiwu-media');

  // `outputDir` goes with every request, because the bridge serves captures per application and
  // has to know which one is asking.
  async function askCapture<Answer>(action: string, more: object, signal?: AbortSignal) {
    if (!bridge.url) throw new Error('桌面端内置浏览器不可用（当前不是桌面客户端环境）');
    return askBridge<Answer>(bridge, { action, outputDir, ...more }, signal);
  }
  // The bridge answers in JSON, so the picture's bytes travel as base64 and are decoded here.
  const readCapture = async (file: string) => Buffer.from((await askCapture<{ base64: string }>('picture', { file })).base64, 'base64');
  const files = createTaskFiles(outputDir, readCapture);

  tools.tool('understand_image', {
    description: '用平台识图模型看懂图片：设计稿、界面参考图、报错截图或页面截图。把所有问题放在一次调用里。',
    input: {
      paths: z.array(z.string().min(1)).min(1).max(6).describe('图片路径，相对于应用目录，或 capture_web_page 返回的截图路径'),
      question: z.string().max(4000).default('').describe('想弄清的问题'),
    },
    async run({ paths, question }, signal) {
      // One unreadable picture rejects the whole call before the model is asked. The order of
      // `paths` is kept, so a question can refer to the first or second picture.
      const pictures = await Promise.all(paths.map(files.read));
      const addresses = pictures.map(({ type, content }) => `data:${type};base64,${content.toString('base64')}`);
      return { description: await understandImages({ proxyBase, token }, question, addresses, signal) };
    },
  });

  tools.tool('generate_image', {
    description: '提交图片生成任务，会消耗企业的图片额度。必须先得到用户对生成图片的明确同意。用返回的 taskId 调用 get_image_task 取结果。',
    input: {
      userConfirmed: z.boolean().describe('用户是否已明确同意生成图片'),
      prompt: z.string().trim().min(1).max(4000).describe('主体、风格、颜色、构图、留白和用途'),
      size: z.enum(['1:1', '16:9', '9:16', '4:3', '3:4']).default('1:1').describe('宽高比'),
      count: z.number().int().min(1).max(4).default(1).describe('张数'),
      transparent: z.boolean().default(false).describe('是否使用透明背景'),
      referenceImages: z.array(z.string().min(1)).max(6).default([]).describe('参考图路径，规则与 understand_image 相同'),
    },
    async run({ userConfirmed, referenceImages, ...task }) {
      // The schema accepts `false` as well, so this line is what stops an order without consent.
      // It comes before the uploads, so that a refused call sends nothing.
      if (!userConfirmed) throw new Error('必须先得到用户明确同意，才能生成图片');
      // Reading is finished before the first upload starts, so a wrong path among the references
      // leaves nothing on the server.
      const pictures = await Promise.all(referenceImages.map(files.read));
      const addresses = await Promise.all(
        pictures.map(({ content, extension, type }) => api.upload(content, `reference.${extension}`, type)),
      );
      // A failure after which the order may still have reached the server is swallowed and leaves
      // `taskId` undefined. It then ends in the sentence below, which warns against a retry, since
      // a second order could be charged again. Other failures, such as a refusal for lack of
      // quota, keep their own message.
      const taskId = await api.startImageTask({ ...task, referenceImages: addresses }).catch(error => {
        if (!mayHaveArrived(error)) throw error;
      });
      if (!taskId) throw new Error('服务端未返回任务编号，请先确认是否已扣额度，不要直接重试');
      return { taskId, status: 'pending' };
    },
  });

  tools.tool('get_image_task', {
    description: '查询图片生成任务。pending 或 running 时等待 5 到 10 秒再查；completed 时图片已下载到应用目录。',
    input: { taskId: z.string().min(1), saveDir },
    async run({ taskId, saveDir: wanted }) {
      // The condition reads as `(outputDir || wanted) ? … : undefined`. Without a task folder, a
      // named `saveDir` therefore throws, while no `saveDir` lets the call go on and return the
      // addresses alone. The check precedes the query, so a bad folder fails whatever the task's
      // status.
      const folder = outputDir || wanted ? files.savingFolder(wanted ?? defaultSaveDir) : undefined;
      const { status, images = [], error } = await api.imageTask(taskId);
      if (status === 'failed') return { status, error: error || '图片生成失败' };
      if (status !== 'completed') return { status };
      if (!folder) return { status, images, files: [], note: '当前任务没有工作目录，无法保存图片' };
      // Keeps only characters that are fit for a file name: `a/b:1` becomes `ab1`. A number with
      // none of them would leave an empty name, hence `image`.
      const name = taskId.replace(/[^\w-]/g, '').slice(0, 12) || 'image';
      // Names depend only on the task and the position, counted from 1, so asking again for a
      // completed task writes to the same files in that folder instead of adding more.
      const saved = await Promise.all(
        images.map(async (address, at) => {
          const content = await download(address, { maxBytes: maxImageBytes, tooLarge: '图片过大，无法保存' });
          return files.save(folder, `${name}-${at + 1}.${pictureType(content)?.extension ?? 'png'}`, content);
        }),
      );
      return { status, images, files: saved };
    },
  });

  tools.tool('capture_web_page', {
    description:
      '在后台截取当前应用预览中的页面，沿用预览的登录状态。通常只传 path；不要猜端口。先用 list_screenshot_cache 查找能复用的截图。',
    input: {
      url: z.string().default('').describe('本机地址；通常不需要'),
      path: z.string().default('').describe('应用内的路径，例如 /orders'),
      viewport: z.enum(['pc', 'mobile']).optional().describe('pc 为 1440×900，mobile 为 390×844'),
      width: z.number().int().min(200).max(4096).optional(),
      height: z.number().int().min(200).max(4096).optional(),
      fullPage: z.boolean().default(false).describe('是否截取整页'),
      waitMs: z.number().int().min(0).max(10_000).default(0).describe('截图前等待的毫秒数'),
      purpose,
      saveDir: saveDir.describe('需要在应用里使用这张截图时，复制到应用目录内的子目录'),
      upload: z.boolean().default(false).describe('是否上传并返回网址，供应用市场材料使用'),
    },
    async run({ viewport, width, height, saveDir: wanted, upload, ...page }, signal) {
      // Settled before the capture, so that a folder outside the application fails before a page
      // is opened.
      const folder = wanted === undefined ? undefined : files.savingFolder(wanted);
      // Later spreads win: `mobile` with `width: 400` gives 400×844 and stays mobile. With none of
      // the three given, no size is sent and the page is captured as the preview shows it.
      const size = { ...(viewport && viewports[viewport]), ...(width && { width }), ...(height && { height }) };
      const capture = await askCapture<CachedCapture>('capture', { ...page, ...size }, signal);
      // The capture is already in the cache, so its bytes are fetched only when they are to be
      // copied or uploaded.
      if (!folder && !upload) return capture;
      const content = await readCapture(capture.file);
      const name = basename(capture.file);
      return {
        ...capture,
        ...(folder && { savedFile: files.save(folder, name, content) }),
        ...(upload && { url: await api.upload(content, name, 'image/png') }),
      };
    },
  });

  tools.tool('capture_demo_pages', {
    description: '按顺序截取当前应用的多个演示页面。每页都会检查是否打开了要求的路径、是否停在登录页；失败的页面会说明原因。',
    input: {
      pages: z
        .array(z.object({ path: z.string().min(1).describe('应用内的路径'), purpose }))
        .min(1)
        .max(6),
    },
    run: (input, signal) => askCapture<{ pages: DemoPage[] }>('demo', input, signal),
  });

  tools.tool('list_screenshot_cache', {
    description: '列出当前应用已有的截图，含时间、用途和应用版本。截图前先查询，能复用就不要重新截取。',
    input: {
      uploadFiles: z.array(z.string().min(1)).max(6).default([]).describe('需要网址的截图路径；上传后在结果中返回 url，供应用市场材料使用'),
    },
    async run({ uploadFiles }, signal) {
      const { captures } = await askCapture<{ captures: CachedCapture[] }>('list', {}, signal);
      // Returns a pair of path and address, which is the form that `Map` takes.
      const upload = async (file: string) => [file, await api.upload(await readCapture(file), basename(file), 'image/png')] as const;
      const addresses = new Map(await Promise.all(uploadFiles.map(upload)));
      // Addresses are matched by the exact path, so `uploadFiles` must repeat a path as it was
      // listed. Other captures get an undefined `url`.
      return { captures: captures.map(capture => ({ ...capture, url: addresses.get(capture.file) })) };
    },
  });

  return tools;
}
