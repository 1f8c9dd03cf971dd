import { isLibraryName, libraryName, maxNameLength } from '../../../common/skillName';

/** Validates and normalizes a name, which is used as a folder name and as a server name in the engine's configuration. */
export function toLibraryName(given: unknown, what: '技能名' | '服务名', refusal = `${what}只能包含字母、数字、-、_、.`): string {
  const name = libraryName(String(given ?? ''));
  if (isLibraryName(name)) return name;
  throw new Error(name.length > maxNameLength ? `${what}不能超过 ${maxNameLength} 个字符` : refusal);
}

/** Whether a name is safe as a single folder name. Skills installed by the engine may have names that the library wouldn't allow. */
export const isFolderName = (name: string) => /[^.]/.test(name) && !/[\\/]/.test(name);
