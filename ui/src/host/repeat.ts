/**
 * Runs the work immediately, and again `everyMs` after each run ends, until the returned function is called. The work should check `ended`
 * before it writes anything. Its errors are ignored and never stop the repetition.
 */
export function repeat(everyMs: number, work: (ended: () => boolean) => Promise<unknown>): () => void {
  let over = false;
  let timer: ReturnType<typeof setTimeout> | undefined;
  const ended = () => over;
  const run = async () => {
    await work(ended).catch(() => {}); // the last good state stays
    if (!over) timer = setTimeout(run, everyMs);
  };
  void run();
  return () => {
    over = true;
    clearTimeout(timer);
  };
}
