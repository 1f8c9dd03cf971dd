/*
 * Draws the image preview and keeps no state of its own; what it shows comes in as props, and what
 * the user does goes out through callbacks. The dialog holds a header and a stage, and the stage
 * contains the image, the paging buttons and, in fullscreen, the toolbar. Because those controls
 * lie inside the stage, their pointer and wheel events pass through its handlers too. The stage
 * attaches its wheel listener by hand; its pointer events go through React.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Dialog from '@mui/material/Dialog';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import { type PointerEvent, type ReactNode, useEffect, useEffectEvent, useRef } from 'react';
import {
  ChevronLeftIcon,
  ChevronRightIcon,
  CloseIcon,
  DownloadIcon,
  FitIcon,
  ImageIcon,
  RotateLeftIcon,
  RotateRightIcon,
  ZoomInIcon,
  ZoomOutIcon,
} from '../icons';
import { brandColor, fontSizes, oneLine, RegionalLoading, radii, uiColors } from '../layout';
import type { PreviewTransform } from './previewGestures';
import type { PreviewImage } from './previewSession';

interface Props {
  presentation: 'fullscreen' | 'screenshot';
  swipes: boolean;
  /**
   * Counted from zero; the header and the fallback name show it plus one.
   */
  index: number;
  count: number;
  image: PreviewImage;
  /**
   * Absent while the image loads and after it has failed.
   */
  src?: string;
  loading: boolean;
  /**
   * Empty when there is nothing to report. Whether src is set decides if it appears with a retry
   * button or as a banner over the image.
   */
  error: string;
  canDownload: boolean;
  /**
   * Offset in pixels, scale as a factor and rotation in degrees, as the stage's style uses them.
   */
  transform: PreviewTransform;
  onClose(): void;
  onPage(step: 1 | -1): void;
  onZoom(step: 1 | -1): void;
  onReset(): void;
  onRotate(degrees: 90 | -90): void;
  onDownload(): void;
  onRetry(): void;
  /**
   * This is the browser's own event, not React's, because the stage listens to the element
   * directly.
   */
  onWheel(event: WheelEvent): void;
  onPointerDown(event: PointerEvent<HTMLElement>): void;
  onPointerMove(event: PointerEvent<HTMLElement>): void;
  /**
   * Runs for a release, a cancellation and a lost capture alike, so one drag can call it more than
   * once.
   */
  onPointerEnd(event: PointerEvent<HTMLElement>): void;
  onImageError(): void;
}

/**
 * Buttons on a dark ground; the toolbar uses this too, as it appears only in fullscreen.
 */
const dark = {
  color: uiColors.surface,
  '&:hover': { backgroundColor: 'rgba(255, 255, 255, 0.16)' },
  '&.Mui-disabled': { color: 'rgba(255, 255, 255, 0.4)' },
};
/**
 * Buttons in the light frame. They carry their own background and focus outline, since they can
 * lie on top of a picture.
 */
const light = {
  width: 32,
  height: 32,
  color: uiColors.muted,
  backgroundColor: uiColors.surface,
  '&:hover': { backgroundColor: uiColors.canvas },
  '&.Mui-focusVisible': { outline: `2px solid ${brandColor.main}` },
};

