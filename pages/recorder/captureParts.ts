import type { Layers } from '../overlay/layers';
import type { Annotations } from './annotations';
import type { AuxiliaryPick } from './auxiliaryPick';
import type { Hovers } from './hovers';
import type { Inputs } from './inputs';
import type { Notice } from './notice';
import type { RecorderSession } from './session';

/** The parts of the recorder that the event listeners work with. */
export interface CaptureParts {
  session: RecorderSession;
  layers: Layers;
  hovers: Hovers;
  inputs: Inputs;
  picking: AuxiliaryPick;
  annotations: Annotations;
  notice: Notice;
}

/** Keeps an event from the page. */
export function swallow(event: Event) {
  event.preventDefault();
  event.stopImmediatePropagation();
}
