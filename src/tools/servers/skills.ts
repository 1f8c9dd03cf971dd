import { homedir } from 'node:os';
import { createDeviceApi } from '../deviceApi';
import { createSkillsServer } from '../skillsServer/server';
import { serveTools } from '../toolServer';

const { QIWU_SKILLS_API_BASE: base = '', QIWU_DESKTOP_TOKEN: token = '' } = process.env;

void serveTools(createSkillsServer({ api: createDeviceApi({ base, token }), token, homeDir: homedir() }));
