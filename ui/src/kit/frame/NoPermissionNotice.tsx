import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import { type ReactNode, useState } from 'react';
import { LockIcon } from '../icons';
import { EmptyState, uiColors } from '../layout';
import { OverlayFrame } from '../overlay/OverlayFrame';

/** Fills the area of an application that the member may not use. */
export function NoAccessState(texts: { title: ReactNode; description?: string }) {
  return <EmptyState {...texts} icon={<LockIcon />} sx={{ height: '100%', minHeight: 420 }} />;
}

/** Informs a member that they have no access to an application: once in a dialog, and permanently on the page. */
export function NoPermissionNotice({ text }: { text: string }) {
  const [dismissed, setDismissed] = useState(false);
  return (
    <>
      <NoAccessState title={<Box sx={{ maxWidth: 420, fontWeight: 400, color: uiColors.muted, textWrap: 'balance' }}>{text}</Box>} />
      {!dismissed && (
        <OverlayFrame
          title="你暂无权限"
          width="small"
          onClose={() => setDismissed(true)}
          footer={close => (
            <Button variant="contained" onClick={close}>
              知道了
            </Button>
          )}
        >
          {text}
        </OverlayFrame>
      )}
    </>
  );
}
