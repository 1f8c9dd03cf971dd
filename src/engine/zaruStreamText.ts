const processStopReasons = new Set(['tool_use', 'pause_turn']);

/** True for the end of a tool turn, after which the engine continues. */
export const isProcessStopReason = (value: unknown) =>
  processStopReasons.has(
    String(value ?? '')
      .trim()
      .toLowerCase(),
  );

/** Separates the final answer from the model's narration between tool calls. */
export function createZaruResponseTextCollector() {
  let current = '';
  let final = '';
  let latest = '';

  function close(isAnswer: boolean) {
    const text = current.trim();
    if (text) latest = text;
    if (text && isAnswer) final = text;
    current = '';
  }

  return {
    accept(event: unknown) {
      if (!event || typeof event !== 'object') return;
      const { type, data, stopReason } = event as Record<string, unknown>;
      if (type === 'text') current += typeof data === 'string' ? data : '';
      else if (type === 'usage' || type === 'end') close(!isProcessStopReason(stopReason));
      // Some engine versions send no `usage`: there a tool call or a new thought shows that the text was narration.
      else if (type === 'tool_call' || type === 'thought') close(false);
    },
    finalText: () => final,
    latestText: () => current.trim() || latest || final,
  };
}

const usageWords =
  /promptUsage|modelUsage|inputTokens|outputTokens|totalTokens|cachedReadTokens|reasoningTokens|modelCalls|apiDurationMs|numTurns/i;
const maxSummaryLength = 1500;

/** The one line of an engine's error text that helps most; empty when there is none. */
export function summarizeZaruFailure(stderr: unknown): string {
  const text = String(stderr ?? '')
    .replace(/\u001b\[[\d;]*m/g, '')
    .trim();
  const lines = text
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean);
  const agentResult = /"agent_result"\s*:\s*"([^"\\]*(?:\\[\s\S][^"\\]*)*)"/i.exec(text)?.[1];
  const summary =
    lines.find(line => /API error \(status \d/i.test(line)) ||
    (agentResult && decodeJsonText(agentResult)) ||
    lines.filter(line => !usageWords.test(line)).at(-1) ||
    lines[0] ||
    '';
  return summary.slice(0, maxSummaryLength);
}

function decodeJsonText(raw: string): string {
  try {
    return JSON.parse(`"${raw}"`);
  } catch {
    return raw;
  }
}
