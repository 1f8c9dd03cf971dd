const longestName = 64;

/** A name as it is kept: it becomes a folder and the name of a server in the engine's configuration. */
export function toLibraryName(given: unknown, what: '技能名' | '服务名', refusal = `${what}只能包含字母、数字、-、_、.`): string {
  const name = String(given ?? '')
    .trim()
    .toLowerCase();
  // Some systems drop dots at a folder's end, so "a." would be the folder of "a" and "..." that of them all.
  if (!/^[a-z0-9._-]*[a-z0-9_-]$/.test(name)) throw new Error(refusal);
  if (name.length > longestName) throw new Error(`${what}不能超过 ${longestName} 个字符`);
  return name;
}

/** Whether a name can only mean a folder of its own. Skills that the engine installed may have names that the library wouldn't give. */
export const isFolderName = (name: string) => /[^.]/.test(name) && !/[\\/]/.test(name);
