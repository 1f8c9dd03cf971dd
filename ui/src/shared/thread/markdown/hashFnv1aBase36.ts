/** 32-bit FNV-1a over the text's UTF-16 code units, in base 36. */
export function hashFnv1aBase36(text: string): string {
  let hash = 2166136261;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16777619);
  return (hash >>> 0).toString(36);
}
