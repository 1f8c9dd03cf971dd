/*
 * Takes the dialog together with the real useFileIntake and useAiReading through whole readings,
 * with only upload, read and store replaced. The function open renders the dialog and pastes one
 * file, so a test begins with a file chosen and the start button enabled. From there the tests
 * press the buttons a user would and look at alerts, fields and the order of stored names.
 * Promises from later hold an answer back where the time of its arrival matters.
 */
import { expect, test, vi } from 'vitest';
import { later, page, render, until, userEvent } from '../../testing/render';
import { useFileIntake } from '../files/useFileIntake';
import type { FieldDefinition } from '../form';
import { AiIntakeDialog } from './AiIntakeDialog';
import { type AiReadingOptions, useAiReading } from './useAiReading';

interface Contact {
  name: string;
  age?: number | null;
}
/**
 * The name is required and the age must be a number, which gives the tests a field that can be
 * missing and one that can be unreadable.
 */
const fields: FieldDefinition<Contact>[] = [
  { key: 'name', label: '姓名', required: '请填写姓名' },
  { key: 'age', label: '年龄', type: 'number' },
];
/**
 * Without names it gives an empty list of drafts, the case in which nothing was found.
 */
const contacts = (...names: string[]) => ({ drafts: names.map(name => ({ name })) });
type Options = AiReadingOptions<string, Contact>;

async function open(options: Partial<Options>, onClose = () => {}) {
  const Cards = () => {
    // The upload returns the file's name, so the reading gets '名片.png' as its stored file.
    const files = useFileIntake({ upload: async file => file.name, when: 'asked' });
    const reading = useAiReading<string, Contact>('contacts', files, {
      read: async () => contacts('甲'),
      nothingFound: '没有识别出联系人',
      failure: '名片识别失败',
      ...options,
    });
    return (
      <AiIntakeDialog
        reading={reading}
        title="AI 识别名片"
        dropTitle="拖入名片"
        notePlaceholder="说明"
        fields={fields}
        nameOf={contact => contact.name}
        onClose={onClose}
      />
    );
  };
  const shown = render(<Cards />);
  await expect.element(page.getByText('拖入名片')).toBeVisible();
  const clipboardData = new DataTransfer();
  clipboardData.items.add(new File(['x'], '名片.png', { type: 'image/png' }));
  // Pasted on the body and not on the drop area, since the dialog takes files from the whole page.
  document.body.dispatchEvent(new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData }));
  await expect.element(page.getByText('名片.png')).toBeVisible();
  return shown;
}
const start = page.getByRole('button', { name: '开始识别' });
/**
 * Only the beginning is matched, because the label may go on with the number of open drafts.
 */
const store = page.getByRole('button', { name: /^确认保存/ });

test('storing goes in order, stops at the first problem and never stores a draft twice', async () => {
  const stored: string[] = [];
  let refuse = true;
  const onClose = vi.fn();
  await open(
    {
      // The second draft lacks its required name, and the third is refused by store until refuse
      // is turned off. That makes three rounds of storing.
      read: async () => contacts('甲', '', '丙'),
      store: async ({ name }) => {
        if (name === '丙' && refuse) throw Object.assign(new Error('“丙”已经在通讯录里'), { status: 409 });
        stored.push(name);
      },
    },
    onClose,
  );
  await start.click();
  await expect.element(store).toHaveTextContent('确认保存 3 条');
  expect(stored).toEqual([]);
  await store.click();
  // The first round has stored 甲 and stopped at the draft without a name, whose form is now shown.
  await expect.element(page.getByRole('alert')).toHaveTextContent('请填写姓名');
  await page.getByLabelText('姓名').fill('乙');
  await store.click();
  // The second round stores 乙 and stops at 丙.
  await expect.element(page.getByRole('alert')).toHaveTextContent('“丙”已经在通讯录里');
  await expect.element(page.getByLabelText('姓名')).toHaveValue('丙');
  refuse = false;
  await store.click();
  await until(() => onClose.mock.calls.length);
  // Each name appears once although storing was started three times, so drafts already stored were
  // skipped.
  expect(stored).toEqual(['甲', '乙', '丙']);
});

test('text that can’t be read stays with its draft, whatever is pressed in the list', async () => {
  await open({ read: async () => contacts('甲', '乙', '丙') });
  await start.click();
  const draft = (name: string) => page.getByRole('button', { name, exact: true });
  const age = page.getByLabelText('年龄');
  await draft('乙').click();
  // This is no number, so it exists only as text in the field and not in the draft. Leaving the
  // draft would lose it, and the next click on 丙 is therefore refused.
  await age.fill('30岁');
  await draft('丙').click();
  await expect.element(page.getByText('年龄不是有效的数字')).toBeVisible();
  // Deleting another draft is allowed. 乙 moves from index 1 to 0 and must keep its field, which
  // works because the form is keyed by the draft's id.
  await draft('删除甲').click();
  await expect.element(draft('甲')).not.toBeInTheDocument();
  await expect.element(draft('乙')).toHaveAttribute('aria-current', 'true');
  await expect.element(age).toHaveValue('30岁');
  // Deleting the draft itself takes its unreadable text along, and 丙 starts with an empty field.
  await draft('删除乙').click();
  await expect.element(page.getByLabelText('姓名')).toHaveValue('丙');
  await expect.element(age).toHaveValue('');
});

test('an empty or failed reading keeps files and note; the dialog cannot be closed while it runs', async () => {
  const answer = later<Awaited<ReturnType<Options['read']>>>();
  const read = vi.fn<Options['read']>(() => answer.promise);
  const onClose = vi.fn();
  await open({ read }, onClose);
  await page.getByLabelText('补充说明').fill('第二张是背面');
  await start.click();
  // The answer is still outstanding, so the dialog is busy and Escape must do nothing.
  await userEvent.keyboard('{Escape}');
  expect(onClose).not.toHaveBeenCalled();
  answer.resolve(contacts());
  await expect.element(page.getByRole('alert')).toHaveTextContent('没有识别出联系人');
  read.mockRejectedValue(new Error('图片太模糊'));
  await start.click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('图片太模糊');
  await expect.element(page.getByText('名片.png')).toBeVisible();
  await expect.element(page.getByLabelText('补充说明')).toHaveValue('第二张是背面');
  // Only part of the input is compared, because it carries an abort signal too.
  expect(read.mock.lastCall![0]).toMatchObject({ files: ['名片.png'], note: '第二张是背面' });
});

test('a response that arrives after the dialog has closed is dropped', async () => {
  const answer = later<Awaited<ReturnType<Options['read']>>>();
  const onRead = vi.fn();
  let signal: AbortSignal | undefined;
  const { unmount } = await open({
    onRead,
    read: input => {
      signal = input.signal;
      return answer.promise;
    },
  });
  await start.click();
  await until(() => signal);
  unmount();
  // Unmounting aborts the signal that read was given. The answer comes after that, although read
  // itself takes no notice of the signal.
  await until(() => signal?.aborted);
  answer.resolve(contacts('甲'));
  // Lets waiting code run once, so that a call of onRead would have happened by now.
  await Promise.resolve();
  expect(onRead).not.toHaveBeenCalled();
});
