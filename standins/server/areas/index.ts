// Every area of the development server, one file and one line each.
export { accounts } from './accounts';
export { archive } from './archive';
export { assets } from './assets';
export { device } from './device';
export { diagnostics } from './diagnostics';
export { employees } from './employees';
export { files } from './files';
export { health } from './health';
export { legal } from './legal';
export { notices } from './notices';
export { team } from './team';
import type { Area } from '../kit';
import { accounts } from './accounts';
import { archive } from './archive';
import { assets } from './assets';
import { device } from './device';
import { diagnostics } from './diagnostics';
import { employees } from './employees';
import { files } from './files';
import { health } from './health';
import { legal } from './legal';
import { notices } from './notices';
import { team } from './team';

/** Every area of the development server, one file each. */
export const areas: Area[] = [health, accounts, team, employees, files, notices, device, diagnostics, archive, legal, assets];
