const edge = '[\\w\\-./@\'"`]';
const standingAlone = (word: string) => new RegExp(`(?<!${edge})${word}(?!${edge})`, 'gi');
const engineName = standingAlone('zaru(?:[-_]build)?');
const vendorName = standingAlone('xai');

/** Replaces the engine's name with neutral words, except inside code. */
export const withoutEngineName = (value: unknown): string => String(value || '').replace(engineName, 'AI 编程引擎');

/** Also replaces the name of the engine's vendor, which an answer about companies may mention. */
export const publicText = (value: unknown): string => withoutEngineName(value).replace(vendorName, '模型服务');
