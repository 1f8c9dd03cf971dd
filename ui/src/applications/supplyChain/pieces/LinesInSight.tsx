import type { ReactElement } from 'react';
import { ViewportDeferred } from '../../../kit';

const drawnAtOnce = 10;

/** The lines of a document, of which there can be hundreds. Each is drawn once it comes near the visible part, and then stays. */
export const LinesInSight = ({ height, children }: { /** Of a usual line. */ height: number; children: ReactElement[] }) =>
  children.map((line, index) => (
    <ViewportDeferred key={line.key} name={line.key ?? undefined} minHeight={height} atOnce={index < drawnAtOnce}>
      {line}
    </ViewportDeferred>
  ));
