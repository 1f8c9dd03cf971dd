const edge = '[\\w\\-./@\'"`]';
const standingAlone = (word: string) => new RegExp(`(?<!${edge})${word}(?!${edge})`, 'gi');
const engineName = standingAlone('zaru(?:[-_]build)?');
const vendorName = standingAlone('xai');

/** Replaces the engine's own names with neutral words, except inside code. */
export const publicText = (value: unknown): string =>
  String(value || '')
    .replace(engineName, 'AI 编程引擎')
    .replace(vendorName, '模型服务');
