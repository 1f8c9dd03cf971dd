/*
 * Serves the tools of a bound computer: cloud skills as descriptions and zip packages, a list of
 * MCP servers, a workday counter that is itself such a server, backups of self-made skills, and
 * generated pictures. The routes under `base` turn the call's token into a device through
 * `deviceOf`, and backups and picture tasks belong to that device. A picture request starts a job,
 * the job's change handler draws and stores the files, and the client asks for the state until it
 * is final.
 */
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { WebStandardStreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/webStandardStreamableHttp.js';
import { createCanvas } from '@napi-rs/canvas';
import { strToU8, zipSync } from 'fflate';
import { z } from 'zod';
import { jobs } from '../../jobs';
import { type Area, type Call, html, Refusal, Reply, type ServerKit } from '../../kit';
import { storeFile } from '../../storage';
import { deviceHub } from '../device/hub';
import { type CloudSkill, cloudSkills } from './seed';

const base = '/api/desktop-agent';

/**
 * There is one backup per device, kind and name, because a new one replaces the old. The operator
 * page shows the kind `mcp` as a server and any other kind as a skill.
 */
interface Backup {
  deviceId: string;
  kind: string;
  name: string;
  description: string;
  content: string;
  savedAt: string;
}

/**
 * Shares its `id` with the job that produces it, which is how status and pictures are brought
 * together. `images` is empty until the job succeeds and then holds URLs.
 */
interface ImageTask {
  id: string;
  deviceId: string;
  prompt: string;
  size: string;
  count: number;
  transparent: boolean;
  images: string[];
}

/**
 * Width and height in pixels. A request's size is looked up here before a task is made, and `draw`
 * relies on that.
 */
const sizes: Record<string, [number, number]> = {
  '1:1': [1024, 1024],
  '16:9': [1280, 720],
  '9:16': [720, 1280],
  '4:3': [1152, 864],
  '3:4': [864, 1152],
};

/** The endpoints that a bound computer's tool servers call: cloud skills, MCP servers of the platform, backups and generated pictures. */
export const tools: Area = kit => {
  const { records } = kit;
  const hub = deviceHub(kit);
  const deviceOf = ({ token }: Call) => {
    const device = hub.deviceOf(token);
    if (!device) throw new Refusal(401, '设备凭证无效', 'DEVICE_UNAUTHORIZED');
    return device;
  };

  const skills = records.list<CloudSkill>('cloudSkills', () => cloudSkills);
  // Asks for the device first, so a bad credential gives 401 before the name can give 404.
  const findSkill = (call: Call) => {
    deviceOf(call);
    const skill = skills.find(({ name }) => name === call.params.name);
    if (!skill) throw new Refusal(404, '技能不存在或已停用', 'NOT_FOUND');
    return skill;
  };
  kit.on(`GET ${base}/skills`, call => {
    deviceOf(call);
    // `files` is left out here and in the details; the texts travel only in the zip package.
    return { skills: skills.map(({ files: _files, ...skill }) => skill) };
  });
  kit.on(`GET ${base}/skills/:name`, call => {
    const { files: _files, ...skill } = findSkill(call);
    return { skill: { ...skill, downloadUrl: `${kit.origin()}${base}/skills/${skill.name}/package` } };
  });
  kit.on(`GET ${base}/skills/:name/package`, call => {
    const { files } = findSkill(call);
    // Each key of `files` becomes a path in the zip, so `SKILL.md` lies at its top level with no
    // folder around it.
    const packed = zipSync(Object.fromEntries(Object.entries(files).map(([path, text]) => [path, strToU8(text)])));
    return new Reply(Buffer.from(packed), { headers: { 'content-type': 'application/zip' } });
  });

  // A function and not a constant, so that `kit.origin()` is asked at each request instead of once
  // during setup.
  const servers = () => [
    {
      name: 'workday-calendar',
      version: '1.0.0',
      description: '计算两个日期之间的工作日',
      config: { url: `${kit.origin()}/mcp/workdays` },
    },
  ];
  kit.on(`GET ${base}/mcp-servers`, call => {
    deviceOf(call);
    // The list omits `config`; the address of a server comes with the request for that single
    // server.
    return { mcpServers: servers().map(({ config: _config, ...server }) => server) };
  });
  kit.on(`GET ${base}/mcp-servers/:name`, call => {
    deviceOf(call);
    const mcpServer = servers().find(({ name }) => name === call.params.name);
    if (!mcpServer) throw new Refusal(404, '服务不存在或已停用', 'NOT_FOUND');
    return { mcpServer };
  });
  // Each call gets a new server, because `answerMcp` connects it to one transport and closes it
  // afterwards.
  kit.on('POST /mcp/workdays', call => answerMcp(workdays(), call));

  const backups = records.list<Backup>('skillBackups');
  // Removing one entry is enough, since storing a backup drops its predecessor first. A missing
  // backup is no error, so a deletion can be repeated.
  const drop = (deviceId: string, { kind, name }: Record<string, string>) => {
    const at = backups.findIndex(backup => backup.deviceId === deviceId && backup.kind === kind && backup.name === name);
    if (at >= 0) backups.splice(at, 1);
    records.save();
  };
  kit.on(`PUT ${base}/skill-backups/:kind/:name`, call => {
    const { id: deviceId } = deviceOf(call);
    const { kind, name } = call.params;
    drop(deviceId, call.params);
    const { description = '', content = '' } = call.body ?? {};
    backups.push({ deviceId, kind, name, description, content, savedAt: new Date().toISOString() });
    return {};
  });
  kit.on(`DELETE ${base}/skill-backups/:kind/:name`, call => {
    drop(deviceOf(call).id, call.params);
    return {};
  });
  kit.operator.section('员工自建的技能和 MCP 服务', () =>
    backups.length > 0
      ? html`<table><tr><th>名称</th><th>类型</th><th>说明</th><th>内容</th></tr>${backups.map(
          ({ name, kind, description, content }) =>
            html`<tr><td>${name}</td><td>${kind === 'mcp' ? 'MCP 服务' : '技能'}</td><td>${description}</td><td><details><summary>查看</summary><pre>${content}</pre></details></td></tr>`,
        )}</table>`
      : html`<p class="soft">还没有备份。</p>`,
  );

  addImages(kit, deviceOf);
};

/**
 * Registers the picture job and its two routes. The job decides when a task is finished, while the
 * `imageTasks` list keeps what was asked for and the resulting URLs.
 */
function addImages(kit: ServerKit, deviceOf: (call: Call) => { id: string }) {
  const tasks = kit.records.list<ImageTask>('imageTasks');
  const work = jobs(kit);
  work.kind('tool-images', {
    title: '生成图片（编程助手）',
    seconds: 8,
    failure: '描述没有通过内容审核，请修改后重试',
    onChange({ id, status }) {
      const task = tasks.find(each => each.id === id);
      // Nothing is drawn for a failed or cancelled job, or for one without a task in this list.
      if (!task || status !== 'succeeded') return;
      // File names count from 1 but `draw` gets the index from 0: a `count` of 3 gives image-1.png
      // to image-3.png with hues shifted by 0, 40 and 80 degrees.
      task.images = Array.from({ length: task.count }, (_, at) => storeFile(kit, `image-${at + 1}.png`, draw(task, at), 'image/png').url);
      kit.records.save();
    },
  });

  kit.on(`POST ${base}/image-tasks`, call => {
    const { id: deviceId } = deviceOf(call);
    const { prompt = '', size = '1:1', count = 1, transparent = false } = call.body ?? {};
    if (!String(prompt).trim()) throw new Refusal(400, '请填写图片描述');
    // The range is tested in the negative so that NaN is refused too; `count < 1 || count > 4`
    // would let it through.
    if (!sizes[size] || !(count >= 1 && count <= 4)) throw new Refusal(400, '图片尺寸或张数不合法');
    const { id } = work.start('tool-images');
    // The job's id is reused for the task, as the change handler and the status route both search
    // by it. Only a real `true` makes the picture transparent, not the text "true".
    tasks.push({ id, deviceId, prompt: String(prompt), size, count, transparent: transparent === true, images: [] });
    kit.records.save();
    return { taskId: id };
  });
  kit.on(`GET ${base}/image-tasks/:id`, call => {
    const { id: deviceId } = deviceOf(call);
    // The device is part of the match, so another computer's task is answered as not found.
    const task = tasks.find(each => each.id === call.params.id && each.deviceId === deviceId);
    if (!task) throw new Refusal(404, '图片任务不存在', 'NOT_FOUND');
    const { status, error } = work.find(task.id);
    if (status === 'succeeded') return { status: 'completed', images: task.images };
    // Every state besides `succeeded` and `running` is reported as `failed`; if the job has no
    // error text, the answer says that it was cancelled.
    return status === 'running' ? { status } : { status: 'failed', error: error ?? '任务已取消' };
  });
}

/** A placeholder picture that displays the prompt, because this server has no image model. */
function draw({ prompt, size, transparent }: ImageTask, at: number): Buffer {
  const [width, height] = sizes[size];
  const canvas = createCanvas(width, height);
  const paper = canvas.getContext('2d');
  // The prompt's code points set the colour, so the same prompt gives the same pictures. For "ab"
  // the sum is 97 + 98 = 195, and four pictures get the hues 195, 235, 275 and 315.
  const hue = ([...prompt].reduce((sum, letter) => sum + letter.codePointAt(0)!, 0) + at * 40) % 360;
  // A new canvas is transparent, so leaving out the background is all that is needed.
  if (!transparent) {
    paper.fillStyle = `hsl(${hue} 45% 88%)`;
    paper.fillRect(0, 0, width, height);
  }
  paper.fillStyle = `hsl(${hue} 50% 45%)`;
  paper.beginPath();
  paper.arc(width / 2, height * 0.42, Math.min(width, height) / 4, 0, Math.PI * 2);
  paper.fill();
  // One letter is a thirty-second of the width, 40 pixels at 1280. The 24 letters kept below thus
  // fill about three quarters of the line, even if they are full-width.
  paper.font = `${Math.round(width / 32)}px "Noto Sans CJK SC", sans-serif`;
  paper.textAlign = 'center';
  paper.fillText(prompt.slice(0, 24), width / 2, height * 0.85);
  return canvas.toBuffer('image/png');
}

/** Handles one MCP request without a session and returns a JSON response. */
async function answerMcp(server: McpServer, { raw, request }: Call) {
  // Without a session id generator the transport keeps no session, and the JSON option replaces
  // the event stream, so the answer can be read as a whole.
  const transport = new WebStandardStreamableHTTPServerTransport({ sessionIdGenerator: undefined, enableJsonResponse: true });
  await server.connect(transport);
  const headers = Object.entries(request.headers).map(([name, value]): [string, string] => [name, String(value)]);
  // `Request` demands an absolute URL; the host in it is arbitrary, as nothing is sent over the
  // network here.
  const answer = await transport.handleRequest(
    new Request('http://server/mcp', { method: 'POST', headers, body: raw as Buffer<ArrayBuffer> }),
  );
  // Read to the end before the server is closed, so that closing can't cut the answer short.
  const body = Buffer.from(await answer.arrayBuffer());
  await server.close();
  return new Reply(body, { status: answer.status, headers: Object.fromEntries(answer.headers) });
}

function workdays() {
  const server = new McpServer({ name: 'workday-calendar', version: '1.0.0' });
  // Admits only dates without a time. `new Date` reads these as midnight UTC, hence the UTC
  // methods below; local ones could land on a different weekday.
  const day = z.iso.date();
  server.registerTool(
    'count_workdays',
    { description: '计算两个日期之间的工作日数，含首尾，不考虑节假日调休。', inputSchema: { from: day, to: day } },
    ({ from, to }) => {
      let count = 0;
      // Both ends count, so Friday to the next Monday gives 2. Sunday is 0 and Saturday 6, and
      // both leave no remainder when divided by 6. If `to` lies before `from`, the loop never runs
      // and the answer is 0.
      for (const date = new Date(from); date <= new Date(to); date.setUTCDate(date.getUTCDate() + 1))
        if (date.getUTCDay() % 6 !== 0) count++;
      return { content: [{ type: 'text', text: JSON.stringify({ workdays: count }) }] };
    },
  );
  return server;
}
