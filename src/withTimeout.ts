export class TimeoutError extends Error {}

/** Fails with a `TimeoutError` when the work takes longer. The work itself goes on. */
export async function withTimeout<Value>(
  work: Promise<Value>,
  ms: number,
  { sentence, onTimeout }: { sentence?: string; onTimeout?(): unknown } = {},
): Promise<Value> {
  let timer: NodeJS.Timeout | undefined;
  const late = new Promise<never>((_, reject) => {
    timer = setTimeout(() => {
      reject(new TimeoutError(sentence));
      void (async () => onTimeout?.())().catch(() => {}); // the time is up either way
    }, ms);
  });
  try {
    return await Promise.race([work, late]);
  } finally {
    clearTimeout(timer);
  }
}
