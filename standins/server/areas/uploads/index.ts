/*
 * Issues upload credentials and takes in the files sent with them. A signed-in caller asks for a
 * credential, sends its form fields with the file to `POST /uploads`, and can then fetch the file
 * under the address promised beforehand. The random policy ties these steps together: it is the
 * key of the pending permission, part of the address, and passed to `storeFile`. Pending
 * permissions live in memory, so a restart of the server voids them.
 */
import { randomUUID } from 'node:crypto';
import { type CredentialRequest, type UploadCredential, uploadsTable } from '../../../../common/api/uploads';
import { company } from '../../company';
import { typeOf } from '../../fileTypes';
import { type Area, Refusal } from '../../kit';
import { readStored, serveStored, storeFile } from '../../storage';

interface Permission {
  maxSize: number;
  imagesOnly: boolean;
  contentType?: string;
  expiresAt: number;
}

const mb = 1024 * 1024;
/** The size limits by category; the default is 50 MB, or 20 MB for images. */
const limits: Record<string, number> = {
  'knowledge-files': 200 * mb,
  'video-reference': 500 * mb,
  'code-artifacts': 100 * mb,
  'finance-vouchers': 20 * mb,
  'recruitment-resumes': 20 * mb,
  'enterprise-licenses': 20 * mb,
};

/** The storage service that accepts uploads with a credential and serves the stored files. */
export const files: Area = kit => {
  const people = company(kit);
  const permissions = new Map<string, Permission>();

  // The image rule goes by the declared content type, and by the file name if none is declared.
  function permit({ fileName = 'file', contentType, category = 'files' }: CredentialRequest, imagesOnly: boolean): UploadCredential {
    if (imagesOnly && !(contentType || typeOf(fileName)).startsWith('image/')) throw new Refusal(400, '仅支持图片上传', 'NOT_AN_IMAGE');
    // No timer clears unused permissions, so issuing a new one sweeps out the expired.
    for (const [key, { expiresAt }] of permissions) if (expiresAt < Date.now()) permissions.delete(key);
    const policy = randomUUID();
    // Listed limits are already in bytes; the factor applies to the fallback alone. An unlisted
    // category gets 50 MB, or 20 MB for images.
    const maxSize = limits[category] ?? (imagesOnly ? 20 : 50) * mb;
    const type = contentType || typeOf(fileName);
    permissions.set(policy, { maxSize, imagesOnly, contentType: type, expiresAt: Date.now() + 60 * 60_000 });
    const address = `${kit.origin()}/files/${policy}/${encodeURIComponent(fileName)}`;
    const objectKey = `${category}/${policy}/${fileName}`;
    return {
      uploadUrl: `${kit.origin()}/uploads`,
      method: 'POST',
      formData: { key: objectKey, policy, 'Content-Type': type },
      accessUrl: address,
      objectKey,
      maxSize,
    };
  }

  kit.serve(uploadsTable, {
    createFileUploadCredential(call) {
      people.caller(call);
      return { credential: permit(call.body ?? {}, false) };
    },
    createImageUploadCredential(call) {
      people.caller(call);
      return { credential: permit(call.body ?? {}, true) };
    },
  });

  kit.on('POST /uploads', async ({ form }) => {
    const policy = String(form?.get('policy') ?? '');
    const permission = permissions.get(policy);
    if (!permission || permission.expiresAt < Date.now()) throw new Refusal(403, '上传凭证无效或已过期', 'INVALID_POLICY');
    const file = form?.get('file');
    if (!(file instanceof Blob)) throw new Refusal(400, '缺少文件', 'NO_FILE');
    if (file.size > permission.maxSize) throw new Refusal(413, '文件超过大小限制', 'FILE_TOO_LARGE');
    // Deleted before the first `await`, so two simultaneous uploads can't share it. A file refused
    // above leaves the credential usable.
    permissions.delete(policy); // a credential is valid for one file
    // The key is category, policy and name. Joining the rest keeps a name that contains a slash:
    // `files/<policy>/a/b.png` gives `a/b.png`.
    const [, , ...name] = String(form?.get('key')).split('/');
    storeFile(kit, name.join('/'), Buffer.from(await file.arrayBuffer()), file.type || permission.contentType, policy);
    return {};
  });

  kit.on('GET /files/:id/:name', ({ path, request }) => serveStored(readStored(kit, path), request.headers.range));
};
