import { createContext, type ReactNode, useContext, useEffect, useState, useSyncExternalStore } from 'react';
import { enterpriseApi, type RequestKey, uploadKnowledgeFile } from '../../api';
import type { FileSourceFields } from '../../api/library';
import { untilReachable } from '../../host/connection';
import { useUnsavedEdits } from '../../kit';
import { createUploadQueue, isEnded, type UploadQueue } from './uploadQueue';

const QueueContext = createContext<UploadQueue | undefined>(undefined);

async function createItem(fields: FileSourceFields, requestKey: RequestKey) {
  const { source } = await enterpriseApi.createKnowledgeSourceFromFile(fields, requestKey);
  // A server may create every item from a file as active.
  if (fields.isActive === false && source?.isActive) await enterpriseApi.updateKnowledgeSource(source.id, { isActive: false });
}

/** Holds the upload queue for as long as the signed-in window is shown, so that uploads continue in every section. */
export function KnowledgeUploadProvider({ children }: { children: ReactNode }) {
  const [queue] = useState(() => createUploadQueue({ upload: uploadKnowledgeFile, create: createItem, untilReachable }));
  useEffect(() => queue.stop, [queue]);
  const going = useSyncExternalStore(queue.subscribe, () => queue.getState().uploadQueue.filter(task => !isEnded(task)).length);
  useUnsavedEdits(
    going > 0 && {
      title: '放弃正在上传的文件？',
      message: `还有 ${going} 个文件没有上传完，离开后不会进入资料库。`,
      confirmText: '放弃上传',
    },
  );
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
