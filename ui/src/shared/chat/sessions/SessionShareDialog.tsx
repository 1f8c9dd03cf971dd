/*
 * Shows a QR code for a shared session and lets the user copy the share path. An image passed by
 * the caller is used as it is; otherwise the code is drawn in the browser from the path, and a
 * spinner holds its place until then.
 */
import { useEffect, useState } from 'react';
import { Box, Button, copyText, fontSizes, OverlayFrame, Spinner, uiColors } from '../../../kit';

/**
 * Shared by the drawing, the image and the box around it, so the dialog keeps its size when the
 * image replaces the spinner.
 */
const codeSize = 220;

interface SessionShareDialogProps {
  shareCode: string;
  /** A ready image, shown in place of the QR code. */
  miniProgramCodeUrl?: string;
  onClose(): void;
}

export function SessionShareDialog({ shareCode, miniProgramCodeUrl, onClose }: SessionShareDialogProps) {
  const path = `/pages/assistant-share/assistant-share?shareCode=${shareCode}`;
  const [drawn, setDrawn] = useState<string>();
  useEffect(() => {
    // With a ready image there is nothing to draw, and the `qrcode` library isn't even loaded.
    if (miniProgramCodeUrl) return;
    import('qrcode').then(({ toDataURL }) => toDataURL(path, { width: codeSize, margin: 1 })).then(setDrawn, () => {}); // the path can still be copied
  }, [path, miniProgramCodeUrl]);
  const image = miniProgramCodeUrl ?? drawn;
  const footer = (
    <>
      <Button color="inherit" onClick={onClose}>
        关闭
      </Button>
      <Button variant="contained" onClick={() => void copyText(path)}>
        复制分享路径
      </Button>
    </>
  );
  return (
    <OverlayFrame title="分享会话" width="small" footer={footer} onClose={onClose}>
      <Box sx={{ display: 'grid', justifyItems: 'center', gap: 1, textAlign: 'center' }}>
        <Box sx={{ display: 'grid', placeItems: 'center', width: codeSize, height: codeSize }}>
          {image ? <img src={image} alt="分享二维码" width={codeSize} height={codeSize} /> : <Spinner />}
        </Box>
        用微信扫码，在栖梧AI小程序中查看会话快照，可再转发分享
        <Box sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>仅同团队且有权限的成员可见</Box>
      </Box>
    </OverlayFrame>
  );
}
