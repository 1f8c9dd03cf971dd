import { codeProjectDeletedEvent } from '../../../api';
import { sentenceOf, statusOf, toast } from '../../../kit';
import type { Workspace } from './workspace';

const remotePrefix = /^(?:Error invoking remote method '[^']*':\s*(?:Error:\s*)?)+/;
const unavailableTexts = ['服务升级中，请稍后重试', '服务暂时不可用，请稍后重试'];

/** A request that gets no response fails with a `TypeError`. */
export const isServerUnavailable = (error: unknown) =>
  error instanceof TypeError || (statusOf(error) ?? 0) >= 500 || unavailableTexts.includes(sentenceOf(error, ''));

/** The error message to show. When the runner reports a deleted project, this also notifies the window. */
export function codeErrorText(error: unknown, fallback: string): string {
  const text = sentenceOf(error, fallback).replace(remotePrefix, '').trim() || fallback;
  const deletedId = /CODE_PROJECT_DELETED:([^:]+):/.exec(text)?.[1];
  if (!deletedId) return text;
  window.dispatchEvent(new CustomEvent(codeProjectDeletedEvent, { detail: { projectId: decoded(deletedId) } }));
  return '应用已被删除';
}

function decoded(id: string) {
  try {
    return decodeURIComponent(id);
  } catch {
    return id;
  }
}

export const toastFailure = (error: unknown, fallback: string) => toast.error(codeErrorText(error, fallback));
export const showFailure = (ws: Workspace, error: unknown, fallback: string) => ws.set({ error: codeErrorText(error, fallback) });

/** Rethrows a failure with the message for the user, for callers that show it themselves. */
export async function withUserMessage<Value>(fallback: string, work: () => Promise<Value>): Promise<Value> {
  try {
    return await work();
  } catch (error) {
    throw Object.assign(new Error(codeErrorText(error, fallback), { cause: error }), { status: statusOf(error) });
  }
}

/** For harmless failures: the next push, selection or refresh retries. */
export const ignoreRetriedFailure = () => undefined;
