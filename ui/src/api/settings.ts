/*
 * Creates the device API's client over the standard transport and re-exports its shared contract.
 */
import { devicesTable } from '../../../common/api/settings';
import { createClient } from './client';
import { standard } from './clients';

export * from '../../../common/api/settings';

export const deviceApi = createClient(devicesTable, standard);
