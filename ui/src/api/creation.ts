/*
 * Creates the image generation client and recognises credit shortages by error code or message
 * text.
 */
import { imageGenerationTable } from '../../../common/api/creation';
import { createPlainClient } from './plainRequest';

export * from '../../../common/api/creation';

export const imageGenerationApi = createPlainClient(imageGenerationTable, {
  loadGenerationOptions: '加载生成选项失败：',
  createImageGenerationTask: '生成失败：',
});

export function isCreditShortageError(error: unknown): boolean {
  // The fallback lets a null or undefined error be tested without throwing.
  const { code, message } = (error ?? {}) as { code?: unknown; message?: unknown };
  return code === 'CREDIT_BALANCE_INSUFFICIENT' || (typeof message === 'string' && message.includes('算力不足'));
}
