/*
 * Offers new versions of the client, if wanted with a chosen fault in the download. The operator's
 * form adds a `Release` to a saved list, whose last entry is the one on offer. The update check
 * describes that entry, and the download route streams its content or, for a name ending in
 * `.sig`, returns a signature. The key pair is made anew at each start and isn't saved, so a
 * client needs the public key of the current run.
 */
import { generateKeyPairSync, sign } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';
import { type Area, html, Refusal, Reply } from '../../kit';

/**
 * The keys are what the form posts and a release stores; the values are labels for the operator.
 */
const faults = { none: '正常', cut: '下载到一半中断', damaged: '内容损坏', unsigned: '没有签名' };

interface Release {
  version: string;
  minimumSupportedVersion: string;
  notes: string;
  /** The path of a local installer; if empty, a 24 MB dummy file is served slowly. */
  file: string;
  fault: keyof typeof faults;
}
/**
 * Any other platform gets the ending `AppImage` in the update check.
 */
const extensions: Record<string, string> = { darwin: 'dmg', win32: 'exe' };
const sampleBytes = 24 * 1024 * 1024;
const chunkBytes = 1024 * 1024;

/** New versions of the client: what is offered, the installer, and its signature. */
export const updates: Area = kit => {
  const releases = kit.records.list<Release>('clientReleases');
  const { publicKey, privateKey } = generateKeyPairSync('ec', { namedCurve: 'P-256' });
  // A local file is read again on each call, so replacing it changes size and signature at once.
  // The dummy repeats a fixed text and is the same for every request.
  const contentOf = ({ file }: Release) => (file ? readFileSync(file) : Buffer.alloc(sampleBytes, 'qiwu '));
  function offered() {
    const release = releases.at(-1);
    if (!release) throw new Refusal(404, '没有新版本', 'NOT_FOUND');
    return release;
  }

  kit.on('GET /api/desktop-agent/client-update', ({ query }) => {
    const release = releases.at(-1);
    // With nothing on offer, the client gets its own version back and so finds nothing newer.
    if (!release) return { latestVersion: query.get('version') ?? '' };
    const { version, minimumSupportedVersion, notes } = release;
    const fileName = `栖梧AI-${version}.${extensions[query.get('platform') ?? ''] ?? 'AppImage'}`;
    return {
      latestVersion: version,
      minimumSupportedVersion,
      notes,
      fileName,
      fileSize: contentOf(release).length,
      downloadUrl: `${kit.origin()}/client-releases/${encodeURIComponent(fileName)}`,
    };
  });

  kit.on('GET /client-releases/:name', ({ params }) => {
    // The name only decides between installer and signature; the content is that of the latest
    // release, whatever version the name states.
    const release = offered();
    const content = contentOf(release);
    if (params.name.endsWith('.sig')) {
      if (release.fault === 'unsigned') throw new Refusal(404, '没有签名', 'NOT_FOUND');
      // The undamaged content is signed even if the fault is `damaged`, so the signature doesn't
      // fit the bytes that were sent.
      return new Reply(sign('sha256', content, privateKey), { headers: { 'content-type': 'application/octet-stream' } });
    }
    async function* body() {
      const half = content.length / 2;
      for (let at = 0; at < content.length; at += chunkBytes) {
        // `subarray` shares its memory with `content`, so a copy is made before a byte is altered.
        const chunk = Buffer.from(content.subarray(at, at + chunkBytes));
        // Flipping one bit per chunk keeps the length right, so the damage shows only when the
        // content is verified.
        if (release.fault === 'damaged') chunk[0] ^= 1;
        // For the 24 MB dummy, half is 12 MB: twelve whole chunks pass, then half of the
        // thirteenth is sent, and the stream breaks at 12.5 MB.
        if (release.fault === 'cut' && at + chunkBytes > half) {
          yield chunk.subarray(0, chunk.length / 2);
          await wait(100); // lets the chunk be sent before the connection is cut
          throw new Error('The connection breaks off, as asked');
        }
        yield chunk;
        // Only the dummy is slowed down: 24 chunks with 150 ms after each take about 3.6 seconds.
        if (!release.file) await wait(150);
      }
    }
    // The full length is announced even if the stream will break off, so a client can tell that
    // bytes are missing.
    return new Reply(body(), { headers: { 'content-type': 'application/octet-stream', 'content-length': String(content.length) } });
  });

  // The public key that a client needs (as QIWU_UPDATE_PUBLIC_KEY) to trust these installers.
  kit.on('GET /client-releases/key', () => new Reply(publicKey.export({ format: 'der', type: 'spki' }).toString('base64')));

  kit.operator.section('客户端新版本', () => {
    const current = releases.at(-1);
    const options = Object.entries(faults).map(([value, label]) => html`<option value="${value}">${label}</option>`);
    return html`<p class="soft">${current ? `正在提供 ${current.version}（${faults[current.fault]}）` : '没有提供新版本。'}</p>
<form method="post" action="/operator/updates"><input name="version" placeholder="版本号，如 1.1.0" required>
<input name="minimumSupportedVersion" placeholder="最低可用版本"><input name="notes" placeholder="更新说明" size="30">
<input name="file" placeholder="本机安装包路径（可空）" size="30"><select name="fault">${options}</select><button>提供</button></form>
<form method="post" action="/operator/updates/withdraw"><button>撤回</button></form>`;
  });
  kit.operator.action('updates', ({ version = '', minimumSupportedVersion = '', notes = '', file = '', fault = 'none' }) => {
    // Numbers separated by dots: `1` and `1.1.0` pass, `v1.1` and `1.1-beta` don't.
    if (!/^\d+(\.\d+)*$/.test(version.trim())) return '请填写版本号，如 1.1.0';
    if (file && !existsSync(file)) return '安装包文件不存在';
    // An unknown fault becomes `none`. `Object.hasOwn` ignores inherited names such as `toString`,
    // which `in` would accept.
    releases.push({
      version: version.trim(),
      minimumSupportedVersion,
      notes,
      file,
      fault: Object.hasOwn(faults, fault) ? (fault as Release['fault']) : 'none',
    });
    kit.records.save();
    return `已提供 ${version.trim()}，客户端在启动后、每 4 小时和手动检查时会发现它`;
  });
  kit.operator.action('updates/withdraw', () => {
    // Clears all releases and not just the last, or the previous version would be on offer again.
    releases.length = 0;
    kit.records.save();
    return '已撤回';
  });
};
