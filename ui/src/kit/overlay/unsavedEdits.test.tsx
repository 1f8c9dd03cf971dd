/*
 * Checks, by typing and clicking in a rendered page, when leaving with unsaved text asks first and
 * what survives either answer. A small editor registers edits while its text isn't empty, and the
 * tests put it in an application's modules and in an overlay; others use a form dialog or plain
 * components. The last test looks for edits anywhere, so an editor left registered by an earlier
 * test would make it fail.
 */
import { type ReactNode, useEffect, useState } from 'react';
import { expect, test, vi } from 'vitest';
import { button, page, render, userEvent } from '../../testing/render';
import { AppFrame, type AppModule, confirmLeaving, FormDialog, OverlayFrame, OverlayHome, SettingsIcon, useUnsavedEdits } from '..';

/**
 * A locator is resolved anew at every use, so this one constant serves several tests. The name is
 * the default title from `wordingOf`.
 */
const question = page.getByRole('dialog', { name: '放弃未保存的修改？' });

function Editor({ label, staysOpen = false }: { label: string; staysOpen?: boolean }) {
  const [text, setText] = useState('');
  useUnsavedEdits(text !== '', { staysOpen });
  return <input aria-label={label} value={text} onChange={event => setText(event.target.value)} />;
}
const module = (key: string, page: AppModule['page']): AppModule => ({ key, label: key, icon: SettingsIcon, page });
/**
 * One module whose edits can stay open, one whose edits would be lost, and one without edits.
 */
const modules = [
  module('草稿', () => <Editor label="留着的" staysOpen />),
  module('资料', () => <Editor label="会丢的" />),
  module('规则', () => <p>规则页</p>),
];

test('another module keeps edits that can stay open, and asks before it discards others', async () => {
  const access = async () => ({ allowed: true, manageable: false, menuKeys: modules.map(({ key }) => key) });
  render(<AppFrame name="车辆管理" modules={modules} access={access} />);
  await page.getByLabelText('留着的').fill('写了一半');
  // No question is answered here: the edits so far are in an editor with `staysOpen`.
  await button('资料').click();
  await page.getByLabelText('会丢的').fill('也写了');
  await button('规则').click();
  await question.getByRole('button', { name: '取消' }).click();
  await expect.element(page.getByLabelText('会丢的')).toHaveValue('也写了');
  await button('规则').click();
  await question.getByRole('button', { name: '放弃修改' }).click();
  await expect.element(page.getByText('规则页')).toBeVisible();
  await button('资料').click();
  // The empty field shows that the module was unmounted and started afresh.
  await expect.element(page.getByLabelText('会丢的')).toHaveValue('');
  await button('草稿').click();
  await expect.element(page.getByLabelText('留着的')).toHaveValue('写了一半');
});

test('an overlay also asks for what is typed in a part of it, and its cancel button asks too', async () => {
  const Drawer = () => {
    const [open, setOpen] = useState(true);
    if (!open) return <p>关上了</p>;
    return (
      <OverlayFrame title="详情" onClose={() => setOpen(false)}>
        <Editor label="评论" />
      </OverlayFrame>
    );
  };
  render(<Drawer />);
  await page.getByLabelText('评论').fill('很好');
  // The edits are registered by the editor inside, not by the overlay, and must be found through
  // the overlay's place.
  await userEvent.keyboard('{Escape}');
  await question.getByRole('button', { name: '取消' }).click();
  // Asks a second time, which needs `asking` to be reset after the cancelled question.
  await button('关闭').click();
  await question.getByRole('button', { name: '放弃修改' }).click();
  await expect.element(page.getByText('关上了')).toBeVisible();
});

test('text that a number field can’t take counts as typed', async () => {
  const onClose = vi.fn();
  render(
    <FormDialog<{ count: number | null }>
      title="入库"
      start={{ count: null }}
      fields={[{ key: 'count', label: '数量', type: 'number' }]}
      onSubmit={async () => ({ ok: true, value: undefined })}
      onClose={onClose}
    />,
  );
  // This text is no number, so `count` may still be null as in `start`; comparing values alone
  // could miss it.
  await page.getByLabelText('数量').fill('三箱');
  await userEvent.keyboard('{Escape}');
  await expect.element(question).toBeVisible();
  expect(onClose).not.toHaveBeenCalled();
});

test('a hidden part hides its dialogs too, and shows them again as they were left', async () => {
  const Sections = () => {
    const [shown, show] = useState(true);
    return (
      <>
        <div hidden={!shown}>
          <OverlayHome>
            <FormDialog
              title="新增"
              start={{ name: '' }}
              fields={[{ key: 'name', label: '名称' }]}
              onSubmit={async () => ({ ok: true, value: undefined })}
              onClose={() => {}}
            />
          </OverlayHome>
        </div>
        <button type="button" id="outside" onClick={() => show(!shown)}>
          通知
        </button>
      </>
    );
  };
  render(<Sections />);
  const name = page.getByRole('textbox', { name: '名称' });
  await name.fill('云溪');
  // Calls the element's own click, which works even where an open dialog covers the button.
  const notice = () => (document.querySelector('#outside') as HTMLElement).click();
  notice();
  // Role queries skip hidden elements. The input itself is still in the DOM, as the next check
  // shows.
  await expect.element(name).not.toBeInTheDocument();
  expect(document.querySelector('[name=name]')!.checkVisibility()).toBe(false);
  notice();
  await expect.element(name).toHaveValue('云溪');
});

test('a part that stays mounted requests its data before the page around it does', async () => {
  const requests: string[] = [];
  const Requesting = ({ what, children }: { what: string; children?: ReactNode }) => {
    // React runs the effects of children before those of parents, but only if `OverlayHome`
    // renders its children in the first pass.
    useEffect(() => void requests.push(what), [what]);
    return children;
  };
  render(
    <Requesting what="page">
      <OverlayHome>
        <Requesting what="part" />
      </OverlayHome>
    </Requesting>,
  );
  await expect.poll(() => requests).toEqual(['part', 'page']);
});

test('without edits nothing is asked', () => {
  let left = false;
  confirmLeaving(() => {
    left = true;
  });
  // Without edits `leave` runs synchronously, so nothing is awaited.
  expect(left).toBe(true);
});
