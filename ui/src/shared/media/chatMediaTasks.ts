/*
 * Turns loosely shaped data about an image or video generation into a `ChatMediaTask` with
 * predictable fields. An entry without an id yields `undefined`; other unusable values are left
 * out or replaced by a default. Outputs are cleaned first, because both the status and the output
 * count depend on them.
 */
import type { GenerationTaskStatus } from '../../../../common/api/creation';

interface MediaOutput {
  url: string;
  coverUrl?: string;
}

/** An image or video generation that a reply names. */
export interface ChatMediaTask {
  taskId: string;
  mediaType: 'image' | 'video';
  /** `velin`: started by the sibling assistant service. */
  source: 'qiwu' | 'velin';
  ownerUserId?: string;
  agentId?: string;
  status?: GenerationTaskStatus;
  progress?: number;
  prompt?: string;
  templateId?: string;
  templateName?: string;
  templateType?: string;
  aspectRatio?: string;
  resolution?: string;
  durationSeconds?: number;
  outputCount?: number;
  detailPath?: string;
  errorMessage?: string;
  outputs?: MediaOutput[];
  retryable?: true;
}

type Fields = Record<string, unknown>;

/**
 * Typed `unknown[]` so that `includes` accepts an unchecked value.
 */
const statuses: unknown[] = ['pending', 'running', 'completed', 'failed'];
const copiedFields = [
  'ownerUserId',
  'agentId',
  'prompt',
  'templateId',
  'templateName',
  'templateType',
  'aspectRatio',
  'resolution',
  'durationSeconds',
  'outputCount',
  'detailPath',
  'errorMessage',
];
const fieldsOf = (entry: unknown): Fields => (typeof entry === 'object' && entry !== null ? (entry as Fields) : {});
/**
 * Takes the first truthy value and then trims it, so a value of only spaces is chosen and becomes
 * empty; later candidates are not tried.
 */
const firstText = (...values: unknown[]) => String(values.find(Boolean) ?? '').trim();

function normalizeMediaOutputs(outputs: unknown): MediaOutput[] {
  return (Array.isArray(outputs) ? outputs : []).flatMap(entry => {
    const fields = typeof entry === 'string' ? { url: entry } : fieldsOf(entry);
    const url = firstText(fields.url, fields.resultVideoUrl, fields.resultImageUrl);
    const coverUrl = firstText(fields.coverUrl, fields.resultCoverImageUrl);
    // An output without an address is dropped, and `flatMap` removes its place in the list.
    return url ? [{ url, ...(coverUrl && { coverUrl }) }] : [];
  });
}

export function normalizeMediaTask(entry: unknown): ChatMediaTask | undefined {
  const fields = fieldsOf(entry);
  const taskId = firstText(fields.taskId, fields.id);
  if (!taskId) return undefined;
  const outputs = normalizeMediaOutputs(fields.outputs);
  // An unknown status with at least one output becomes `completed`; without outputs it is `false`,
  // and the field is left out.
  const status = statuses.includes(fields.status) ? (fields.status as GenerationTaskStatus) : outputs.length > 0 && 'completed';
  // `Number(null)` would be 0, so a missing progress becomes NaN and is omitted, while a real 0 is
  // kept.
  const progress = Number(fields.progress ?? Number.NaN);
  // The order of the spreads matters: a copied `outputCount` of 4 is replaced by 2 when two usable
  // outputs exist.
  return {
    taskId,
    mediaType: fields.mediaType === 'video' ? 'video' : 'image',
    source: fields.source === 'qiwu' ? 'qiwu' : 'velin',
    ...Object.fromEntries(copiedFields.filter(name => fields[name]).map(name => [name, fields[name]])),
    ...(status && { status }),
    ...(Number.isFinite(progress) && { progress }),
    ...(outputs.length > 0 && { outputs, outputCount: outputs.length }),
    ...(fields.retryable === true && { retryable: true }),
  };
}
