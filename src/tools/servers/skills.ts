import { homedir } from 'node:os';
import { serveTools } from '../../toolServer';
import { createDeviceApi } from '../deviceApi';
import { createSkillsServer } from '../skillsServer/server';

const { QIWU_SKILLS_API_BASE: base = '', QIWU_DESKTOP_TOKEN: token = '' } = process.env;

void serveTools(createSkillsServer({ api: createDeviceApi({ base, token }), token, homeDir: homedir() }));
