import type { WebContents } from 'electron';

interface DocumentNode {
  nodeId: number;
  nodeType: number;
  children?: DocumentNode[];
  shadowRoots?: DocumentNode[];
  contentDocument?: DocumentNode;
}
type Send = (method: string, params?: object) => Promise<unknown>;

/** Opens a session for each frame of another site. */
export const attachFrames = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: [{ type: 'iframe' }] };

/** Finds an element in the page or any of its frames, including out-of-process frames. */
export async function findInEveryDocument(page: WebContents, selector: string): Promise<{ nodeId: number; send: Send } | undefined> {
  const { debugger: port } = page;
  const sessions: (string | undefined)[] = [undefined];
  const onMessage = (_event: unknown, method: string, { sessionId }: { sessionId?: string }) => {
    if (method === 'Target.attachedToTarget' && sessionId) sessions.push(sessionId);
  };
  port.on('message', onMessage);
  try {
    // The list grows during the loop: each process reports its child frames.
    for (const session of sessions) {
      const send: Send = (method, params = {}) => port.sendCommand(method, params, session);
      const nodeId = await findIn(send, selector);
      if (nodeId) return { nodeId, send };
      // Frames that are attached already are reported only after they have been detached.
      await send('Target.setAutoAttach', { autoAttach: false, waitForDebuggerOnStart: false, flatten: true });
      await send('Target.setAutoAttach', attachFrames);
    }
    return undefined;
  } finally {
    port.off('message', onMessage);
  }
}

async function findIn(send: Send, selector: string): Promise<number | undefined> {
  const { root } = (await send('DOM.getDocument', { depth: -1, pierce: true })) as { root: DocumentNode };
  for (const { nodeId } of documentsOf(root)) {
    const found = (await send('DOM.querySelector', { nodeId, selector })) as { nodeId: number };
    if (found.nodeId) return found.nodeId;
  }
  return undefined;
}

const documentType = 9;
function documentsOf(node: DocumentNode): DocumentNode[] {
  const { nodeType, children = [], shadowRoots = [], contentDocument } = node;
  const below = [...children, ...(contentDocument ? [contentDocument] : [])].flatMap(documentsOf);
  return [...(nodeType === documentType ? [node] : []), ...shadowRoots, ...shadowRoots.flatMap(documentsOf), ...below];
}
