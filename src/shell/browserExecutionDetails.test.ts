import { expect, test } from 'vitest';
import { browserExecutionDetails } from './browserExecutionDetails';

const skill = (meta: object, ...urls: string[]) => JSON.stringify({ meta, steps: urls.map(url => ({ action: 'navigate', url })) });

test.each([
  ['an agent task starts at the active tab', 'browser', 'task', undefined, { skillName: '浏览器操作', initialUrl: 'tab' }],
  [
    'a skill opens its first page itself',
    'browser-skill',
    skill({ name: 'N', skillId: 'S', canManageSkill: true, recordedViewportWidth: '1200' }, 'https://a/'),
    undefined,
    { skillName: 'N', skillId: 'S', canManageSkill: true, initialUrl: '', recordedViewportWidth: 1200, recordedZoomFactor: 0 },
  ],
  [
    'a skill that opens its page after preparing its data',
    'browser-skill',
    JSON.stringify({ steps: [{ action: 'assign' }, { action: 'script' }, { action: 'wait' }, { action: 'navigate', url: 'https://a/' }] }),
    undefined,
    { skillName: '浏览器技能', skillId: '', canManageSkill: false, initialUrl: '', recordedViewportWidth: 0, recordedZoomFactor: 0 },
  ],
  [
    'only the first navigation counts',
    'browser-skill',
    skill({ canManageSkill: 'yes' }, '', 'https://b/'),
    undefined,
    { skillName: '浏览器技能', skillId: '', canManageSkill: false, initialUrl: 'tab', recordedViewportWidth: 0, recordedZoomFactor: 0 },
  ],
  ['a broken skill', 'browser-skill', 'no JSON', undefined, { skillName: '浏览器技能', initialUrl: 'tab' }],
  [
    'an application names itself',
    'browser-skill',
    'anything',
    { sourceKind: 'application', sourceLabel: '应'.repeat(200), privacyMode: 'other' },
    { skillName: '应用浏览器操作', sourceKind: 'application', sourceLabel: '应'.repeat(120), privacyMode: '', initialUrl: '' },
  ],
])('%s', (_behaviour, channel, task, execution, expected) => {
  expect(browserExecutionDetails(task, channel, 'tab', execution)).toEqual(expected);
});
