import { cloneElement, type ReactElement } from 'react';
import { isDesktop, Tooltip } from '../../kit';

type Labelled = { title?: string; 'aria-label'?: string };

/** The tooltip of a rail entry. The desktop uses a native title, because an HTML tooltip would freeze the web view beside it. */
export function NavTooltip({ label, children }: { label: string; children: ReactElement<Labelled> }) {
  if (isDesktop) return cloneElement(children, { title: label, 'aria-label': children.props['aria-label'] ?? label });
  return (
    <Tooltip title={label} placement="right">
      {children}
    </Tooltip>
  );
}
