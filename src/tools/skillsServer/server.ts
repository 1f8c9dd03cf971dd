import { existsSync, mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { z } from 'zod';
import { descriptionOf } from '../../../common/skillText';
import { createToolServer } from '../../toolServer';
import type { DeviceApi } from '../deviceApi';
import { toLibraryName } from '../library/skillName';
import { readSkillPackage, writeSkillFolder } from '../library/skillPackage';

interface Options {
  api: DeviceApi;
  /** Empty while the computer is not bound. */
  token: string;
  homeDir: string;
}

/** Marks a skill that came from the cloud; it holds its version. */
const cloudMarker = '.qiwu-version';
const follow = '请严格按照 steps 中的步骤执行，其中提到的文件位于 folder。';

/** The skills on this computer and those that the platform offers, as tools for a model. */
export function createSkillsServer({ api, token, homeDir }: Options) {
  const tools = createToolServer('qiwu-skills');
  const base = join(homeDir, '.zaru', 'skills');
  const readText = (name: string, file: string) => {
    try {
      return readFileSync(join(base, name, file), 'utf8');
    } catch {
      return undefined; // missing, or not readable in this run
    }
  };

  tools.tool('list_skills', {
    description: '列出本机已有的技能和云端可安装的技能。操作具体软件、网站或需要专门流程时，先在这里查找。',
    input: {},
    async run() {
      const names = existsSync(base) ? readdirSync(base).sort() : [];
      const local = names.flatMap(name => {
        const text = readText(name, 'SKILL.md');
        return text === undefined || name.startsWith('.') ? [] : [{ name, description: descriptionOf(text) }];
      });
      if (!token) return { local, cloud: [], cloudError: '设备未绑定，无法查询云端技能' };
      try {
        const cloud = await api.skills();
        return {
          local,
          cloud: cloud.map(({ name, description, version }) => ({ name, description, version, installed: !!readText(name, cloudMarker) })),
        };
      } catch (error) {
        return { local, cloud: [], cloudError: (error as Error).message };
      }
    },
  });

  tools.tool('install_skill', {
    description: '安装一个云端技能，返回它的步骤。安装后必须严格按照返回的步骤执行。',
    input: { name: z.string().min(1).describe('list_skills 返回的云端技能名') },
    async run({ name: given }) {
      const name = toLibraryName(given, '技能名', '技能名不合法');
      if (!token) throw new Error('设备未绑定，无法安装云端技能');
      const { version = '', downloadUrl } = await api.skill(name);
      const folder = join(base, name);
      const installed = readText(name, cloudMarker);
      if (existsSync(folder) && installed === undefined) throw new Error(`本机已有同名技能，请直接使用：${join(folder, 'SKILL.md')}`);
      const answer = (steps: string) => ({ name, version, folder, steps, note: follow });
      const known = readText(name, 'SKILL.md');
      if (known && version && installed === version) return answer(known);
      if (!downloadUrl) throw new Error('技能包缺少下载地址');
      const files = readSkillPackage(await api.downloadPackage(downloadUrl));
      files.delete('.qiwu-lib'); // this marker would make the library own the folder and delete it as unknown
      files.set(cloudMarker, Buffer.from(version));
      try {
        mkdirSync(base, { recursive: true });
        writeSkillFolder(folder, files);
      } catch (error) {
        throw new Error(`当前任务不允许写入技能目录 ${base}：${(error as Error).message}`);
      }
      return answer(Buffer.from(files.get('SKILL.md')!).toString('utf8'));
    },
  });

  return tools;
}
