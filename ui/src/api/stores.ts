/*
 * Creates the stores API's client over the standard transport and re-exports its shared contract.
 */
import { storesTable } from '../../../common/api/stores';
import { createClient } from './client';
import { standard } from './clients';

export * from '../../../common/api/stores';

export const storesApi = createClient(storesTable, standard);
