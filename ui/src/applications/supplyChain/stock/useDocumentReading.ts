import { useState } from 'react';
import { uploadSupplyDocument } from '../../../api';
import { type StockMovementRecognition, type SupplyChainItem, supplyChainApi } from '../../../api/supplyChain';
import { chooseFiles, findInList, isAccepted, useSave } from '../../../kit';

export const maxDocuments = 5;
const accept = 'image/*,.pdf,.txt,.csv,.xls,.xlsx,.doc,.docx';

export interface Message {
  severity: 'success' | 'error';
  text: string;
}

interface Attachment {
  name: string;
  url: string;
}

/** Pasted screenshots all have the same name, or none. */
function withOwnName(file: File, index: number): File {
  if (file.name && file.name !== 'image.png') return file;
  const stamp = new Date().toISOString().replace(/\D/g, '').slice(0, 14);
  const extension = file.type.split('/')[1]?.replace(/[^a-z\d]/gi, '') || 'png';
  return new File([file], `粘贴图片-${stamp}-${index + 1}.${extension}`, { type: file.type });
}

async function uploadAll(files: File[]): Promise<Attachment[]> {
  const attachments: Attachment[] = [];
  for (const file of files) attachments.push({ name: file.name || '单据', url: await uploadSupplyDocument(file) });
  return attachments;
}

interface ReadDocument extends StockMovementRecognition {
  /** The records of the items that were recognised, for their units and prices. */
  items: SupplyChainItem[];
}

async function listItems(page: number, keyword?: string) {
  const answer = await supplyChainApi.listSupplyChainRecords('items', { page, pageSize: 100, keyword });
  // The lines of a document name an item by its id as text, also where the server numbers its items.
  return { ...answer, items: answer.items.map(item => ({ ...item, id: String(item.id) })) };
}

/** Whoever enters movements may list the items, but not always open one. */
const readItem = (id: string, code?: string) => findInList(id, listItems, code);

async function readDocument({ urls, note }: { urls: string[]; note: string }): Promise<ReadDocument> {
  const answer = await supplyChainApi.recognizeStockMovementDocuments(urls, note);
  const codes = new Map(answer.draft.lines?.flatMap(({ itemId, itemCode }) => (itemId ? [[itemId, itemCode]] : [])));
  // Without an item's record its boxes would be booked as single pieces, so a failure ends the reading.
  return { ...answer, items: await Promise.all([...codes].map(([id, code]) => readItem(id, code))) };
}

/** The uploads and the note for AI recognition. They stay until `clear`, so that a second reading sends them again. */
export function useDocumentReading(onMessage: (message?: Message) => void, onRead: (answer: ReadDocument) => void) {
  const [open, setOpen] = useState(false);
  const [attachments, setAttachments] = useState<Attachment[]>([]);
  const [note, setNote] = useState('');
  const upload = useSave([], uploadAll, { report: 'caller', failure: '单据上传失败' });
  const reading = useSave([], readDocument, { report: 'caller', failure: 'AI 识别失败' });
  const busy = upload.busy || reading.busy;
  const fail = (text: string) => onMessage({ severity: 'error', text });

  async function attach(files: File[]) {
    const room = maxDocuments - attachments.length;
    if (files.length === 0) return;
    if (room <= 0) return fail(`一次最多传 ${maxDocuments} 个文件`);
    onMessage();
    const outcome = await upload.run(files.slice(0, room));
    if (outcome.ok) setAttachments(old => [...old, ...outcome.value]);
    else fail(outcome.error);
  }

  return {
    open,
    attachments,
    note,
    busy,
    uploading: upload.busy,
    reading: reading.busy,
    setOpen,
    setNote,
    remove: (url: string) => setAttachments(attachments.filter(attachment => attachment.url !== url)),
    choose: async () => attach(await chooseFiles({ accept, multiple: true })),
    take(files: File[], how: 'dropped' | 'pasted') {
      if (busy || files.length === 0) return;
      const readable = files.filter(file => isAccepted(file, accept));
      if (readable.length === 0) return fail('这种文件读不了，只能传图片、PDF、Word、Excel 或文本单据');
      setOpen(true);
      void attach(how === 'pasted' ? readable.map(withOwnName) : readable);
    },
    async start() {
      if (attachments.length === 0 && !note.trim()) return fail('请先上传单据，或者在下面写清楚这笔货是怎么回事');
      onMessage();
      const outcome = await reading.run({ urls: attachments.map(({ url }) => url), note: note.trim() });
      if (!outcome.ok) return fail(outcome.error);
      onRead(outcome.value);
      setOpen(false);
    },
    clear() {
      setAttachments([]);
      setNote('');
    },
  };
}
export type DocumentReading = ReturnType<typeof useDocumentReading>;
