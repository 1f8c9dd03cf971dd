/*
 * Checks how files are picked up, uploaded, listed, previewed and saved, partly through rendered
 * components and partly by calling plain functions. The upload tests share `intakeOf`: it renders
 * a drop area around the hook and records each upload under its file name, and the upload hangs
 * until the test resolves or rejects it. `shown.intake` is replaced on each render, so tests read
 * it afresh and poll with `until` rather than keep a copy. Preview tests drive the page by role
 * and keyboard, with data addresses as pictures.
 */
import { expect, test, vi } from 'vitest';
import { savedFile } from '../../testing/files';
import { later, page, render, see, until, userEvent } from '../../testing/render';
import { filesFromTransfer } from './chooseFiles';
import { FileDrop } from './FileDrop';
import { FileTiles } from './FileTiles';
import { useImagePreview } from './ImagePreviewProvider';
import { PreviewResourceSession } from './previewSession';
import { thumbnailUrl } from './thumbnailUrl';
import { type FileIntake, type FileIntakeOptions, isAccepted, useFileIntake } from './useFileIntake';

const file = (name: string, type = 'image/png', size = 3) => new File(['x'.repeat(size)], name, { type });
const transferOf = (...files: File[]) => {
  const transfer = new DataTransfer();
  for (const entry of files) transfer.items.add(entry);
  return transfer;
};

/** An intake whose uploads the test settles by file name. */
async function intakeOf(options: Partial<FileIntakeOptions<string>> = {}) {
  const shown: { intake: FileIntake<string> } = { intake: undefined as never };
  const uploads: Record<string, ReturnType<typeof later<string>> & { signal: AbortSignal }> = {};
  const upload: FileIntakeOptions<string>['upload'] = ({ name }, { signal }) => {
    uploads[name] = { ...later<string>(), signal };
    return uploads[name].promise;
  };
  const Probe = () => {
    shown.intake = useFileIntake({ upload, ...options });
    return <FileDrop intake={shown.intake} title="上传" over="page" />;
  };
  const { unmount } = render(<Probe />);
  await expect.element(page.getByRole('button', { name: '上传' })).toBeVisible();
  const started = (name: string) => until(() => uploads[name]);
  const states = () => shown.intake.files.map(({ name, state }) => `${name} ${state}`);
  return { shown, uploads, started, states, unmount };
}

test('selected files are uploaded one by one, and all are dropped when one fails', async () => {
  const onStored = vi.fn();
  const { shown, uploads, started, states } = await intakeOf({ onStored });
  const first = shown.intake.add([file('a'), file('b')]);
  await started('a');
  expect(uploads.b).toBeUndefined();
  // While an upload runs, `add` returns at once without listing anything, so `late` appears
  // nowhere below.
  await shown.intake.add([file('late')]);
  uploads.a.resolve('url-a');
  // By now `a` is stored, yet the failure of `b` removes both, because files uploaded on selection
  // default to `dropBatch`; `onStored` is skipped too.
  (await started('b')).reject(new Error('文件已损坏'));
  await first;
  await until(() => shown.intake.error);
  expect([shown.intake.error, states(), onStored.mock.calls]).toEqual(['文件已损坏', [], []]);

  const again = shown.intake.add([file('b')]);
  // Waits for `busy`, not for `started('b')`, which would find the rejected entry of the first
  // round. The hook sets `busy` and calls `upload` in the same run, so the new entry is there once
  // `busy` shows.
  await until(() => shown.intake.busy);
  uploads.b.resolve('url-b');
  await again;
  expect(onStored.mock.calls).toEqual([[['url-b']]]);
});

