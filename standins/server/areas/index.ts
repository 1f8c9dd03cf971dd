import type { Area } from '../kit';
import { device } from './device';
import { health } from './health';

/** Every area of the development server, one file each. */
export const areas: Area[] = [health, device];
