/*
 * Moves an application's `main` between a local folder and the server as one bundle file, and
 * downloads templates. Both directions borrow a temporary file from withBundleFile, which removes
 * its folder when the work ends. Fetching stores the bundle on disk and then lets Git read it;
 * sending packs the bundle, obtains an upload credential, uploads the file and posts the push
 * last, because the push names the uploaded URL.
 */
import { createWriteStream, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { ReadableStream } from 'node:stream/web';
import { rethrowConnectionError } from '../../lostConnection';
import type { DesktopAgentJson } from './desktopAgentJson';
import { cloudHead } from './projectRepository';
import type { createGit } from './runGit';
import { readCredential, uploadFile } from './uploadFile';

interface Server {
  apiJson: DesktopAgentJson;
  /** The server's origin. */
  apiBase(): string;
}

/** The code that the server has of an application. It travels as Git bundles of `main`, so no remote or Git login is needed. */
export function createCloudCopy(git: ReturnType<typeof createGit>, { apiJson, apiBase }: Server, token: string) {
  // The token is checked at each use, not at creation, so a copy can be created with an empty
  // token and fails only when something is asked of it.
  function deviceToken() {
    if (!token) throw new Error('当前桌面端尚未完成设备绑定');
    return token;
  }
  // Encoding keeps an id that contains a slash or question mark within one path segment.
  const pathOf = (projectId: string) => `/api/desktop-agent/code/projects/${encodeURIComponent(projectId)}`;
  const statusOf = (projectId: string) => apiJson(`${pathOf(projectId)}/repository`, deviceToken());
  const post = (path: string, body: object) => apiJson(path, deviceToken(), { method: 'POST', body: JSON.stringify(body) });

  // Hands back the raw response because bundles and templates are binary. A refusal is reported in
  // the server's own words if it sent an `error` text, otherwise as `failure` with the status,
  // such as 仓库下载失败（404）.
  async function download(path: string, failure: string, signal?: AbortSignal) {
    const headers = { Authorization: `Bearer ${deviceToken()}` };
    const response = await fetch(apiBase() + path, { headers, signal }).catch(rethrowConnectionError);
    if (response.ok) return response;
    const answer = (await response.json().catch(() => undefined)) as { error?: unknown } | undefined;
    throw new Error((typeof answer?.error === 'string' && answer.error) || `${failure}（${response.status}）`);
  }

  async function uploadBundle(projectId: string, path: string, signal?: AbortSignal) {
    const content = readFileSync(path);
    const fileName = `${projectId}-${Date.now()}.bundle`;
    // The announced size and the uploaded file come from the same buffer, so they cannot differ.
    const answer = await post(`${pathOf(projectId)}/repository-upload-credential`, { fileName, size: content.length });
    const credential = readCredential(answer, '平台未返回有效的仓库上传凭证');
    const file = new File([content], fileName, { type: 'application/octet-stream' });
    return { bundleUrl: await uploadFile(credential, file, '仓库上传失败', signal), bundleSize: content.length };
  }

  return {
    /** Throws while the computer isn't bound. */
    assertBound: () => void deviceToken(),
    statusOf,

    /** Fetches the cloud copy's `main` into a separate ref. */
    fetchMain: (folder: string, projectId: string, signal?: AbortSignal) =>
      withBundleFile(projectId, async file => {
        const { body } = await download(`${pathOf(projectId)}/repository/bundle`, '仓库下载失败', signal);
        if (body) await pipeline(Readable.fromWeb(body as ReadableStream), createWriteStream(file)).catch(rethrowConnectionError);
        // Covers both a response without a body, which leaves no file at all, and an empty
        // download.
        if (!statSync(file, { throwIfNoEntry: false })?.size) throw new Error('云端仓库没有返回可下载的代码内容');
        // Force the update: the folder may have been synced with a different project before.
        await git(folder, ['fetch', file, `+refs/heads/main:${cloudHead}`]);
      }),

    /** Sends `main`, with what the server is told of the push. */
    sendMain: (folder: string, projectId: string, push: object, signal?: AbortSignal) =>
      withBundleFile(projectId, async file => {
        await git(folder, ['bundle', 'create', file, 'refs/heads/main']);
        // The upload finishes before the push is posted, and its URL and size override fields of
        // the same name in `push`.
        return post(`${pathOf(projectId)}/repository/push`, { ...push, ...(await uploadBundle(projectId, file, signal)) });
      }),

    async downloadTemplate(templateId: string): Promise<Uint8Array> {
      const response = await download(`/api/desktop-agent/code/templates/${encodeURIComponent(templateId)}/download`, '模板下载失败');
      return new Uint8Array(await response.arrayBuffer().catch(rethrowConnectionError));
    },
  };
}

async function withBundleFile<Answer>(projectId: string, work: (file: string) => Promise<Answer>): Promise<Answer> {
  const folder = mkdtempSync(join(tmpdir(), 'qiwu-repository-'));
  try {
    // Without this `await` the folder would be deleted while the work is still using the file.
    return await work(join(folder, `${encodeURIComponent(projectId)}.bundle`));
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
