import type { WebContents, WebFrameMain } from 'electron';

const limitMs = 800;

/** Waits, up to a time limit, until every frame has reported the value being typed. */
export function createFlush(push: (frame: WebFrameMain, token: string) => void) {
  const pendingFlushes = new Map<string, { pageId: number; done(): void }>();

  async function flushFrame(frame: WebFrameMain, pageId: number, token: string) {
    const answered = new Promise<void>(done => pendingFlushes.set(token, { pageId, done }));
    try {
      push(frame, token);
      await answered;
    } catch {
      // the frame has closed and has nothing to report
    }
  }

  return {
    async flushRecordedTabs(pages: WebContents[]): Promise<void> {
      const token = `flush-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;
      const tokens: string[] = [];
      const answers = pages.flatMap(page =>
        page.mainFrame.framesInSubtree.map(frame => {
          tokens.push(`${token}-${tokens.length}`);
          return flushFrame(frame, page.id, tokens[tokens.length - 1]);
        }),
      );
      let timer: NodeJS.Timeout | undefined;
      const limit = new Promise<void>(resolve => {
        timer = setTimeout(resolve, limitMs);
      });
      await Promise.race([Promise.all(answers), limit]);
      clearTimeout(timer);
      for (const one of tokens) pendingFlushes.delete(one);
    },
    acknowledge(pageId: number, token: unknown) {
      const flush = pendingFlushes.get(String(token));
      if (flush?.pageId === pageId) flush.done();
    },
  };
}