test('files that wait for a later upload keep the good ones; only what is missing is sent again', async () => {
  const { shown, uploads, started, states } = await intakeOf({ when: 'asked', accept: 'image/*,.pdf', max: 3, maxBytes: 5 });
  // `x.exe` has the wrong type and `big` has 6 bytes where 5 are allowed; `b.PDF` has no content
  // type and passes by its extension. Two files stay.
  await shown.intake.add([file('a'), file('x.exe', 'application/x-msdownload'), file('big', 'image/png', 6), file('b.PDF', '')]);
  // `a` is skipped as already listed by name and size. One place is free for `c` and `d`, so `c`
  // takes it, `d` is cut, and the count message replaces the earlier errors.
  await shown.intake.add([file('a'), file('c'), file('d')]);
  await until(() => states().length === 3);
  expect([states(), shown.intake.error]).toEqual([['a waiting', 'b.PDF waiting', 'c waiting'], '最多上传 3 个文件']);

  // Answers must be given in list order, since the next upload starts only after the previous one
  // has settled.
  const run = async (answers: Record<string, string>) => {
    const all = shown.intake.uploadAll();
    for (const [name, answer] of Object.entries(answers)) {
      const upload = await started(name);
      if (answer === '!') upload.reject(new Error('网络错误'));
      else upload.resolve(answer);
      // Without this, the next `run` would take the settled entry of a failed file for its new
      // attempt.
      delete uploads[name];
    }
    return all;
  };
  expect(await run({ a: '1', 'b.PDF': '!', c: '3' })).toEqual(['1', '3']);
  await until(() => states()[1] === 'b.PDF failed');
  // Only `b.PDF` is sent now, but the result holds all stored files in list order, so `2` lands
  // between `1` and `3`.
  expect(await run({ 'b.PDF': '2' })).toEqual(['1', '2', '3']);
});

test('leaving cancels the upload and frees the previews', async () => {
  const revoke = vi.spyOn(URL, 'revokeObjectURL');
  const onStored = vi.fn();
  const { shown, started, unmount } = await intakeOf({ onStored });
  void shown.intake.add([file('a'), file('b')]);
  const upload = await started('a');
  await until(() => shown.intake.files.length === 2);
  // Read before unmounting, as the hook's cleanup then revokes the address of `b` as well,
  // although its upload has not begun.
  const previews = shown.intake.files.map(entry => entry.previewUrl);
  unmount();
  await until(() => upload.signal.aborted);
  expect(revoke.mock.calls.flat()).toEqual(expect.arrayContaining(previews));
  // The aborted call ignores this result: `a` isn't marked as stored, `b` isn't sent, and the
  // batch ends before `onStored`.
  upload.resolve('late');
  await Promise.resolve();
  expect(onStored).not.toHaveBeenCalled();
});

test('only drags with files count, entering a child does not end them, and pasted text stays text', async () => {
  const { shown, started } = await intakeOf();
  const drag = (type: string, dataTransfer: DataTransfer) => {
    const event = new DragEvent(type, { bubbles: true, cancelable: true, dataTransfer });
    document.body.dispatchEvent(event);
    return event.defaultPrevented;
  };
  const files = transferOf(file('a'));
  expect(drag('dragover', files)).toBe(true);
  const text = new DataTransfer();
  text.setData('text/plain', '文字');
  expect(drag('dragenter', text)).toBe(false);
  // A browser fires `dragenter` for the child before `dragleave` for the parent: two enters and
  // one leave mean that the drag is still inside.
  drag('dragenter', files);
  drag('dragenter', files);
  drag('dragleave', files);
  await expect.element(page.getByText('松手即可添加')).toBeVisible();
  expect(drag('drop', files)).toBe(true);
  (await started('a')).resolve('1');
  // `add` ignores files while an upload is running, so `a` has to be finished before `b` is
  // pasted.
  await until(() => shown.intake.stored.length === 1);

  const paste = (clipboardData: DataTransfer) => {
    const event = new ClipboardEvent('paste', { bubbles: true, cancelable: true, clipboardData });
    document.body.dispatchEvent(event);
    return event.defaultPrevented;
  };
  expect([paste(text), paste(transferOf(file('b')))]).toEqual([false, true]);
  (await started('b')).resolve('2');
  await until(() => shown.intake.stored.length === 2);
});

