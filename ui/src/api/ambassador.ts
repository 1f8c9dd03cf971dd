/*
 * Gives the interface a client for the ambassador endpoints, using the standard request settings.
 */
import { ambassadorTable } from '../../../common/api/ambassador';
import { createClient } from './client';
import { standard } from './clients';

export * from '../../../common/api/ambassador';

export const ambassadorApi = createClient(ambassadorTable, standard);
