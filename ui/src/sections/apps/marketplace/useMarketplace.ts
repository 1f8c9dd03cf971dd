/*
 * Loads marketplace listings page by page and keeps them with the keyword and category that
 * produced them. The first page is read on mount; a reload or a new category replaces the list,
 * and loading more appends to it. Every such load takes a number from a shared counter, and an
 * answer is dropped once a newer load has begun. A separate read on return renews the pages
 * already shown without showing a loading state.
 */
import { useEffect, useRef, useState } from 'react';
import { enterpriseApi } from '../../../api';
import { readNextPage, readShownPages, sentenceOf, useReadOnReturn } from '../../../kit';

const pageSize = 12;
type Answer = Awaited<ReturnType<typeof enterpriseApi.listSaasMarketplaceApplications>>;
/**
 * Page 0 means that no answer has arrived yet, which the read on return checks before it does
 * anything.
 */
const nothing: Answer & { hasMore: boolean } = {
  applications: [],
  categories: [],
  promotions: [],
  pagination: { page: 0, pageSize, total: 0, totalPages: 0, hasMore: false },
  hasMore: false,
};

async function readListings(query: { search: string; category: string; page: number }) {
  const answer = await enterpriseApi.listSaasMarketplaceApplications({ ...query, pageSize });
  // Page 2 of 3 has more, page 3 of 3 has not.
  return { ...answer, items: answer.applications, hasMore: answer.pagination.page < answer.pagination.totalPages };
}
/**
 * Removes listings that appear on two pages, for example after the list shifted between requests.
 * A Map keeps the first position but the last value, so ids 1, 2, 1 become 1, 2 with the newer
 * copy of 1.
 */
const onceEach = (listings: Answer['applications']) => [...new Map(listings.map(listing => [listing.id, listing])).values()];

export type Marketplace = ReturnType<typeof useMarketplace>;

/** The listings for a keyword and a category. Only the newest request is used, and a failure keeps the current list. */
export function useMarketplace() {
  // This keyword and category are the applied ones; `search` below follows the typing and can
  // differ until a reload.
  const [shown, setShown] = useState({ ...nothing, keyword: '', category: '' });
  const [search, setSearch] = useState('');
  const [category, setCategory] = useState('');
  const [running, setRunning] = useState<'first' | 'more' | undefined>('first');
  const [error, setError] = useState('');
  const requests = useRef(0);

  async function loadMarketplacePage({ keyword = search, category: chosen = category, page = 1 } = {}) {
    const request = ++requests.current;
    setRunning(page > 1 ? 'more' : 'first');
    setError('');
    try {
      const earlier = page > 1 ? shown.applications : [];
      const read = (number: number) => readListings({ search: keyword, category: chosen, page: number });
      const answer = page > 1 ? await readNextPage(read, page, earlier) : await read(1);
      // A superseded load returns before `setRunning(undefined)`, since the loading state now
      // belongs to the newer one.
      if (request !== requests.current) return;
      setShown({ ...answer, applications: onceEach([...earlier, ...answer.items]), keyword, category: chosen });
    } catch (failure) {
      if (request !== requests.current) return;
      setError(sentenceOf(failure, '加载应用广场失败'));
    }
    setRunning(undefined);
  }
  useEffect(() => void loadMarketplacePage(), []);
  useReadOnReturn(async () => {
    const { keyword, category, pagination } = shown;
    // Read without taking a new number, so this renewal never cancels a load, while a load that
    // starts during it makes its answer obsolete.
    const request = requests.current;
    if (running || pagination.page === 0) return;
    const answer = await readShownPages(page => readListings({ search: keyword, category, page }), pagination.page);
    if (request === requests.current) setShown({ ...answer, applications: onceEach(answer.items), keyword, category });
  });

  const { applications, categories, promotions, pagination } = shown;
  return {
    applications,
    categories,
    promotions,
    hasMore: shown.hasMore,
    search,
    selectedCategory: category,
    loading: running === 'first',
    loadingMore: running === 'more',
    error,
    setSearch,
    reload: () => loadMarketplacePage(),
    /** Loads the next page of the applied search, ignoring text typed since. */
    loadMore: () => void loadMarketplacePage({ keyword: shown.keyword, category: shown.category, page: pagination.page + 1 }),
    chooseCategory(key: string) {
      setCategory(key);
      // The key is passed along because `category` in this closure keeps its old value until the
      // next render.
      void loadMarketplacePage({ category: key });
    },
  };
}
