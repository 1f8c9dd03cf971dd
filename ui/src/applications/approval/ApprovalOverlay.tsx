/*
 * Lays out a kit frame with an approval header, and passes the frame's own `close` to that header.
 * Because `onClose={close}` follows the spread of `head`, it replaces the caller's `onClose`,
 * which goes to the frame alone; swapping the two would bypass the frame.
 */
import type { ReactNode } from 'react';
import { ApprovalOverlayHeader, OverlayFrame } from '../../kit';

/** The frame of every approval and leave dialog or drawer. While `busy` it cannot be dismissed. */
export function ApprovalOverlay({
  as,
  width,
  busy = false,
  unsaved,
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
  unsaved?: boolean;
  footer?: ReactNode;
  children: ReactNode;
}) {
  return (
    <OverlayFrame
      as={as}
      width={width}
      title={head.title}
      header={close => <ApprovalOverlayHeader {...head} disabled={busy} onClose={close} />}
      busy={busy}
      unsaved={unsaved}
      footer={footer}
      onClose={head.onClose}
    >
      {children}
    </OverlayFrame>
  );
}
