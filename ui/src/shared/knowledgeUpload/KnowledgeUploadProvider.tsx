import { createContext, type ReactNode, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { enterpriseApi, type RequestKey, uploadKnowledgeFile } from '../../api';
import type { FileSourceFields } from '../../api/library';
import { createUploadQueue, type UploadQueue } from './uploadQueue';

const QueueContext = createContext<UploadQueue | undefined>(undefined);

async function createItem(fields: FileSourceFields, requestKey: RequestKey) {
  const { source } = await enterpriseApi.createKnowledgeSourceFromFile(fields, requestKey);
  // A server may create every item from a file as active.
  if (fields.isActive === false && source?.isActive) await enterpriseApi.updateKnowledgeSource(source.id, { isActive: false });
}

/** Holds the upload queue for as long as the signed-in window is shown, so that uploads continue in every section. */
export function KnowledgeUploadProvider({ children }: { children: ReactNode }) {
  const [queue] = useState(() => createUploadQueue({ upload: uploadKnowledgeFile, create: createItem }));
  useEffect(() => queue.stop, [queue]);
  return <QueueContext value={queue}>{children}</QueueContext>;
}

/** The queue's operations alone, for screens that must not be rendered again with every percent of progress. */
export function useUploadQueue(): UploadQueue {
  const queue = useContext(QueueContext);
  if (!queue) throw new Error('useKnowledgeUpload must be used within KnowledgeUploadProvider');
  return queue;
}

export function useKnowledgeUpload() {
  const queue = useUploadQueue();
  return { ...queue, ...useSyncExternalStore(queue.subscribe, queue.getState) };
}
