import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import { useState } from 'react';
import { uiColors } from '../layout';
import { OverlayFrame } from '../overlay/OverlayFrame';

/** Informs a member that they have no access to an application: once in a dialog, and permanently on the page. */
export function NoPermissionNotice({ text }: { text: string }) {
  const [dismissed, setDismissed] = useState(false);
  return (
    <Box sx={{ display: 'grid', placeItems: 'center', height: '100%', minHeight: 420, p: 3 }}>
      <Box sx={{ maxWidth: 420, textAlign: 'center', color: uiColors.muted }}>{text}</Box>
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
    </Box>
  );
}
