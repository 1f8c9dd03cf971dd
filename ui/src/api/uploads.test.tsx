/*
 * Uploads real files from a browser page to a server and reads them back, then covers the
 * failures: full storage, a vanished file, an abort, a wrong type and an excessive size.
 * Credentials come from the server except where a test needs a special address or limit and
 * replaces the request for them.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { commands, userEvent } from 'vitest/browser';
import {
  authApi,
  enterpriseApi,
  type UploadCredential,
  uploadDocumentFile,
  uploadFileByCredential,
  uploadImageByCredential,
  uploadKnowledgeFile,
  uploadLicenseFile,
  uploadOfferAttachment,
  uploadResumeFile,
} from '.';

beforeEach(async () => {
  await authApi.login({ account: '13800000002', password: 'qiwu2026' });
});

const textOf = async (url: string) => (await fetch(url)).text();

test('a document is stored, with its progress', async () => {
  const progress: number[] = [];
  const offer = await uploadOfferAttachment(new File(['薪资方案'], '方案 1.txt', { type: 'text/plain' }), percent =>
    progress.push(percent),
  );
  // The size counts bytes, not characters: four Chinese characters of three UTF-8 bytes each make
  // 12.
  expect(offer).toMatchObject({ fileName: '方案 1.txt', mimeType: 'text/plain', fileSize: 12 });
  expect(await textOf(offer.fileUrl)).toBe('薪资方案');
  expect(progress.at(-1)).toBe(100);
});

test('a knowledge file without a type takes that of the credential', async () => {
  // Without a type option, the file's type is an empty string, so only the credential can supply
  // one.
  const file = new File(['# 茶'], '说明.md');
  const uploaded = await uploadKnowledgeFile(file);
  const stored = await fetch(uploaded.fileUrl);
  expect(uploaded).toMatchObject({ originalName: '说明.md', mimeType: expect.stringContaining('text/markdown') });
  expect(stored.headers.get('content-type')).toContain('text/markdown');
});

test('a file is uploaded also when the page’s storage is full', async () => {
  // Keeps the real operation, which the replacement below still calls; only the address of the
  // answer is changed.
  const { createFileUploadCredential: ask } = enterpriseApi;
  const accessUrl = 'https://files.example/1.txt';
  vi.spyOn(enterpriseApi, 'createFileUploadCredential').mockImplementationOnce(async (...given) => ({
    credential: { ...(await ask(...given)).credential, accessUrl },
  }));
  // Noting the host of the new address must not make the upload fail when storage refuses to
  // write.
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError');
  });
  expect(await uploadFileByCredential(new File(['x'], '1.txt'))).toMatchObject({ fileUrl: accessUrl });
});

test('a file that was removed after it was chosen is named as the reason', async () => {
  const path = `.cache/${crypto.randomUUID()}.txt`;
  await commands.writeFile(path, '余额');
  // The file has to come from the disk through an input: a File built in memory could not
  // disappear.
  const input = document.body.appendChild(Object.assign(document.createElement('input'), { type: 'file' }));
  await userEvent.upload(input, path);
  const [file] = input.files!;
  // Shows that the file was readable before it is removed.
  expect(await file.text()).toBe('余额');
  await commands.removeFile(path);
  // The first posts with fetch and the second with XMLHttpRequest, which look for the unreadable
  // file in separate places.
  for (const send of [uploadFileByCredential, uploadKnowledgeFile, enterpriseApi.validateHrLeaveBalanceImport])
    await expect(send(file)).rejects.toThrow(/^无法读取“.*选择后有改动、被移走/);
  input.remove();
});

test('an aborted upload is reported as aborted', async () => {
  const stop = new AbortController();
  const large = new File([new Uint8Array(30_000_000)], 'a.bin');
  // The first progress report aborts the upload; the file is large so that it is still under way
  // by then.
  const upload = uploadKnowledgeFile(large, () => stop.abort(), stop.signal);
  await expect(upload).rejects.toThrow('上传已取消');
});

test.each([
  ['a text as résumé', () => uploadResumeFile(new File(['x'], 'a.txt')), '仅支持 PDF、DOC 或 DOCX 简历'],
  ['a table as document', () => uploadDocumentFile(new File(['x'], 'a.xlsx'), 'files'), '仅支持图片、PDF、DOC 或 DOCX文件'],
  ['a document as image', () => uploadImageByCredential(new File(['x'], 'a.pdf', { type: 'application/pdf' })), '仅支持图片上传'],
  ['a text as licence', () => uploadLicenseFile(new File(['x'], 'a.txt', { type: 'text/plain' })), '证照仅支持图片或 PDF 文件'],
])('%s is refused before any request', async (_case, upload, message) => {
  // The type check has to come first, so that a refused file costs no credential.
  const ask = vi.spyOn(enterpriseApi, 'createFileUploadCredential');
  await expect(upload()).rejects.toThrow(message);
  expect(ask).not.toHaveBeenCalled();
});

describe('the size limit', () => {
  // Holds just the fields that are read before the size check refuses the file.
  const limited = (maxSize: number) => ({ credential: { maxSize, formData: {} } as UploadCredential });
  // The name in capitals also has to pass as a document.
  const file = new File([new Uint8Array(11 * 1024 * 1024)], 'A.PDF', { type: 'application/pdf' });

  test.each([
    ['cut', () => uploadDocumentFile(file, 'files'), '文件大小不能超过 10MB'],
    ['rounded up', () => uploadFileByCredential(file), '文件大小不能超过 11MB'],
    ['not told', () => uploadResumeFile(file), '文件超过大小限制'],
  ])('is %s in its message', async (_case, upload, message) => {
    // The file has 11 MB and the limit is 10.5 MB: wholeMb cuts this to 10, uploadFileByCredential
    // rounds it up to 11, and the résumé upload names no number.
    vi.spyOn(enterpriseApi, 'createFileUploadCredential').mockResolvedValueOnce(limited(10.5 * 1024 * 1024));
    await expect(upload()).rejects.toThrow(message);
  });
});