/** The surface of the image preview: dark over the whole window, or a light frame for product pictures. */
export function ImagePreviewViewer(props: Props) {
  const { presentation, index, count, image, onClose } = props;
  const full = presentation === 'fullscreen';
  const button = full ? dark : light;
  // The framed dialog follows the window: at 800 by 900 pixels it is 752 wide (800 - 48) and 514
  // high (56.25% of 800, plus 64). In fullscreen the header floats over the stage and lets pointer
  // events through everywhere except on its own children, so a drag can begin in the gaps between
  // them.
  return (
    <Dialog
      open
      onClose={onClose}
      fullScreen={full}
      maxWidth={false}
      slotProps={{
        backdrop: { sx: { backgroundColor: full ? 'rgba(0, 0, 0, 0.82)' : 'rgba(246, 247, 249, 0.72)' } },
        paper: {
          'aria-label': '图片预览',
          sx: full
            ? { color: uiColors.surface, backgroundColor: 'rgba(12, 14, 18, 0.96)', backgroundImage: 'none', borderRadius: 0 }
            : {
                m: 2,
                width: 'min(960px, calc(100vw - 48px))',
                height: 'min(640px, calc(56.25vw + 64px), calc(100vh - 64px))',
                maxHeight: 'calc(100vh - 64px)',
                borderRadius: `${radii.overlay}px`,
              },
        },
      }}
    >
      <Box
        sx={{
          display: 'flex',
          alignItems: 'center',
          gap: 1,
          px: 2,
          py: 1.5,
          flexShrink: 0,
          ...(full && {
            position: 'absolute',
            top: 0,
            left: 0,
            right: 0,
            zIndex: 1,
            background: 'linear-gradient(rgba(0, 0, 0, 0.7), transparent)',
            pointerEvents: 'none',
            '& > *': { pointerEvents: 'auto' },
          }),
        }}
      >
        <Box
          sx={{
            ...oneLine,
            fontSize: fontSizes.body,
            fontWeight: 500,
          }}
        >
          {image.name?.trim() || `图片 ${index + 1}`}
        </Box>
        <Box
          aria-live="polite"
          sx={{
            flex: 1,
            flexShrink: 0,
            fontSize: fontSizes.caption,
            fontVariantNumeric: 'tabular-nums',
            whiteSpace: 'nowrap',
            color: full ? 'rgba(255, 255, 255, 0.72)' : uiColors.subtle,
          }}
        >
          {index + 1} / {count}
        </Box>
        {full && (
          <Tool name="下载图片" style={button} disabled={!props.canDownload} onClick={props.onDownload}>
            <DownloadIcon fontSize="small" />
          </Tool>
        )}
        <Tool name="关闭图片预览" style={button} onClick={onClose}>
          <CloseIcon fontSize="small" />
        </Tool>
      </Box>
      <Stage {...props}>
        {count > 1 &&
          ([-1, 1] as const).map(step => (
            <IconButton
              key={step}
              aria-label={step < 0 ? '上一张图片' : '下一张图片'}
              onClick={() => props.onPage(step)}
              sx={{
                ...button,
                position: 'absolute',
                top: '50%',
                transform: 'translateY(-50%)',
                [step < 0 ? 'left' : 'right']: 16,
                ...(full && { backgroundColor: 'rgba(0, 0, 0, 0.4)' }),
              }}
            >
              {step < 0 ? <ChevronLeftIcon /> : <ChevronRightIcon />}
            </IconButton>
          ))}
        {full && <Toolbar {...props} />}
      </Stage>
    </Dialog>
  );
}

/**
 * Shows exactly one of the loading sign, the image, or the error with a retry button. An error
 * that occurs while an image is shown, such as a failed download, becomes a banner above it.
 */
