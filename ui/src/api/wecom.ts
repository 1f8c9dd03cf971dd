/*
 * Creates the WeCom API's client over the standard transport and re-exports its shared contract.
 */
import { wecomTable } from '../../../common/api/wecom';
import { createClient } from './client';
import { standard } from './clients';

export * from '../../../common/api/wecom';

export const wecomApi = createClient(wecomTable, standard);
