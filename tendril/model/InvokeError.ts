/**
 * Gives each failure of a model call a kind, from which `InvokeError` derives both the `type`
 * string that callers read and whether another attempt makes sense. Code that throws picks only
 * the key, so the two cannot disagree.
 */
const InvokeErrorTypes = {
  CONFIG_ERROR: 'config_error',
  NETWORK_ERROR: 'network_error',
  AUTH_ERROR: 'auth_error',
  RATE_LIMIT: 'rate_limit',
  SERVER_ERROR: 'server_error',
  UNKNOWN: 'unknown',
  INVALID_RESPONSE: 'invalid_response',
  INVALID_SCHEMA: 'invalid_schema',
  CONTEXT_LENGTH: 'context_length',
  CONTENT_FILTER: 'content_filter',
  NO_TOOL_CALL: 'no_tool_call',
  INVALID_TOOL_ARGS: 'invalid_tool_args',
  TOOL_EXECUTION_ERROR: 'tool_execution_error',
} as const;
/**
 * The constructor takes the key, such as `RATE_LIMIT`, while the `type` field holds its value,
 * `rate_limit`.
 */
type InvokeErrorType = keyof typeof InvokeErrorTypes;

// Only network errors and bad model output are worth retrying. A tool that failed halfway is not run twice.
const retryable: ReadonlySet<InvokeErrorType> = new Set([
  'NETWORK_ERROR',
  'RATE_LIMIT',
  'SERVER_ERROR',
  'INVALID_RESPONSE',
  'INVALID_SCHEMA',
  'NO_TOOL_CALL',
] as const);

export class InvokeError extends Error {
  override readonly name = 'InvokeError';
  readonly type: (typeof InvokeErrorTypes)[InvokeErrorType];
  readonly retryable: boolean;
  readonly rawResponse?: unknown;

  constructor(kind: InvokeErrorType, message: string, { cause, rawResponse }: { cause?: unknown; rawResponse?: unknown } = {}) {
    // Without a cause no options are passed, so the error gets no `cause` property of its own.
    super(message, cause === undefined ? undefined : { cause });
    this.type = InvokeErrorTypes[kind];
    // A kind that is missing from the set, such as `INVALID_TOOL_ARGS`, gives false and ends the
    // call at the first failure.
    this.retryable = retryable.has(kind);
    this.rawResponse = rawResponse;
  }
}
