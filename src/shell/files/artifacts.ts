import { extname, resolve, sep } from 'node:path';
import type { ImagePreview } from '../../../common/bridge/index';
import { isFile } from '../../pathKinds';
import { isNetworkPath, localFiles } from './projectFileProtocol';

interface Options {
  /** Electron's `shell`. */
  shell: { showItemInFolder(path: string): void; openPath(path: string): Promise<string> };
  copyFiles(paths: string[]): Promise<void>;
}

const previewTypes = ['.png', '.jpg', '.jpeg', '.webp', '.gif', '.bmp', '.heic'];
const listOf = (value: unknown, max: number): unknown[] => (Array.isArray(value) ? value.slice(0, max) : []);

/** Types that the system runs instead of showing them. Files that a task made lack the mark that makes it ask first. */
const programTypes = new Set(
  (
    'exe com scr pif msi msp mst msix appx appxbundle msixbundle bat cmd ps1 psm1 vbs vbe js jse wsf wsh wsc sct hta cpl msc jar lnk url scf inf reg ' +
    'chm application appref-ms settingcontent-ms diagcab jnlp xll gadget app command tool terminal workflow scpt applescript pkg mpkg dmg iso img vhd vhdx sh bash zsh csh fish run bin appimage desktop py pyw rb pl'
  )
    .split(' ')
    .map(type => `.${type}`),
);

/** The absolute path of an existing file that is neither hidden nor in a hidden folder; else the empty string. */
function resolveVisibleArtifactFile(path: unknown): string {
  if (typeof path !== 'string' || isNetworkPath(path, localFiles)) return '';
  const whole = resolve(path);
  return whole.split(sep).some(part => part.startsWith('.')) || !isFile(whole) ? '' : whole;
}

/** Lets pages preview, open and copy the files that tasks created on this computer. */
export function createArtifacts({ shell, copyFiles }: Options) {
  return {
    reveal(path: unknown) {
      if (typeof path !== 'string' || isNetworkPath(path, localFiles) || !isFile(path)) return { revealed: false, error: '文件不存在' };
      shell.showItemInFolder(resolve(path));
      return { revealed: true };
    },

    async open(path: unknown) {
      const file = resolveVisibleArtifactFile(path);
      if (!file) return { opened: false, error: '文件不存在或属于隐藏文件' };
      // Windows ignores dots and spaces at the end of a name.
      if (programTypes.has(extname(file.replace(/[. ]+$/, '')).toLowerCase())) {
        shell.showItemInFolder(file);
        return { opened: true };
      }
      const error = await shell.openPath(file);
      return error ? { opened: false, error } : { opened: true };
    },

    /** A path counts as missing only when it is in `checked`. */
    status(paths: unknown) {
      const checked = listOf(paths, 500) as string[];
      return { existing: checked.map(resolveVisibleArtifactFile).filter(Boolean), checked };
    },

    async copy(artifacts: unknown) {
      const named = listOf(artifacts, 50).map(artifact => resolveVisibleArtifactFile((artifact as { path?: unknown } | null)?.path));
      const files = [...new Set(named.filter(Boolean))];
      if (files.length === 0) return { copied: false, count: 0, error: '没有可复制的产出物' };
      try {
        await copyFiles(files);
        return { copied: true, count: files.length, copiedAs: 'files' as const };
      } catch (error) {
        return { copied: false, count: 0, error: (error as Error)?.message || '复制文件失败' };
      }
    },

    /** One after another, so that only one large picture is in memory at a time. */
    async previews(paths: unknown, readThumbnail: (path: string) => Promise<string>) {
      const previews: ImagePreview[] = [];
      for (const given of listOf(paths, 80)) {
        const path = resolve(String(given ?? ''));
        const isPicture = !isNetworkPath(path, localFiles) && isFile(path) && previewTypes.includes(extname(path).toLowerCase());
        previews.push({ path, dataUrl: isPicture ? await readThumbnail(path).catch(() => '') : '' }); // a damaged picture gets no preview
      }
      return previews;
    },
  };
}
