import { useEffect, useRef, useState } from 'react';
import { enterpriseApi } from '../../../api';
import { sentenceOf } from '../../../kit';

const pageSize = 12;
type Answer = Awaited<ReturnType<typeof enterpriseApi.listSaasMarketplaceApplications>>;
const nothing: Answer = {
  applications: [],
  categories: [],
  promotions: [],
  pagination: { page: 0, pageSize, total: 0, totalPages: 0, hasMore: false },
};

export type Marketplace = ReturnType<typeof useMarketplace>;

/** The listings for a keyword and a category. Only the newest request is used, and a failure keeps the current list. */
export function useMarketplace() {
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
      const answer = await enterpriseApi.listSaasMarketplaceApplications({ search: keyword, category: chosen, page, pageSize });
      if (request !== requests.current) return;
      setShown(now => {
        const earlier = page > 1 ? now.applications : [];
        const news = answer.applications.filter(({ id }) => !earlier.some(listing => listing.id === id));
        return { ...answer, applications: [...earlier, ...news], keyword, category: chosen };
      });
    } catch (failure) {
      if (request !== requests.current) return;
      setError(sentenceOf(failure, '加载应用广场失败'));
    }
    setRunning(undefined);
  }
  useEffect(() => void loadMarketplacePage(), []);

  const { applications, categories, promotions, pagination } = shown;
  return {
    applications,
    categories,
    promotions,
    hasMore: pagination.page < pagination.totalPages,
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
      void loadMarketplacePage({ category: key });
    },
  };
}