test('file types are matched by extension or by content type', () => {
  const accept = 'image/*,application/pdf,.docx';
  // In order, these match by wildcard, by exact content type and, ignoring case, by extension;
  // `a.doc` fails because `.docx` must match in full.
  const types = [file('a.png'), file('a', 'application/pdf'), file('A.DOCX', ''), file('a.doc', 'application/msword')];
  expect(types.map(entry => isAccepted(entry, accept))).toEqual([true, true, true, false]);
});

/**
 * Encoding also escapes commas, so the markup is everything after the address's only comma; a
 * later test splits it there.
 */
const picture = (color: string) =>
  `data:image/svg+xml,${encodeURIComponent(`<svg xmlns="http://www.w3.org/2000/svg" width="300" height="200"><rect width="300" height="200" fill="${color}"/></svg>`)}`;

test('a file name can’t hide its extension behind reading marks', async () => {
  // Left in, U+202E would show the rest backwards, as `工资表exe.xlscx`, and the name would seem to
  // end in something other than `.exe`.
  render(<FileTiles look="rows" files={[{ name: '工资表\u202Excslx.exe' }]} />);
  await expect.element(page.getByText('工资表xcslx.exe', { exact: true })).toBeVisible();
});

test('an image opens the preview over all images; closing gives the focus back', async () => {
  const files = [
    { name: '合同.pdf', url: 'https://example.com/a.pdf' },
    ...['一', '二', '三'].map(name => ({ name, url: picture('teal'), isImage: true })),
  ];
  render(<FileTiles files={files} />);
  const tile = page.getByRole('button', { name: '查看一' });
  await expect.element(tile).toBeVisible();
  (tile.element() as HTMLElement).focus();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('1 / 3')).toBeVisible();
  await userEvent.keyboard('{ArrowLeft}');
  await expect.element(page.getByRole('img', { name: '三' })).toBeVisible();
  const scale = () => /scale\(([\d.]+)\)/.exec(page.getByRole('img', { name: '三' }).element().getAttribute('style')!)![1];
  // Two steps of 0.25 take the scale from 1 to 1.5.
  await userEvent.keyboard('++');
  await until(() => scale() === '1.5');
  await userEvent.keyboard('0');
  await until(() => scale() === '1');
  await userEvent.keyboard('{Escape}');
  await until(() => document.activeElement === tile.element());
});

test('an image at an address is saved by its bytes; a failure is reported and leaves the page', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const images = [{ src: picture('teal'), name: '凭证' }];
  const Opener = () => {
    const { openImagePreview } = useImagePreview();
    return (
      <button type="button" onClick={() => openImagePreview({ images })}>
        打开
      </button>
    );
  };
  render(<Opener />);
  await page.getByRole('button', { name: '打开' }).click();
  const download = page.getByRole('button', { name: '下载图片' });
  const pictureFile = await savedFile(async () => {
    await download.click();
    await expect.element(download).toBeEnabled();
  });
  expect([pictureFile?.name, await pictureFile?.content.text()]).toEqual(['凭证', expect.stringContaining('<svg')]);

  const refused = vi.spyOn(window, 'fetch').mockRejectedValue(new TypeError('Failed to fetch'));
  await download.click();
  await see('图片下载失败，请重试');
  refused.mockRestore();
});

