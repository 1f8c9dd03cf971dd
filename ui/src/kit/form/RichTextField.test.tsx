/*
 * Drives the rich text editor in a browser page with real clicks and keys, and checks the HTML it
 * reports. `Editor` holds the value as a form would and copies it to `html`, where the tests read
 * it. The cases are about the caret: it has to survive dialogs, toolbar commands and a text
 * replaced from outside.
 */
import { useState } from 'react';
import { expect, test } from 'vitest';
import { eventually, page, render, userEvent } from '../../testing/render';
import { RichTextField } from './RichTextField';

const format = page.getByRole('combobox', { name: '段落格式' });
/**
 * Written on each render of `Editor`, so it lags behind the keys; most checks therefore wait with
 * `eventually`.
 */
let html = '';

function Editor({ start }: { start: string }) {
  const [value, setValue] = useState(start);
  html = value;
  return (
    <>
      <RichTextField label="正文" blockFormats value={value} onChange={setValue} variables={[{ value: 'name', label: '姓名' }]} />
      <button type="button" onClick={() => setValue('<p>另一个模板</p>')}>
        换模板
      </button>
    </>
  );
}

/**
 * Clicking the text puts the focus into its paragraph; the keys then move the caret to a known
 * place.
 */
const goTo = async (paragraph: string, keys: string) => {
  await page.getByText(paragraph).click();
  await userEvent.keyboard(keys);
};

test.each([
  ['a selected word becomes the link', '{Home}{Shift>}{ArrowRight}{ArrowRight}{/Shift}', '<a href="https://a.example">视觉</a>设计师'],
  ['the link is inserted at the caret of the last paragraph', '{End}', '视觉设计师<a href="https://a.example">a.example</a>'],
])('%s', async (_, keys, last) => {
  render(<Editor start="<p>王小明，您好：</p><p>视觉设计师</p>" />);
  await goTo('视觉设计师', keys);
  await page.getByRole('button', { name: '插入链接' }).click();
  await page.getByRole('textbox', { name: '请输入链接地址' }).fill('a.example');
  await page.getByRole('button', { name: '插入', exact: true }).click();
  await eventually(() => expect(html).toBe(`<p>王小明，您好：</p><p>${last}</p>`));
});

test('after the link dialog is cancelled, typing goes on where it was', async () => {
  render(<Editor start="<p>王小明，您好：</p><p>视觉设计师</p>" />);
  await goTo('视觉设计师', '{End}');
  await page.getByRole('button', { name: '插入链接' }).click();
  await page.getByRole('button', { name: '取消' }).click();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  // Keys pressed before the focus is back in the editor would miss it.
  await eventually(() => expect(document.activeElement?.role).toBe('textbox'));
  await userEvent.keyboard('！');
  await eventually(() => expect(html).toBe('<p>王小明，您好：</p><p>视觉设计师！</p>'));
});

test('a paragraph that becomes a list item keeps the caret', async () => {
  render(<Editor start="<p>薪资</p><p>祝好</p>" />);
  await goTo('薪资', '{End}');
  await page.getByRole('button', { name: '无序列表' }).click();
  await userEvent.keyboard('：面议');
  await eventually(() => expect(html).toContain('<li>薪资：面议</li>'));
});

test('the paragraph format follows the caret, so two paragraphs in a row become headings', async () => {
  render(<Editor start="<p>岗位</p><p>薪资</p><p>祝好</p>" />);
  await goTo('岗位', '{End}');
  await format.selectOptions('标题 2');
  await goTo('薪资', '{End}');
  // The select has to return to 正文 first: choosing the value it already shows would cause no
  // change event.
  await expect.element(format).toHaveDisplayValue('正文');
  await format.selectOptions('标题 2');
  await expect.element(format).toHaveDisplayValue('标题 2');
  expect(html).toBe('<h3>岗位</h3><h3>薪资</h3><p>祝好</p>');
  // Moves the caret down to 祝好, which is still a plain paragraph.
  await userEvent.keyboard('{ArrowDown}');
  await expect.element(format).toHaveDisplayValue('正文');
});

test('a variable goes to the end of the last paragraph until the editor has had the focus, also after its text was replaced', async () => {
  render(<Editor start="<p></p>" />);
  await page.getByText('姓名').click();
  await eventually(() => expect(html).toBe('<p>{{name}}</p>'));
  await page.getByRole('button', { name: '换模板' }).click();
  // The editor was never clicked, so the variable must go behind the new text.
  await page.getByText('姓名').click();
  await eventually(() => expect(html).toBe('<p>另一个模板{{name}}</p>'));
});
