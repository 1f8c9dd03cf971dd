/*
 * Shows the pictures of one image task, or a square tile that asks the server for them when
 * pressed. Addresses come from the task itself if it carries outputs, otherwise from the last
 * fetch, and both pass through `toRemoteUrl`. Each picture reports back whether it loaded or
 * failed, and failed ones are dropped from view. When none is left the tile returns, so pressing
 * it is also the way to try again.
 */
import { useEffect, useRef, useState } from 'react';
import { readImageTask } from '../../api/chat';
import { Box, ButtonBase, fontSizes, ImageIcon, panelRadius, Spinner, toast, uiColors, useCachedUrls } from '../../kit';
import { toRemoteUrl } from '../thread';
import type { ChatMediaTask } from './chatMediaTasks';
import { createImageTaskQueue } from './imageTaskQueue';
import type { PreviewMedia } from './MediaPreviewDialog';

/**
 * One queue at module level, so all cards on the page share it; the `priority` prop is handed to
 * it with each request.
 */
const fetchImageTaskResults = createImageTaskQueue(readImageTask);

interface ImageTaskCardProps {
  task: ChatMediaTask;
  sessionId: string;
  onPreview?(media: PreviewMedia): void;
  priority?: number;
}

/** The pictures of an image task, or a tile that fetches them when it is pressed. */
export function ImageTaskCard({ task, sessionId, onPreview, priority = 0 }: ImageTaskCardProps) {
  const [fetched, setFetched] = useState<string[]>([]);
  const [fetching, setFetching] = useState(false);
  const [images, setImages] = useState<Record<string, 'loaded' | 'failed'>>({});
  const request = useRef<AbortController>(undefined);
  // Unmounting aborts the request in progress, and `fetchResults` then stops before it sets state
  // or shows a toast.
  useEffect(() => () => request.current?.abort(), []);

  const urls = (task.outputs?.map(({ url }) => url) ?? fetched).map(toRemoteUrl);
  const cachedUrls = useCachedUrls(urls);
  const shown = urls.filter(url => images[url] !== 'failed');
  // Marks are keyed by the remote address, even when the `img` shows a cached copy, so they match
  // the entries of `urls`.
  const mark = (url: string, state: 'loaded' | 'failed') => () => setImages(known => ({ ...known, [url]: state }));

  async function fetchResults() {
    if (fetching) return;
    const { signal } = (request.current = new AbortController());
    setFetching(true);
    const results = await fetchImageTaskResults(task, sessionId, priority, signal);
    if (signal.aborted) return;
    setFetching(false);
    setFetched(results.urls);
    // Forgetting the old marks gives an address that failed before another chance to load.
    setImages({});
    if (results.urls.length === 0) toast.info(results.timedOut ? '获取结果超时，稍后再试' : '任务生成中，暂无生成结果');
  }

  if (shown.length === 0)
    return (
      <ButtonBase
        onClick={fetchResults}
        sx={{ ...tileLook, flexDirection: 'column', gap: 0.25, font: 'inherit', fontSize: fontSizes.caption }}
      >
        {fetching ? (
          <Spinner />
        ) : (
          <>
            <ImageIcon sx={{ color: uiColors.subtle }} />
            <span>生成中{task.outputCount ? ` · ${task.outputCount} 张` : ''}</span>
            <span style={{ color: uiColors.subtle }}>点击获取结果</span>
          </>
        )}
      </ButtonBase>
    );
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
      {shown.map(url => (
        <ButtonBase key={url} onClick={() => onPreview?.({ type: 'image', url, displayUrl: cachedUrls[url] ?? url })} sx={tileLook}>
          {!images[url] && <Spinner sx={{ position: 'absolute' }} />}
          <img
            src={cachedUrls[url] ?? url}
            alt="生成的图片"
            onLoad={mark(url, 'loaded')}
            onError={mark(url, 'failed')}
            style={{ width: '100%', height: '100%', objectFit: 'cover', opacity: images[url] ? 1 : 0, transition: 'opacity 200ms' }}
          />
        </ButtonBase>
      ))}
    </Box>
  );
}

const tileLook = {
  width: 116,
  height: 116,
  overflow: 'hidden',
  border: `1px solid ${uiColors.border}`,
  borderRadius: panelRadius,
  backgroundColor: uiColors.canvas,
} as const;
