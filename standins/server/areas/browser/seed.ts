/*
 * Provides the skills and runs that a server starts with. Small builders make the steps of flows
 * for the demo shop, the flows are wrapped as stored skills, and the run history is derived from
 * the first two of those skills so that IDs, names and members agree. Addresses contain a
 * placeholder origin, which the skill store replaces when it shows a skill.
 */
import type { BrowserSkillSpec, BrowserSkillStep } from '../../../../common/skill/spec';
import { staffSeeds, teamSeeds } from '../../companySeed';
import { demoShopPath } from './demoShop';
import type { StoredRun } from './runs';
import type { StoredSkill } from './skillStore';

/** Placeholder for the server's origin in seeded skills, because the port changes at every start. */
export const originPlaceholder = 'http://development-server.invalid';

const teamId = teamSeeds[0].id;
/**
 * Counts back from the moment of the call and accepts fractions: 0.01 hours are 36 seconds.
 */
const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000).toISOString();
/**
 * The name must occur in `staffSeeds`; otherwise the ID would end in `undefined`.
 */
const userIdOf = (name: string) => `user-${staffSeeds.find(person => person.name === name)?.number}`;
const open = (page: string): BrowserSkillStep => ({
  id: 'open',
  action: 'navigate',
  intent: '打开商家后台',
  url: `${originPlaceholder}${demoShopPath}/${page}`,
});
/**
 * Columns count from 1, as `nth-of-type` does, and the scope limits the search to the current row:
 * column 3 is the third `td` of the order being handled.
 */
const cell = (name: string, column: number) => ({ name, required: true, locator: { css: `td:nth-of-type(${column})`, scope: 'loopItem' } });

/**
 * `body` lists step IDs, not steps. `read` is defined here, but a caller that names further IDs
 * must add those steps to its own flow, as `reviewOrders` does with `large`.
 */
const eachOrder = (body: string[]): BrowserSkillStep[] => [
  open('orders'),
  {
    id: 'orders',
    action: 'forEach',
    intent: '逐条处理订单',
    over: { css: 'tbody > tr' },
    mode: 'all',
    until: { next: { text: '下一页' } },
    body,
  },
  {
    id: 'read',
    action: 'extractRecord',
    intent: '采集订单信息',
    fields: [cell('订单号', 1), cell('客户', 2), cell('金额', 3)],
    into: 'currentRecord',
    collectInto: 'collectedRecords',
    outputMode: 'file',
    outputFormat: 'csv',
    fileName: '批发订单',
    destination: { mode: 'downloads', collision: 'rename' },
  },
];

/**
 * Each order is read first, because the condition uses the record that `read` fills. With the
 * limit of 2000, an order of 2500 goes on to `review`, while one of 1800 takes the empty
 * `elseBody` and is left alone.
 */
const reviewOrders: BrowserSkillSpec = {
  meta: { paramDefinitions: { limit: { type: 'number', description: '需要复核的金额（元）', required: true } } },
  params: { limit: 2000 },
  steps: [
    ...eachOrder(['read', 'large']),
    {
      id: 'large',
      action: 'if',
      intent: '金额超过复核线',
      condition: { type: 'variable', variable: 'currentRecord.金额', operator: 'greaterThan', value: '{{limit}}' },
      body: ['review'],
      elseBody: [],
    },
    { id: 'review', action: 'click', intent: '点击「复核」', locator: { tag: 'button', text: '复核', scope: 'loopItem' } },
  ],
};

/**
 * The order matters: both fields are filled before the submit, and the check for "已上架" comes after
 * the navigation that the submit causes.
 */
const listProduct: BrowserSkillSpec = {
  steps: [
    open('products'),
    { id: 'name', action: 'input', intent: '填写商品名称', locator: { placeholder: '商品名称' }, value: '明前龙井 100g' },
    { id: 'price', action: 'input', intent: '填写售价', locator: { placeholder: '售价' }, value: '268' },
    { id: 'submit', action: 'click', intent: '点击「上架」', locator: { tag: 'button', text: '上架' }, waitForNavigation: true },
    { id: 'listed', action: 'verify', intent: '确认商品已上架', assertion: 'textContains', expectText: '已上架', timeoutMs: 3000 },
  ],
};

/**
 * `more` is spread last and so overrides the defaults, which is how the platform skill gets an
 * empty team. The member's ID is derived from `memberName`, and the skill's name is also written
 * into the flow's `meta`.
 */
function skill(id: string, name: string, description: string, spec: BrowserSkillSpec, more: Partial<StoredSkill>): StoredSkill {
  return {
    id: `browser-skill-${id}`,
    teamId,
    name,
    description,
    triggers: name,
    notes: '',
    siteOrigin: originPlaceholder,
    spec: JSON.stringify({ ...spec, meta: { ...spec.meta, name } }),
    isEnabled: true,
    scope: 'personal',
    source: 'enterprise',
    category: '',
    memberId: more.memberName ? userIdOf(more.memberName) : '',
    memberName: '',
    updatedAt: hoursAgo(72),
    runCount: 0,
    ...more,
  };
}

/**
 * A function rather than a constant, so each call returns new objects with times relative to that
 * call.
 */
export const seedSkills = (): StoredSkill[] => [
  skill('review-orders', '复核大额批发订单', '逐页采集批发订单，金额超过复核线的自动提交复核', reviewOrders, {
    memberName: '林晓',
    updatedAt: hoursAgo(30),
    runCount: 1,
  }),
  skill('list-product', '在商家后台上架商品', '填写名称和售价后上架，可以从表格批量执行', listProduct, {
    memberName: '唐心怡',
    runCount: 1,
    grant: { mode: 'enterprise', departmentIds: [], memberIds: [] },
  }),
  skill(
    'export-orders',
    '导出订单列表',
    '把订单列表的每一页汇总成一份表格',
    { steps: eachOrder(['read']) },
    { teamId: '', scope: 'global', source: 'platform', category: '电商运营', updatedAt: hoursAgo(480) },
  ),
];

export function seedRuns(): StoredRun[] {
  // Relies on the order of `seedSkills`: the first two have a member and a run count of 1, which
  // matches the one run created for each below.
  const [review, list] = seedSkills();
  return [review, list].map(({ id, name, memberId, memberName }, index) => {
    // The runs started 20 and 47 hours ago, so the list is newest first, as the run history
    // expects.
    const hours = 20 + index * 27;
    return {
      id: `browser-run-seed-${index + 1}`,
      teamId,
      userId: memberId,
      skillId: id,
      skillName: name,
      status: 'success',
      createdAt: hoursAgo(hours),
      startedAt: hoursAgo(hours),
      finishedAt: hoursAgo(hours - 0.01),
      summary: { status: 'success', executionDevice: { name: `${memberName}的笔记本` } },
      trace: [],
    };
  });
}