function Stage({
  swipes,
  image,
  index,
  src,
  loading,
  error,
  transform,
  children,
  onRetry,
  onImageError,
  onWheel,
  onPointerDown,
  onPointerMove,
  onPointerEnd,
}: Props & { children: ReactNode }) {
  const stage = useRef<HTMLDivElement>(null);
  // Calls the handler of the latest render, so the listener attached once below doesn't work with
  // an old transform.
  const wheel = useEffectEvent(onWheel);
  // React's wheel listener is passive, so it can't stop the page behind the preview from scrolling.
  useEffect(() => {
    const listener = (event: WheelEvent) => {
      // Prevented for each wheel event on the stage, which also keeps Ctrl and wheel from zooming
      // the whole page.
      event.preventDefault();
      wheel(event);
    };
    const element = stage.current;
    // Without passive set to false, the browser may ignore the call to preventDefault.
    element?.addEventListener('wheel', listener, { passive: false });
    // The options needn't be repeated here; a listener is matched by type, function and capture
    // only.
    return () => element?.removeEventListener('wheel', listener);
  }, []);
  // The hand cursor appears when a drag can do something: move an enlarged image or swipe to the
  // next one.
  const grabs = transform.scale > 1 || swipes;
  // While swiping is possible at normal size, the browser keeps vertical touch panning and leaves
  // sideways movement to the handlers; otherwise they get all of it. CSS applies the image's
  // transforms from right to left: rotation, scale, then offset. The offset is therefore in screen
  // pixels, and a drag of 30 pixels moves the image by 30 at any scale or rotation.
  return (
    <Box
      ref={stage}
      onPointerDown={onPointerDown}
      onPointerMove={onPointerMove}
      onPointerUp={onPointerEnd}
      onPointerCancel={onPointerEnd}
      onLostPointerCapture={onPointerEnd}
      sx={{
        position: 'relative',
        flex: 1,
        minHeight: 0,
        display: 'grid',
        placeItems: 'center',
        overflow: 'hidden',
        touchAction: swipes && transform.scale <= 1 ? 'pan-y' : 'none',
        cursor: grabs ? 'grab' : undefined,
        '&:active': { cursor: grabs ? 'grabbing' : undefined },
      }}
    >
      {loading ? (
        <RegionalLoading minHeight="100%" />
      ) : src ? (
        <Box
          component="img"
          src={src}
          alt={image.alt || image.name?.trim() || `图片 ${index + 1}`}
          draggable={false}
          onError={onImageError}
          style={{ transform: `translate(${transform.x}px, ${transform.y}px) scale(${transform.scale}) rotate(${transform.rotation}deg)` }}
          sx={{
            maxWidth: '100%',
            maxHeight: '100%',
            objectFit: 'contain',
            userSelect: 'none',
            transition: 'transform 140ms',
            '@media (prefers-reduced-motion: reduce)': { transition: 'none' },
          }}
        />
      ) : (
        error && (
          <Box sx={{ display: 'flex', flexDirection: 'column', alignItems: 'center', gap: 1.5, px: 3, textAlign: 'center' }}>
            <ImageIcon sx={{ fontSize: 40, opacity: 0.6 }} />
            <span role="alert">{error}</span>
            <Button variant="outlined" color="inherit" onClick={onRetry}>
              重试
            </Button>
          </Box>
        )
      )}
      {src && error && (
        <Box
          role="alert"
          sx={{
            position: 'absolute',
            top: 72,
            px: 2,
            py: 1,
            borderRadius: `${radii.panel}px`,
            color: uiColors.surface,
            backgroundColor: 'error.main',
          }}
        >
          {error}
        </Box>
      )}
      {children}
    </Box>
  );
}

function Toolbar({ onZoom, onReset, onRotate }: Props) {
  // The tip is the short text shown on hover; the name is the fuller label for screen readers and
  // also the key in the list.
  const tools: [tip: string, name: string, icon: ReactNode, run: () => void][] = [
    ['缩小', '缩小图片', <ZoomOutIcon key="out" fontSize="small" />, () => onZoom(-1)],
    ['恢复 100%', '恢复图片原始大小', <FitIcon key="fit" fontSize="small" />, onReset],
    ['放大', '放大图片', <ZoomInIcon key="in" fontSize="small" />, () => onZoom(1)],
    ['向左旋转', '向左旋转图片', <RotateLeftIcon key="left" fontSize="small" />, () => onRotate(-90)],
    ['向右旋转', '向右旋转图片', <RotateRightIcon key="right" fontSize="small" />, () => onRotate(90)],
  ];
  // Centred by moving the bar back by half its own width, so its place doesn't depend on the
  // number of tools.
  return (
    <Box
      sx={{
        position: 'absolute',
        bottom: 24,
        left: '50%',
        transform: 'translateX(-50%)',
        display: 'flex',
        gap: 0.5,
        p: 0.5,
        borderRadius: `${radii.panel}px`,
        backgroundColor: 'rgba(0, 0, 0, 0.6)',
      }}
    >
      {tools.map(([tip, name, icon, run]) => (
        <Tool key={name} tip={tip} name={name} style={dark} onClick={run}>
          {icon}
        </Tool>
      ))}
    </Box>
  );
}

function Tool({
  tip,
  name,
  style,
  disabled,
  onClick,
  children,
}: {
  /**
   * Falls back to the name, as for the header's buttons.
   */
  tip?: string;
  name: string;
  style: object;
  disabled?: boolean;
  onClick(): void;
  children: ReactNode;
}) {
  // A disabled button fires no mouse events, so the span around it receives them and the tip still
  // appears. With describeChild the tip is added as a description, and the aria-label remains the
  // button's name.
  return (
    <Tooltip title={tip ?? name} describeChild>
      <span>
        <IconButton aria-label={name} disabled={disabled} onClick={onClick} sx={style}>
          {children}
        </IconButton>
      </span>
    </Tooltip>
  );
}
