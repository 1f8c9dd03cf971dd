import { isRecord, recordOf } from '../../common/looseValues';

/** A raw engine event; its fields are unvalidated. */
export type ZaruEvent = Record<string, unknown>;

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
  const update = recordOf(recordOf(rawEvent).params).update;
  if (!isRecord(update)) return recordOf(rawEvent);
  return { ...update, type: update.sessionUpdate ?? update.type ?? '' };
}

export const toolCallId = (event: ZaruEvent) => firstPresent(event.toolCallId, event.tool_call_id, event.id, event.callId, event.call_id);

export const toolInput = (event: ZaruEvent) => recordOf(event.rawInput ?? event.raw_input ?? event.input);

/** The tool name that the engine records in `_meta`, under a vendor namespace. */
export function metaToolName(event: ZaruEvent): string {
  const entry = Object.entries(recordOf(event._meta)).find(([key]) => key.endsWith('/tool'));
  return firstText(recordOf(entry?.[1]).name);
}
