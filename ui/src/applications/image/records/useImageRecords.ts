import { useRef, useState } from 'react';
import { enterpriseApi } from '../../../api';
import type { ImageGenerationRecord, RecordsScope } from '../../../api/creation';
import { sentenceOf, toast } from '../../../kit';
import { countRecordImages, imageRecordPageSize } from '../../../shared/media/generationRecords';

interface RecordsQuery {
  scope: RecordsScope;
  keyword?: string;
}

/** The pages loaded so far, with their query. */
interface RecordList {
  query: RecordsQuery;
  records: ImageGenerationRecord[];
  page: number;
  total: number;
  hasMore: boolean;
}

const emptyList = (query: RecordsQuery): RecordList => ({ query, records: [], page: 0, total: 0, hasMore: false });

/** Adds the next page; for an album as many pages as it takes to fill it. */
async function extended(list: RecordList, fillAlbum: boolean): Promise<RecordList> {
  const page = list.page + 1;
  const answer = await enterpriseApi.listRecords({ ...list.query, page, pageSize: imageRecordPageSize });
  const { records: loaded = [], hasMore = false } = answer;
  // A record created meanwhile pushes the last record of one page onto the next, so skip duplicates.
  const records = [...list.records, ...loaded.filter(({ id }) => !list.records.some(known => known.id === id))];
  const next = { query: list.query, records, page: answer.page ?? page, total: answer.total ?? records.length, hasMore };
  const needsMore = fillAlbum && hasMore && loaded.length > 0 && countRecordImages(records) < imageRecordPageSize;
  return needsMore ? extended(next, fillAlbum) : next;
}

/** A failed load leaves the list unchanged, and the response to a superseded load is ignored. */
export function useImageRecords(firstScope: RecordsScope) {
  const [list, setList] = useState(emptyList({ scope: firstScope }));
  const [running, setRunning] = useState<'first' | 'more' | 'quiet' | undefined>('first');
  const lastLoad = useRef(0);
  /** What the running refresh leads to: a page requested meanwhile continues that list. */
  const refreshed = useRef<Promise<RecordList>>(undefined);

  async function load(from: RecordList | Promise<RecordList>, fillAlbum: boolean, kind: typeof running) {
    const number = ++lastLoad.current;
    setRunning(kind);
    const answer = Promise.resolve(from).then(list => extended(list, fillAlbum));
    refreshed.current = kind === 'quiet' ? answer : undefined;
    try {
      const loaded = await answer;
      if (number === lastLoad.current) setList(loaded);
    } catch (error) {
      if (number === lastLoad.current) toast.error(sentenceOf(error, '加载记录失败'));
    } finally {
      if (number === lastLoad.current) {
        refreshed.current = undefined;
        setRunning(undefined);
      }
    }
  }

  return {
    ...list,
    loading: running === 'first',
    loadingMore: running === 'more',
    loadFirst: (change: Partial<RecordsQuery>, fillAlbum: boolean) => load(emptyList({ ...list.query, ...change }), fillAlbum, 'first'),
    // Until a first page is there, an empty list would look like a loaded one.
    refresh: (fillAlbum: boolean) => load(emptyList(list.query), fillAlbum, list.page === 0 ? 'first' : 'quiet'),
    loadMore: (fillAlbum: boolean) => load(refreshed.current ?? list, fillAlbum, 'more'),
  };
}
