/** A raw engine event; its fields are unvalidated. */
export type ZaruEvent = Record<string, unknown>;

export const isRecord = (value: unknown): value is ZaruEvent => typeof value === 'object' && value !== null && !Array.isArray(value);
export const record = (value: unknown): ZaruEvent => (isRecord(value) ? value : {});

/** The first non-blank string, trimmed; else the empty string. */
export function firstText(...values: unknown[]): string {
  for (const value of values) if (typeof value === 'string' && value.trim()) return value.trim();
  return '';
}

/** The first value that is set, as trimmed text: ids may come as numbers. */
export function firstPresent(...values: unknown[]): string {
  for (const value of values) {
    const text = typeof value === 'string' || typeof value === 'number' ? String(value).trim() : '';
    if (text) return text;
  }
  return '';
}

/** Takes an event out of its session-update envelope. */
export function unwrapZaruEvent(rawEvent: unknown): ZaruEvent {
  const update = record(record(rawEvent).params).update;
  if (!isRecord(update)) return record(rawEvent);
  return { ...update, type: update.sessionUpdate ?? update.type ?? '' };
}

export const toolCallId = (event: ZaruEvent) => firstPresent(event.toolCallId, event.tool_call_id, event.id, event.callId, event.call_id);

export const toolInput = (event: ZaruEvent) => record(event.rawInput ?? event.raw_input ?? event.input);

/** The tool name that the engine records in `_meta`, under a vendor namespace. */
export function metaToolName(event: ZaruEvent): string {
  const entry = Object.entries(record(event._meta)).find(([key]) => key.endsWith('/tool'));
  return firstText(record(entry?.[1]).name);
}
