import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Site, startSite } from '../../tests/support/site';
import { setUpRunner } from './testRun';

let site: Site;
beforeAll(async () => {
  site = await startSite({
    '/form': `<title>登录</title><input id="name" placeholder="账号"><input id="pin" type="password" placeholder="密码">
      <select id="city"><option>北京<option>上海</select><label><input type="checkbox" id="agree">同意</label>
      <button id="go" onclick="done.textContent = name_() + '/' + city.value + '/' + agree.checked">提交</button><p id="done"></p>
      <script>const name_ = () => document.querySelector('#name').value</script>`,
  });
});
afterAll(() => site.close());
const setup = setUpRunner();

test('a recorded form is filled in and sent, and every step is told', async () => {
  const { run, browser, stages } = await setup.open('about:blank');
  const result = await run(
    [
      { id: 'open', action: 'navigate', url: '{{site}}/form' },
      { id: 'name', action: 'input', locator: { placeholder: '账号' }, value: '{{who}}' },
      { id: 'city', action: 'select', locator: { css: '#city' }, value: '上海' },
      { id: 'agree', action: 'check', locator: { css: '#agree' } },
      { id: 'go', action: 'click', locator: { text: '提交', tag: 'button' } },
      { id: 'seen', action: 'verify', expectText: '张三/上海/true' },
    ],
    {},
    { params: { site: site.origin, who: '张三' }, meta: { name: '填表' } },
  );
  expect(result).toMatchObject({ ok: true, status: 'success', name: '填表', executionDevice: { id: 'device-1', name: '当前设备' } });
  expect(await browser.see('done.textContent')).toBe('张三/上海/true');
  expect(result.runTrace.map(({ stepId, ok, path }) => [stepId, ok, path])).toEqual(
    ['open', 'name', 'city', 'agree', 'go', 'seen'].map(id => [id, true, 'fast']),
  );
  expect(stages().filter(stage => stage === 'trace-entry')).toHaveLength(6);
  expect([stages()[0], stages().at(-1)]).toEqual(['start', 'done']);
});
