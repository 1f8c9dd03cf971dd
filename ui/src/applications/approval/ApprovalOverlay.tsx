import type { ReactNode } from 'react';
import { ApprovalOverlayHeader, OverlayFrame } from '../../kit';

/** The frame of every approval and leave dialog or drawer. While `busy` it cannot be dismissed. */
export function ApprovalOverlay({
  as,
  width,
  busy = false,
  footer,
  children,
  ...head
}: {
  title: string;
  description?: string;
  icon?: ReactNode;
  status?: ReactNode;
  actions?: ReactNode;
  closeLabel: string;
  onClose(): void;
  as?: 'dialog' | 'drawer';
  width: number;
  busy?: boolean;
  footer?: ReactNode;
  children: ReactNode;
}) {
  const header = <ApprovalOverlayHeader {...head} disabled={busy} />;
  return (
    <OverlayFrame as={as} width={width} title={head.title} header={header} busy={busy} footer={footer} onClose={head.onClose}>
      {children}
    </OverlayFrame>
  );
}
