/*
 * Holds the state of one open preview (shown index, transform and running drag) and turns wheel,
 * pointer and key input into paging, zooming and panning. ImagePreviewViewer draws the result and
 * hands its events back here. One hook resolves the shown image through the session, and another
 * saves it; both write to the same error text. A new image key or a retry starts a fresh load,
 * which also resets the transform.
 */
import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { reportUiError } from '../../api';
import { sentenceOf } from '../data/errorTexts';
import { isAbort } from '../data/outcome';
import type { ImagePreviewRequest } from './ImagePreviewProvider';
import { ImagePreviewViewer } from './ImagePreviewViewer';
import { createWheelTracker, movedTo, startTransform, swipeStep, zoomed } from './previewGestures';
import { type PreviewResourceSession, previewImageKey, type ResolvedPreviewSource } from './previewSession';
import { fetchContent, saveContentAsFile } from './saveContentAsFile';

const report = (failure: unknown, kind: 'resource' | 'download', operation: string) =>
  reportUiError(failure, { kind, feature: 'image-preview', operation });

/** Loads, pages, zooms and saves the images of one preview request. */
export function ImagePreviewDialog({
  images,
  initialIndex = 0,
  presentation,
  swipeNavigation = false,
  session,
  onClose,
}: ImagePreviewRequest & {
  session: PreviewResourceSession;
  onClose(): void;
}) {
  const count = images.length;
  // Any number becomes a valid position: with 3 images, 7 gives 2, -1 gives 0, 1.9 gives 1 and NaN
  // gives 0. This needs at least one image, which the provider ensures by ignoring empty requests.
  const [index, setIndex] = useState(() => Math.min(count - 1, Math.max(0, Math.trunc(initialIndex) || 0)));
  const [transform, setTransform] = useState(startTransform);
  // Where the drag began, both as pointer position and as image offset. It is a ref because
  // nothing drawn depends on it.
  const drag = useRef<{ pointer: number; fromX: number; fromY: number; x: number; y: number; swipe: boolean }>(undefined);
  // Created once and kept across renders, so that one tracker sees the whole series of wheel
  // events.
  const [trackWheel] = useState(createWheelTracker);

  const image = images[index];
  const key = previewImageKey(image, index);
  const plain = presentation === 'screenshot';
  // Paging wraps around. Adding the count keeps the remainder from going negative: from index 0 of
  // 3, a step of -1 gives 2.
  const page = (step: number) => count > 1 && setIndex(old => (old + step + count) % count);
  const zoom = (step: 1 | -1) => !plain && setTransform(old => zoomed(old, step));
  const swipes = swipeNavigation && count > 1;

  const reset = () => setTransform(startTransform);
  const { source, loading, error, setError, retry, onImageError } = usePreviewSource(session, image, key, reset);
  const { downloading, download } = useDownload(image, index, source, setError);
  // A key left out here keeps its usual effect in the browser. "=" zooms in as well, since on many
  // keyboards it is "+" without Shift.
  useKeys({
    ...(count > 1 && { ArrowLeft: () => page(-1), ArrowRight: () => page(1) }),
    ...(!plain && { '+': () => zoom(1), '=': () => zoom(1), '-': () => zoom(-1), '0': reset }),
  });

  return (
    <ImagePreviewViewer
      presentation={plain ? 'screenshot' : 'fullscreen'}
      swipes={swipes}
      index={index}
      count={count}
      image={image}
      src={source?.src}
      loading={loading}
      error={error}
      canDownload={!!source && !downloading}
      transform={transform}
      onClose={onClose}
      onPage={page}
      onZoom={zoom}
      onReset={reset}
      // Not reduced modulo 360: the image would visibly spin all the way back.
      onRotate={degrees => setTransform(old => ({ ...old, rotation: old.rotation + degrees }))}
      onDownload={download}
      onRetry={retry}
      onImageError={onImageError}
      onWheel={event => {
        const amount = event.shiftKey ? event.deltaY : event.deltaX;
        // Sideways or Shift scrolling pages, the rest zooms. Ctrl is excluded because browsers
        // report a trackpad pinch as a wheel event with Ctrl set, and that should zoom.
        if (swipes && !event.ctrlKey && (event.shiftKey || Math.abs(event.deltaX) > Math.abs(event.deltaY))) {
          // Browsers give the distance in pixels, lines or pages, as modes 0, 1 and 2. A line
          // counts as 16 pixels, so 3 lines make 48; a page is the width of the stage.
          const pixels = amount * [1, 16, (event.currentTarget as HTMLElement).clientWidth][event.deltaMode];
          // On an enlarged image, sideways scrolling does nothing: it neither pages nor falls
          // through to zooming.
          const step = transform.scale <= 1 ? trackWheel(pixels, event.timeStamp) : 0;
          if (step) page(step);
        } else if (event.deltaY) zoom(event.deltaY < 0 ? 1 : -1);
      }}
      onPointerDown={event => {
        // The paging and zoom buttons lie inside the stage. Capturing the pointer for a press on
        // one of them would take away its click.
        if (event.button !== 0 || !event.isPrimary || (event.target as Element).closest('button')) return;
        const swipe = swipes && transform.scale <= 1;
        // A press that can't become a swipe starts a drag only if the image is loaded and
        // enlarged.
        if (!swipe && (transform.scale <= 1 || !source)) return;
        // With the pointer captured, moves and the release still arrive after it has left the
        // stage.
        event.currentTarget.setPointerCapture(event.pointerId);
        drag.current = { pointer: event.pointerId, fromX: event.clientX, fromY: event.clientY, x: transform.x, y: transform.y, swipe };
      }}
      onPointerMove={event => {
        const from = drag.current;
        // A swipe doesn't move the image; only its total distance at the end counts.
        if (!from || from.swipe || from.pointer !== event.pointerId) return;
        const { clientWidth: width, clientHeight: height } = event.currentTarget;
        // The offset is worked out from the start of the drag, not added up move by move: an image
        // at x 20, pressed at 100 and now at 130, goes to 50. The stage size is passed along for
        // movedTo.
        setTransform(old => movedTo(old, from.x + event.clientX - from.fromX, from.y + event.clientY - from.fromY, { width, height }));
      }}
      onPointerEnd={event => {
        const from = drag.current;
        if (!from || from.pointer !== event.pointerId) return;
        // Cleared before the capture is released, because the release fires another event that
        // leads to this same handler. That second call then finds no drag and can't page again.
        drag.current = undefined;
        if (event.currentTarget.hasPointerCapture(event.pointerId)) event.currentTarget.releasePointerCapture(event.pointerId);
        // Only a real release pages. A cancelled pointer or a lost capture just ends the drag.
        const step = from.swipe && event.type === 'pointerup' ? swipeStep(event.clientX - from.fromX, event.clientY - from.fromY) : 0;
        if (step) page(step);
      }}
    />
  );
}

