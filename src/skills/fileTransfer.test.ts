/*
 * Moves files both ways between a server and a web page in an Electron window: a download goes
 * into an upload field, and a page's picture or linked file is taken out. One local site and one
 * hidden window serve the three tests, and each test loads the pages it needs. The upload pages
 * show in their title which file arrived, and uploadBuffer hands back the name, type and size of
 * what was captured.
 */
import { BrowserWindow } from 'electron';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Site, startSite } from '../../tests/support/site';
import { captureActiveBrowserMedia, uploadFileToActiveBrowserPage } from './browserFileTransfer';

const picture = (size: number) => `<svg xmlns="http://www.w3.org/2000/svg" width="${size}" height="${size}"/>`;
const svg = { 'content-type': 'image/svg+xml' };
let site: Site;
let window: BrowserWindow;
beforeAll(async () => {
  site = await startSite(({ url = '', headers: { cookie = '' } }) => {
    // /big merely declares 60 MB, while /endless sends 51 MB in chunks without giving a length, so
    // the second is noticed only by counting bytes.
    if (url === '/big') return { headers: { 'content-length': 60 * 1024 * 1024 } };
    if (url === '/endless') return { body: Buffer.alloc(51 * 1024 * 1024), headers: { 'transfer-encoding': 'chunked' } };
    if (url === '/small.svg' || url === '/large') {
      return cookie.includes('user=1') ? { body: picture(url === '/large' ? 90 : 20), headers: svg } : { status: 403 };
    }
    if (url === '/links') return '<a href="/about">关于</a><a href="/%E6%8A%A5%E8%A1%A8.csv">报表</a>';
    if (url === '/pictures') return { body: '<img src="/small.svg" alt="头像"><img src="/large">', headers: { 'set-cookie': 'user=1' } };
    if (url === '/stuck') return `<input type="file" onchange="document.title = this.files[0].name"><img src="/endless.png">`;
    // One byte of the promised 1000 arrives, which keeps /stuck loading.
    if (url === '/endless.png') return { body: 'x', headers: { 'content-type': 'image/png', 'content-length': 1000 } };
    if (url === '/form') {
      // The first field has no label and sets no title, so a file put there would fail the title
      // check.
      return `<input type="file"><label>上传合同<input type="file" onchange="document.title = this.files[0].name + this.files[0].type"></label>`;
    }
    // Other paths are answered as a PDF whatever their extension, and 内容 takes 6 bytes in UTF-8.
    return { body: '内容', headers: { 'content-type': 'application/pdf' } };
  });
  window = new BrowserWindow({ show: false, width: 800, height: 600 });
});
afterAll(() => {
  window.destroy();
  return site.close();
});
const open = async (path: string) => {
  await window.loadURL(site.origin + path);
  return window.webContents;
};

test('a file from the server reaches the field that the hint describes', async () => {
  const webContents = await open('/form');
  const fileUrl = `${site.origin}/files/${encodeURIComponent('合同.docx')}`;
  expect(await uploadFileToActiveBrowserPage({ webContents, fileUrl, hint: '合同' })).toBe('已把文件「合同.docx」填入网页上传框');
  expect(await webContents.executeJavaScript('document.title')).toBe('合同.docxapplication/pdf');

  const upload = (path: string) => uploadFileToActiveBrowserPage({ webContents, fileUrl: site.origin + path });
  await expect(upload('/big')).rejects.toThrow('文件超过 50MB，暂不支持上传');
  await expect(upload('/endless')).rejects.toThrow('文件超过 50MB，暂不支持上传');
  await window.loadURL('about:blank');
  await expect(upload('/a.pdf')).rejects.toThrow('当前不是可操作的网页，请先打开一个普通网页');
});

test('a page that never finishes loading still gets its file', async () => {
  const { webContents } = window;
  window.loadURL(`${site.origin}/stuck`).catch(() => {}); // aborted by the next navigation
  const see = (code: string) => webContents.mainFrame.executeJavaScript(code).catch(() => undefined);
  // One image in the document means that the parser is past the input, which stands before it.
  await expect.poll(() => see('location.pathname + document.images.length')).toBe('/stuck1');
  await uploadFileToActiveBrowserPage({ webContents, fileUrl: `${site.origin}/a.pdf` });
  expect(await see('document.title')).toBe('a.pdf');
});

test('a page’s main image is downloaded with the page’s session', async () => {
  const take = async (path: string, hint = '') => {
    const webContents = await open(path);
    return captureActiveBrowserMedia({ webContents, hint, uploadBuffer: async (bytes, name, type) => [name, type, bytes.length] });
  };
  // Without a hint, the 90-pixel picture wins over the 20-pixel one before it. Its path has no
  // extension, so the name is made of digits and the subtype svg+xml. Both pictures answer 403
  // without the cookie that /pictures sets.
  expect(await take('/pictures')).toEqual([expect.stringMatching(/^file-\d+\.svg\+xml$/), 'image/svg+xml', picture(90).length]);
  expect(await take('/pictures', '头像')).toEqual(['small.svg', 'image/svg+xml', picture(20).length]);
  // With no picture on the page, the link to a file is taken and /about is passed over.
  expect(await take('/links')).toEqual(['报表.csv', 'application/pdf', 6]);
  await expect(take('/form')).rejects.toThrow('页面上没有找到匹配的图片或可下载文件');
});
