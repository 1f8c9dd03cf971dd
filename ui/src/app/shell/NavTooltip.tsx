import { cloneElement, type ReactElement } from 'react';
import { isDesktop, Tooltip } from '../../kit';

type Labelled = { title?: string; 'aria-label'?: string };

/** Names an entry of the rail. In the desktop the system draws the name: ours would have to freeze the native page beside it. */
export function NavTooltip({ label, children }: { label: string; children: ReactElement<Labelled> }) {
  if (isDesktop) return cloneElement(children, { title: label, 'aria-label': children.props['aria-label'] ?? label });
  return (
    <Tooltip title={label} placement="right">
      {children}
    </Tooltip>
  );
}
