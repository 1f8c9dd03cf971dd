import { createContext, useContext } from 'react';
import { noDataSource, type SupplyChainDataSource } from '../../api/supplyChain';

export const DataSourceContext = createContext(noDataSource);

export const dataSourceSupplies = (source: SupplyChainDataSource | undefined, resource: string): boolean =>
  !!source?.enabled && source.supportedResources.includes(resource);

/** Whether the collaboration platform supplies this resource in place of the application's own records. */
export const useSupplyChainDataSource = (resource: string): boolean => dataSourceSupplies(useContext(DataSourceContext), resource);
