import { useCallback, useRef, useState } from 'react';
import { Box, uiColors } from '../../kit';
import { contained, PlayIcon } from '../../shared/media/creation';

/** Some videos begin with a black frame. */
const stillSecond = 0.1;

/** The poster of a video, else one of its frames. It never plays, and loads nothing before it has come into view. */
export function VideoStill({ url, poster }: { url: string; poster?: string }) {
  const [wasInView, setWasInView] = useState(false);
  const still = useRef<HTMLCanvasElement>(null);
  const watch = useCallback((video: HTMLVideoElement | null) => {
    if (!video) return;
    const observer = new IntersectionObserver(entries => entries.some(entry => entry.isIntersecting) && setWasInView(true));
    observer.observe(video);
    return () => observer.disconnect();
  }, []);

  // After a seek the browser reads ahead, which is all of a short video. So the frame is copied and the video released.
  function keepFrame(video: HTMLVideoElement) {
    const canvas = Object.assign(still.current!, { width: 480, height: Math.round((480 * video.videoHeight) / video.videoWidth) });
    canvas.getContext('2d')?.drawImage(video, 0, 0, canvas.width, canvas.height);
    video.removeAttribute('src');
    video.load();
  }

  return (
    <>
      <Box component="canvas" ref={still} aria-hidden sx={contained} />
      <Box
        component="video"
        ref={watch}
        src={wasInView ? url : undefined}
        poster={poster}
        muted
        playsInline
        preload="metadata"
        onLoadedData={({ currentTarget }) => {
          if (!poster) currentTarget.currentTime = stillSecond;
        }}
        onSeeked={({ currentTarget }) => keepFrame(currentTarget)}
        sx={contained}
      />
    </>
  );
}

/** The play icon over a video's thumbnail. */
export function PlayMark({ Icon = PlayIcon }: { Icon?: typeof PlayIcon }) {
  return <Icon sx={{ position: 'relative', fontSize: 32, color: uiColors.surface, filter: 'drop-shadow(0 1px 3px rgba(0, 0, 0, 0.5))' }} />;
}
