import type { WebContents, WebFrameMain } from 'electron';

const limitMs = 800;

/** Waits, up to a time limit, until every frame has reported what hasn't been reported yet. */
export function createFlush(push: (frame: WebFrameMain, token: string) => void) {
  const pendingFlushes = new Map<string, { pageId: number; done(isAsking: boolean): void }>();

  async function flushFrame(frame: WebFrameMain, pageId: number, token: string, asking: Set<number>) {
    const answered = new Promise<boolean>(done => pendingFlushes.set(token, { pageId, done }));
    try {
      push(frame, token);
      if (await answered) asking.add(pageId);
    } catch {
      // the frame has closed and has nothing to report
    }
  }

  return {
    /** Returns the ids of the pages that still ask the user about a step. */
    async flushRecordedTabs(pages: WebContents[]): Promise<Set<number>> {
      const asking = new Set<number>();
      const token = `flush-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
      const tokens: string[] = [];
      const answers = pages.flatMap(page =>
        page.mainFrame.framesInSubtree.map(frame => {
          tokens.push(`${token}-${tokens.length}`);
          return flushFrame(frame, page.id, tokens[tokens.length - 1], asking);
        }),
      );
      let timer: NodeJS.Timeout | undefined;
      const limit = new Promise<void>(resolve => {
        timer = setTimeout(resolve, limitMs);
      });
      await Promise.race([Promise.all(answers), limit]);
      clearTimeout(timer);
      for (const one of tokens) pendingFlushes.delete(one);
      return asking;
    },
    acknowledge(pageId: number, token: unknown, isAsking: boolean) {
      const flush = pendingFlushes.get(String(token));
      if (flush?.pageId === pageId) flush.done(isAsking);
    },
  };
}
