import { copyFileSync, mkdirSync, mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, resolve, sep } from 'node:path';
import type { TemplateWorkspace, TemplateWorkspaceRequest } from '../../common/bridge/code';
import { trimmed } from '../../common/looseValues';
import { isFolder } from '../pathKinds';
import { collectProjectFiles } from './publishing';

interface Options extends TemplateWorkspaceRequest {
  /** The folder in which new copies are created. */
  basePath?: string;
}

const copyMark = 'qiwu-template-';
const recoveryFolder = '.qiwu-template-recovery';

const safeName = (value: unknown) =>
  trimmed(value)
    .replace(/[^A-Za-z0-9_-]/g, '-')
    .slice(0, 64);

/** True for a folder created for a template submission, and for paths inside it. */
const isTemplateCopy = (path: string) =>
  resolve(path)
    .split(sep)
    .some(segment => segment.startsWith(copyMark));

/**
 * Copies the application for a template submission, with a pristine second copy inside for recovery, or reuses an earlier copy unchanged.
 */
export function prepareCodeTemplateWorkspace(options: Options): TemplateWorkspace {
  const [existing, source] = [trimmed(options.existingWorkspacePath), trimmed(options.sourcePath)];
  const answer = (workspacePath: string, fileCount: number) => ({
    workspacePath,
    sourcePath: source ? resolve(source) : workspacePath,
    recoveryPath: join(workspacePath, recoveryFolder, 'original'),
    fileCount,
  });
  if (existing && isTemplateCopy(existing) && isFolder(resolve(existing)))
    return answer(resolve(existing), collectProjectFiles(resolve(existing)).length);

  if (!source || !isFolder(resolve(source))) throw new Error('模板来源目录不存在');
  const base = resolve(trimmed(options.basePath) || tmpdir());
  mkdirSync(base, { recursive: true });
  const folder = mkdtempSync(join(base, `${copyMark}${safeName(options.projectId) || 'project'}-`));
  const workspace = join(folder, safeName(options.templateName) || 'template');
  const made = answer(workspace, 0);
  mkdirSync(made.recoveryPath, { recursive: true });
  const files = collectProjectFiles(resolve(source));
  for (const { absolutePath, relativePath } of files)
    for (const root of [workspace, made.recoveryPath]) {
      const target = join(root, relativePath);
      mkdirSync(dirname(target), { recursive: true });
      copyFileSync(absolutePath, target);
    }
  return { ...made, fileCount: files.length };
}
