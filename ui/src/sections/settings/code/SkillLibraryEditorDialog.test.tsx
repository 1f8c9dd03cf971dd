import { expect, test, vi } from 'vitest';
import type { Qiwu } from '../../../../../common/bridge';
import { choose } from '../../../testing/files';
import { button, page, render } from '../../../testing/render';
import { SkillLibraryEditorDialog } from './SkillLibraryEditorDialog';

function open(kind: 'skill' | 'mcp' = 'skill') {
  const upload = vi.fn(async () => {});
  const upsertMcp = vi.fn(async () => {});
  // The list holds `weekly` as a skill and `calendar` as a server, so `weekly` clashes for one
  // kind and is free for the other.
  const library = { list: async () => ({ skills: [{ name: 'weekly' }], mcpServers: [{ name: 'calendar' }] }), upload, upsertMcp };
  render(<SkillLibraryEditorDialog library={library as unknown as Qiwu['skills']} kind={kind} onClose={() => {}} />);
  return { upload, upsertMcp };
}

test.each([
  ['name: tea-prices\ndescription: 给茶叶定价', 'tea-prices'],
  ['name: "Tea_Prices"', 'Tea_Prices'],
  ['name: 茶叶定价', ''],
  ['description: 给茶叶定价', ''],
])('a skill with the header %j is named %j', async (header, name) => {
  open();
  choose(new File([`---\n${header}\n---\n# 定价`], 'SKILL.md'));
  await button('选择 SKILL.md文件').click();
  await expect.element(page.getByLabelText('SKILL.md 内容')).toHaveValue(`---\n${header}\n---\n# 定价`);
  await expect.element(page.getByLabelText('技能名')).toHaveValue(name);
});

test('a name follows the chosen file until one is typed', async () => {
  open();
  const name = page.getByLabelText('技能名');
  // The last round has no name in its header. The field must then be cleared, not keep `weekly`
  // from the round before.
  for (const chosen of ['tea-prices', 'weekly', '']) {
    choose(new File([`---\nname: ${chosen}\n---\n`], 'SKILL.md'));
    await button('选择 SKILL.md文件').click();
    await expect.element(name).toHaveValue(chosen);
  }
  await name.fill('own-name');
  choose(new File(['---\nname: weekly\n---\n# 周报'], 'SKILL.md'));
  await button('选择 SKILL.md文件').click();
  await expect.element(page.getByLabelText('SKILL.md 内容')).toHaveValue('---\nname: weekly\n---\n# 周报');
  await expect.element(name).toHaveValue('own-name');
});

test('an entry replaces another one only after a question', async () => {
  const { upload } = open();
  // The spaces and the capital show that the clash check ignores both, while the upload still gets
  // the name as it was typed.
  await page.getByLabelText('技能名').fill(' Weekly ');
  await page.getByLabelText('SKILL.md 内容').fill('# 周报');
  await button('保存').click();
  await expect.element(page.getByText('本地技能库里已有“weekly”')).toBeVisible();
  await page.getByRole('alertdialog').or(page.getByRole('dialog')).last().getByRole('button', { name: '取消' }).click();
  // Declining must leave the form open and filled, since the second save below works on the same
  // values.
  expect(upload).not.toHaveBeenCalled();
  await button('保存').click();
  await button('替换').click();
  await expect.poll(() => upload.mock.calls).toMatchObject([[{ name: ' Weekly ', content: '# 周报' }]]);
});

test('a server doesn’t replace a skill of its name', async () => {
  const { upsertMcp } = open('mcp');
  await page.getByLabelText('服务名').fill('weekly');
  await page.getByLabelText('MCP 配置 JSON').fill('{"command":"npx"}');
  await button('保存').click();
  await expect.poll(() => upsertMcp.mock.calls).toHaveLength(1);
});
