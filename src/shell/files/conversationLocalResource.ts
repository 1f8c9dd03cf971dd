/*
 * Turns the text by which a conversation names a file into a real path plus a preview address. The
 * text is first reduced to a path and a project folder, then expanded into candidate paths, and
 * the first candidate that is a regular file wins. Relative names must stay inside the project,
 * even through links.
 */
import { statSync } from 'node:fs';
import { fileURLToPath } from 'node:url';
import type { LocalResource, LocalResourceInput } from '../../../common/bridge/index';
import { isWithin } from '../../insideFolder';
import { isNetworkPath, localFiles, projectFileUrl, withDecoded } from './projectFileProtocol';

const unavailable: LocalResource = { available: false };

/** Checks whether a file named in a conversation exists on this computer, without opening it. */
export function resolveConversationLocalResource(
  input: Partial<LocalResourceInput> | undefined,
  currentDeviceId: string,
  files = localFiles,
): LocalResource {
  const { path } = files;
  // Input without a device id counts as belonging to this computer.
  if (input?.deviceId && input.deviceId !== currentDeviceId) return unavailable;
  const named = namedPath(input?.url, input?.projectRoot, path.sep === '\\');
  if (!named?.path || /^(?![a-z]:[\\/])[a-z][a-z\d+.-]*:/i.test(named.path)) return unavailable;

  const isAbsolute = path.isAbsolute(named.path);
  const { root } = named;
  if (!isAbsolute && (!path.isAbsolute(root) || isNetworkPath(root, files))) return unavailable;
  // "3#仓库.xlsx" is a file name too, so the text is tried as it stands before its query or fragment is dropped.
  const texts = [named.path, named.path.replace(/[?#].*$/s, '')].flatMap(withDecoded);
  const candidates = texts.flatMap(text => {
    // Without its leading slashes, even a decoded "\\host\share\a.png" becomes a name below the
    // project.
    const below = text.replace(/^[\\/]+/, '');
    return [...(path.isAbsolute(text) ? [text] : []), ...(isAbsolute ? [] : [path.join(root, below), path.join(root, 'public', below)])];
  });
  for (const candidate of candidates) {
    // Must come before `realPath`, since the lookup itself would already contact the other
    // computer.
    if (isNetworkPath(candidate, files)) continue;
    const real = realPath(candidate);
    // Both sides are resolved, so a link inside the project that leads out is refused, while a
    // project folder that is itself a link still works.
    if (!real || (!isAbsolute && !isWithin(realPath(root) ?? root, real, path)) || !statSync(real).isFile()) continue;
    return { available: true, path: real, previewUrl: projectFileUrl(path.dirname(real), path.basename(real)) };
  }
  return unavailable;

  function realPath(candidate: string): string | undefined {
    try {
      return files.realpath(candidate);
    } catch (error) {
      // Missing files just move on to the next candidate; other errors, such as denied access,
      // reach the caller.
      if (['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '')) return undefined;
      throw error;
    }
  }
}

function namedPath(url: unknown, projectRoot: unknown, windows: boolean): { path: string; root: string } | undefined {
  const text = typeof url === 'string' ? url.trim() : '';
  const root = typeof projectRoot === 'string' ? projectRoot : '';
  if (/^qiwu-project:/i.test(text)) {
    const { searchParams } = new URL(text);
    return { path: searchParams.get('path') ?? '', root: root || (searchParams.get('root') ?? '') };
  }
  if (!/^file:/i.test(text)) return { path: text, root };
  try {
    return { path: fileURLToPath(text, { windows }), root };
  } catch {
    return undefined; // not a local file
  }
}
