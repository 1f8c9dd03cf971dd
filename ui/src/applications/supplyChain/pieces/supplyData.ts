import { useEffect, useRef, useState } from 'react';
import { type SupplyChainOptions, supplyChainApi, type Warehouse } from '../../../api/supplyChain';
import { type Choice, failingWith, toast, useRecord } from '../../../kit';

/** The query name of all the application's data. Most changes affect several lists, so a save reloads all that are shown. */
export const supplyData = 'supply-chain';

/** The record that the user has opened. One that can't be read is reported in a toast and does not open. */
export function useOpened<Value>(load: (id: string) => Promise<{ item: Value }>, failure: string, name = supplyData) {
  const [id, open] = useState<string>();
  const { value, error, loading } = useRecord(name, id, id => load(id).then(({ item }) => item, failingWith(failure)));
  const unreadable = value === undefined && !loading ? error : undefined;
  useEffect(() => {
    if (!unreadable) return;
    toast.error(unreadable);
    open(undefined);
  }, [unreadable]);
  return { value, open: (id: string) => open(id), close: () => open(undefined) };
}

export const readPurchaseOrder = async ({ id }: { id: string }) => (await supplyChainApi.getPurchaseOrder(id)).item;

const noOptions: SupplyChainOptions = { warehouses: [], brands: [], groups: [] };

/** Warehouses, brands and groups. While they can't be read, the lists are empty. */
export function useSupplyOptions(fromSource = false) {
  const load = () => (fromSource ? supplyChainApi.loadDataSourceOptions() : supplyChainApi.loadSupplyChainOptions());
  const record = useRecord('supply-chain-options', String(fromSource), load);
  const options = record.value ?? noOptions;
  const renewed = useRef<SupplyChainOptions>(undefined);
  return {
    options,
    /** The same, but undefined until they have been read. */
    loaded: record.value,
    error: record.error,
    reload: record.reload,
    /** For code that runs right after `renew`, before the next render. */
    now: () => renewed.current ?? options,
    async renew() {
      renewed.current = await load();
      record.set(renewed.current);
    },
  };
}

export const warehouseChoice = (warehouse: Warehouse): Choice => ({
  value: warehouse.id,
  label: warehouse.warehouseName || warehouse.warehouseCode,
});

/** Prepends an option with the empty value, meaning "all" or "none". */
export const withEmpty = (label: string, choices: readonly Choice[]): Choice[] => [{ value: '', label }, ...choices];
