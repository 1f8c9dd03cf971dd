/** Shorter than the engine's tool timeout, so that no action happens after the engine has given up on it. */
const maxAnswerMs = 110_000;

/** Asks the user to confirm an action; throws with the reason if it is not allowed. An empty address skips the confirmation. */
export async function confirmAction(confirmUrl: string, action: string, detail: string, signal?: AbortSignal) {
  if (!confirmUrl) return;
  let approved: unknown;
  try {
    const limit = AbortSignal.timeout(maxAnswerMs);
    const response = await fetch(confirmUrl, {
      method: 'POST',
      headers: { 'content-type': 'application/json' },
      body: JSON.stringify({ action, detail }),
      signal: signal ? AbortSignal.any([signal, limit]) : limit,
    });
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    ({ approved } = (await response.json()) as { approved?: unknown });
  } catch (error) {
    const { message, cause } = error as Error & { cause?: Error };
    throw new Error(`确认通道不可用，已阻止「${action}」：${cause?.message || message}`);
  }
  if (approved !== true) throw new Error(`用户拒绝了「${action}」操作`);
}
