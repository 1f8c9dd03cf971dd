import { memo, type ReactElement } from 'react';
import { ViewportDeferred } from '../../../kit';

const drawnAtOnce = 10;

/** The lines of a document, of which there can be hundreds. Each is drawn once it comes near the visible part, and then stays. */
export const LinesInSight = ({ height, children }: { /** Of a usual line. */ height: number; children: ReactElement[] }) =>
  children.map((line, index) => (
    <ViewportDeferred key={line.key} name={line.key ?? undefined} minHeight={height} atOnce={index < drawnAtOnce}>
      <Line>{line}</Line>
    </ViewportDeferred>
  ));

/**
 * A key in one line makes new elements for all of them; only the changed line is drawn anew. Its functions are new each time too, so they
 * must only depend on the line's other properties and on the current values of the form.
 */
const Line = memo(
  ({ children }: { children: ReactElement }) => children,
  ({ children: before }, { children: after }) => before.type === after.type && areSame(before.props as object, after.props as object),
);

function areSame(before: object, after: object): boolean {
  const names = Object.keys({ ...before, ...after });
  return names.every(name => {
    const [one, other]: unknown[] = [Reflect.get(before, name), Reflect.get(after, name)];
    return one === other || (typeof one === 'function' && typeof other === 'function');
  });
}
