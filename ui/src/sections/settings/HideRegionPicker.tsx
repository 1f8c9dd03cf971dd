import { useEffect, useState } from 'react';
import type { HideRegionSelection } from '../../api';
import { qiwu } from '../../host/desktop';
import { WindowControls } from '../../host/WindowControls';
import { NativeArea } from '../../host/webViews/NativeArea';
import { Box, cardTokens, DialogButtons, hasTitleBar, oneLine, Portal, uiColors, useLatest } from '../../kit';

const viewId = 'hide-region-picker';
const ignore = () => {}; // picking doesn't start, and 取消 still closes the overlay

interface HideRegionPickerProps {
  url: string;
  initial: HideRegionSelection[];
  onDone(selections: HideRegionSelection[]): void;
  onCancel(): void;
}

/** Covers the window with a web page on which the user clicks the regions to hide. */
export function HideRegionPicker(props: HideRegionPickerProps) {
  const latest = useLatest(props);
  const [picking, setPicking] = useState(false);
  const [count, setCount] = useState(props.initial.length);

  useEffect(() => {
    if (!qiwu) return;
    const { browser } = qiwu;
    let closed = false;
    const stop = browser.onPickState(({ selections, finished }) => {
      setCount(selections.length);
      if (finished === 'done') latest.current.onDone(selections);
      if (finished === 'cancel') latest.current.onCancel();
    });
    async function start() {
      const { ok } = await browser.openNavView(viewId, { url: latest.current.url });
      if (!ok || closed) return;
      await browser.pickStart(viewId, latest.current.initial);
      setPicking(true);
    }
    start().catch(ignore);
    return () => {
      closed = true;
      stop();
      browser.setViewOwner(null).catch(ignore);
      browser.closeNavView(viewId).catch(ignore);
    };
  }, [latest]);

  if (!qiwu) return null;
  return (
    <Portal>
      <Box
        sx={{
          position: 'fixed',
          inset: 0,
          top: hasTitleBar ? 32 : 0,
          zIndex: 'tooltip',
          display: 'flex',
          flexDirection: 'column',
          backgroundColor: uiColors.surface,
        }}
      >
        <Box
          sx={{
            display: 'flex',
            alignItems: 'center',
            gap: 1.5,
            minHeight: 48,
            px: 2,
            borderBottom: cardTokens.border,
            WebkitAppRegion: 'drag',
            '& button': { WebkitAppRegion: 'no-drag' },
          }}
        >
          <WindowControls />
          <b>选择要隐藏的区域</b>
          <Box role="status" sx={{ ...oneLine, flex: 1, color: uiColors.muted }}>
            {picking ? `在网页上点击导航、侧边栏等要隐藏的块，再点一次取消 · 已选 ${count} 处` : '正在打开网页…'}
          </Box>
          <DialogButtons onCancel={props.onCancel} onConfirm={() => picking && qiwu?.browser.pickStop().catch(ignore)}>
            完成
          </DialogButtons>
        </Box>
        <Box sx={{ flex: 1, minHeight: 0 }}>
          <NativeArea owner={`nav:${viewId}`} />
        </Box>
      </Box>
    </Portal>
  );
}
