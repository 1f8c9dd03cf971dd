/*
 * Keeps the asset categories in a record for rendering and also hands them out as a promise. The
 * record's own read feeds the list and its flags, while need() calls the API itself when the list
 * is empty and puts the answer into the record.
 */
import { useRef } from 'react';
import type { AssetCategory } from '../../../../common/api/assets';
import { assetApi } from '../../api';
import { sentenceOf, toast, useRecord } from '../../kit';

export interface AssetCategories {
  list: AssetCategory[];
  loading: boolean;
  failed: boolean;
  reload(): Promise<void>;
  /** Returns the categories, and fetches them first if none are loaded. */
  need(): Promise<AssetCategory[]>;
}

/** The categories of both types of asset. */
export function useAssetCategories(): AssetCategories {
  const known = useRef(false);
  const read = useRecord('asset-categories', '', async () => {
    try {
      const list = (await assetApi.listAssetCategories()) ?? [];
      known.current = true;
      return list;
    } catch (error) {
      // After one successful read, later failures raise no toast; rethrowing still lets the record
      // hold the error.
      if (!known.current) toast.error(sentenceOf(error, '资产类别加载失败'));
      throw error;
    }
  });
  return {
    list: read.value ?? [],
    loading: read.loading,
    failed: read.error !== undefined,
    reload: read.reload,
    async need() {
      // An empty list counts as not loaded, so it is fetched again.
      if (read.value?.length) return read.value;
      const list = await assetApi.listAssetCategories();
      read.set(list);
      return list;
    },
  };
}
