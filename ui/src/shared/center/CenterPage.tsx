/*
 * Combines `CenterLayout` with a section navigation and guards unsaved edits when the section
 * changes. The selection belongs to the caller, which passes it in `nav`.
 */
import { type ReactNode, useId, useLayoutEffect, useRef } from 'react';
import { CenterSectionNav, type CenterSectionNavProps, confirmLeaving, EditsPlace, PageHeader } from '../../kit';
import { CenterLayout } from './CenterLayout';

interface CenterPageProps {
  title: ReactNode;
  description?: ReactNode;
  actions?: ReactNode;
  nav: CenterSectionNavProps;
  children: ReactNode;
  [marker: `data-${string}`]: string;
}

/** A page with its sections listed on the left. The selected section scrolls on its own and opens at its top. */
export function CenterPage({ title, description, actions, nav, children, ...markers }: CenterPageProps) {
  const panel = useRef<HTMLDivElement>(null);
  // Links the question in `confirmLeaving` to the `EditsPlace` around the children; both must get
  // the same name.
  const place = useId();
  // A layout effect runs before the browser paints, so a new section does not flash at the old
  // scroll position.
  useLayoutEffect(() => void panel.current?.scrollTo({ top: 0 }), [nav.value]);
  // Choosing the current section again skips the question, since nothing is left.
  return (
    <CenterLayout
      {...markers}
      panelRef={panel}
      header={<PageHeader title={title} description={description} actions={actions} />}
      nav={
        <CenterSectionNav
          {...nav}
          onChange={next => (next === nav.value ? nav.onChange(next) : confirmLeaving(() => nav.onChange(next), place))}
        />
      }
    >
      <EditsPlace name={place}>{children}</EditsPlace>
    </CenterLayout>
  );
}