type PreviewImage = ImagePreviewRequest['images'][number];

/** Loads the shown image; `onLoadStart` is called for each image and each retry. */
function usePreviewSource(session: PreviewResourceSession, image: PreviewImage, key: string, onLoadStart: () => void) {
  const [source, setSource] = useState<ResolvedPreviewSource>();
  const [loading, setLoading] = useState(true);
  const [error, setError] = useState('');
  const [attempt, setAttempt] = useState(0);

  // Another attempt loads the same image again.
  useEffect(() => {
    // Belongs to this run of the effect alone. The cleanup turns it off, so an image that arrives
    // late can't replace the one paged to since.
    let current = true;
    onLoadStart();
    setSource(undefined);
    setError('');
    setLoading(true);
    const load = async () => {
      try {
        const resolved = await session.resolve(image, key);
        if (current) setSource(resolved);
      } catch (failure) {
        // A cancelled load shows no message, but the finally block still runs and ends the loading
        // state.
        if (!current || isAbort(failure)) return;
        report(failure, 'resource', 'load-image');
        setError(sentenceOf(failure, '图片加载失败'));
      } finally {
        if (current) setLoading(false);
      }
    };
    void load();
    return () => {
      current = false;
    };
  }, [key, attempt, session]);

  // Called when the address was resolved but the browser couldn't show the image. Dropping the
  // source makes the viewer offer a retry instead of a broken picture.
  function onImageError() {
    report(new Error('图片加载失败'), 'resource', 'load-image');
    setSource(undefined);
    setError('图片加载失败');
  }

  // Retrying only raises the attempt number; the effect depends on it and loads the same key
  // again.
  return { source, loading, error, setError, retry: () => setAttempt(old => old + 1), onImageError };
}

function useDownload(image: PreviewImage, index: number, source: ResolvedPreviewSource | undefined, setError: (error: string) => void) {
  const [downloading, setDownloading] = useState(false);

  async function download() {
    // Nothing can be saved before the image has loaded, nor while another save is running.
    if (!source || downloading) return;
    setDownloading(true);
    try {
      // An image's own download function takes precedence. Its result is saved here only if it is
      // a Blob.
      if (image.download) {
        const content = await image.download();
        if (content instanceof Blob) await saveContentAsFile(content, image.name?.trim() || '图片');
      } else {
        // Content the session already holds is reused, so the image is fetched only when there is
        // no blob. An unnamed first image is saved as “图片-1”.
        await saveContentAsFile(source.blob ?? (await fetchContent(source.src)), image.name?.trim() || `图片-${index + 1}`);
      }
    } catch (failure) {
      if (isAbort(failure)) return;
      report(failure, 'download', 'download-image');
      // The source stays set, so the viewer shows this text over the image and not in its place.
      setError('图片下载失败，请重试');
    } finally {
      setDownloading(false);
    }
  }

  return { downloading, download };
}

function useKeys(actions: Record<string, (() => void) | undefined>) {
  // An effect event sees the actions of the latest render, which lets the listener below be
  // attached just once.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    const act = actions[event.key];
    // Combinations with Ctrl or Meta are left to the browser, so its own page zoom keeps working.
    if (!act || event.ctrlKey || event.metaKey) return;
    event.preventDefault();
    act();
  });
  useLayoutEffect(() => {
    const listener = (event: KeyboardEvent) => onKey(event);
    window.addEventListener('keydown', listener);
    return () => window.removeEventListener('keydown', listener);
  }, []);
}
