const maxNameLength = 64;

/** Validates and normalizes a name, which is used as a folder name and as a server name in the engine's configuration. */
export function toLibraryName(given: unknown, what: '技能名' | '服务名', refusal = `${what}只能包含字母、数字、-、_、.`): string {
  const name = String(given ?? '')
    .trim()
    .toLowerCase();
  // Some systems drop trailing dots from folder names, so "a." would mean the folder "a", and "..." the parent of all skills.
  if (!/^[a-z0-9._-]*[a-z0-9_-]$/.test(name)) throw new Error(refusal);
  if (name.length > maxNameLength) throw new Error(`${what}不能超过 ${maxNameLength} 个字符`);
  return name;
}

/** Whether a name is safe as a single folder name. Skills installed by the engine may have names that the library wouldn't allow. */
export const isFolderName = (name: string) => /[^.]/.test(name) && !/[\\/]/.test(name);