test('an image that fails to load can be tried again; a loaded one is loaded once', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  // A blank address counts as unavailable: the session rejects it and forgets the key, so that a
  // retry calls `load` again.
  const load = vi.fn(async () => '');
  const second = vi.fn(async () => new Blob([decodeURIComponent(picture('navy').split(',')[1])], { type: 'image/svg+xml' }));
  const Opener = () => {
    const { openImagePreview } = useImagePreview();
    return (
      <button
        type="button"
        onClick={() =>
          openImagePreview({
            images: [
              { name: '甲', load },
              { name: '乙', load: second },
            ],
            presentation: 'screenshot',
          })
        }
      >
        打开
      </button>
    );
  };
  render(<Opener />);
  await page.getByRole('button', { name: '打开' }).click();
  await expect.element(page.getByRole('alert')).toHaveTextContent('图片资源不可用');
  load.mockResolvedValue(picture('teal'));
  await page.getByRole('button', { name: '重试' }).click();
  await expect.element(page.getByRole('img', { name: '甲' })).toBeVisible();
  for (const name of ['乙', '甲', '乙']) {
    await page.getByRole('button', { name: '下一张图片' }).click();
    await expect.element(page.getByRole('img', { name })).toBeVisible();
  }
  // `甲` was loaded twice, once in vain and once on retry; its return visit and the second one to
  // `乙` came from the cache.
  expect([load.mock.calls.length, second.mock.calls.length]).toEqual([2, 1]);
  expect(page.getByRole('button', { name: '下载图片' }).elements()).toEqual([]);
});

test('an image that arrives after the preview has closed leaves no object URL', async () => {
  const addresses = new Set<string>();
  const session = new PreviewResourceSession(
    () => {
      addresses.add('blob:1');
      return 'blob:1';
    },
    address => addresses.delete(address),
  );
  const image = later<Blob>();
  const resolved = session.resolve({ load: () => image.promise }, 'a');
  // Nothing is owned yet, so `dispose` has nothing to revoke. The load that finishes later must
  // create its address, revoke it at once and reject.
  session.dispose();
  image.resolve(new Blob());
  await expect(resolved).rejects.toThrow('disposed');
  expect(addresses.size).toBe(0);
});

// 120.4 is rounded to 120, a missing width becomes 400, and an existing query is extended with
// `&`. Addresses without an http or https scheme are returned unchanged.
test.each([
  ['https://img.test/a.png', 120.4, 'https://img.test/a.png?imageMogr2/thumbnail/120x/format/webp/quality/80'],
  ['HTTP://img.test/a.png?v=1', undefined, 'HTTP://img.test/a.png?v=1&imageMogr2/thumbnail/400x/format/webp/quality/80'],
  ['data:image/png;base64,AA', 120, 'data:image/png;base64,AA'],
  ['/files/a.png', 120, '/files/a.png'],
  [undefined, 120, ''],
])('the thumbnail of %s', (url, width, expected) => {
  expect(thumbnailUrl(url, width)).toBe(expected);
});

test('a paste without a file list gives the files among its items', () => {
  const file = new File(['1'], '截图.png');
  // `files` is empty below, so the result can come only from these; an entry of kind `file` may
  // still yield null and is left out.
  const items = [
    { kind: 'string', getAsFile: () => null },
    { kind: 'file', getAsFile: () => file },
    { kind: 'file', getAsFile: () => null },
  ];
  expect(filesFromTransfer({ files: [], items } as unknown as DataTransfer)).toEqual([file]);
  expect(filesFromTransfer(null)).toEqual([]);
});

test('cells of a spreadsheet are pasted as text into a field, elsewhere as their picture', async () => {
  const cells = new DataTransfer();
  cells.items.add(new File(['1'], 'image.png', { type: 'image/png' }));
  cells.setData('text/plain', '￥1,234.50');
  cells.setData('text/html', '<table><tr><td>￥1,234.50</td></tr></table>');
  // Unlike the cells, this carries no plain text, and it is still taken as a picture while the
  // field has the focus.
  const copiedPicture = new DataTransfer();
  copiedPicture.items.add(new File(['1'], 'image.png', { type: 'image/png' }));
  copiedPicture.setData('text/html', '<img src="a.png">');
  render(<input aria-label="金额" />);
  const taken = () => [cells, copiedPicture].map(transfer => filesFromTransfer(transfer).length);
  expect(taken()).toEqual([1, 1]);
  await page.getByLabelText('金额').click();
  expect(taken()).toEqual([0, 1]);
});
