/*
 * Draws a poster with the promotion code laid over it, beside its texts, an error if there is one,
 * and the buttons. It keeps no state: code, loading and error come in as props, and clicks go out
 * through three callbacks. What is seen here is a preview in two layers; the single image for
 * download is left to onPoster. The column and frame styles are also used by the page's skeleton,
 * so that the placeholder has the same outline.
 */
import { Box, Button, fontSizes, NoticeAlert, panelRadius, Spinner, Stack, Typography, uiColors } from '../../kit';
import { posterSize } from './poster';

interface PromotionPosterPanelProps {
  title: string;
  description: string;
  posterUrl: string;
  /**
   * Without it the square shows a text or a spinner, and one button to make a code replaces the
   * three others.
   */
  code?: { imageDataUrl: string };
  loading: boolean;
  disabled: boolean;
  error?: string;
  onRefresh(): void;
  onDownload(): void;
  onPoster(): void;
}

export const posterColumns = {
  display: 'grid',
  gridTemplateColumns: { xs: '1fr', lg: 'minmax(240px, 300px) minmax(420px, 1fr)' },
  gap: 3,
} as const;
/**
 * The ratio reserves the height before the image has loaded. For a poster of 941 by 1672, a width
 * of 300px gives about 533px.
 */
export const posterFrame = {
  width: '100%',
  maxWidth: 300,
  height: 'auto',
  aspectRatio: `${posterSize.width} / ${posterSize.height}`,
} as const;

/**
 * The percentages refer to the frame, so the square scales with the poster. left and top give its
 * centre, because the translation moves it back by half its own size: in a frame 300px wide it is
 * about 121px wide, centred at 150px. The downloaded poster doesn't use these values, so a change
 * here moves the preview only.
 */
const codeSquareLook = {
  position: 'absolute',
  left: '50%',
  top: '75%',
  width: '40.2%',
  aspectRatio: '1',
  transform: 'translate(-50%, -50%)',
  display: 'grid',
  placeItems: 'center',
  fontSize: fontSizes.caption,
  color: uiColors.muted,
  backgroundColor: uiColors.surface,
} as const;

export function PromotionPosterPanel(props: PromotionPosterPanelProps) {
  const { title, description, posterUrl, loading, disabled, error, onRefresh } = props;
  // Disabled while loading, so that repeated clicks don't ask for several codes.
  const retry = (
    <Button size="small" disabled={loading || disabled} onClick={onRefresh}>
      重新生成
    </Button>
  );
  return (
    <Box sx={posterColumns}>
      <Box sx={{ ...posterFrame, position: 'relative', overflow: 'hidden', borderRadius: panelRadius }}>
        <Box
          component="img"
          src={posterUrl}
          alt={`${title}推广海报`}
          sx={{ display: 'block', width: '100%', height: '100%', objectFit: 'cover' }}
        />
        <Box sx={codeSquareLook}>
          <CodeImage {...props} />
        </Box>
      </Box>
      <Stack spacing={2}>
        <Typography component="h3" sx={{ fontSize: fontSizes.heading, fontWeight: 600 }}>
          {title}
        </Typography>
        <Typography color="textSecondary">{description}</Typography>
        {error && (
          <NoticeAlert severity="error" action={retry}>
            {error}
          </NoticeAlert>
        )}
        <Box sx={{ p: 2, borderRadius: panelRadius, backgroundColor: uiColors.canvas }}>
          <Typography sx={{ fontWeight: 600, mb: 0.5 }}>使用说明</Typography>
          <Typography color="textSecondary">
            海报已自动合成当前推广二维码，可直接下载后发送给客户；单独下载二维码可用于自有物料。
          </Typography>
        </Box>
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1 }}>
          <PosterButtons {...props} />
        </Box>
      </Stack>
    </Box>
  );
}

/**
 * The order of the checks is the order of importance. A stopped ambassador reads that first, a
 * spinner hides any code while loading, and a code at hand is preferred to an error.
 */
function CodeImage({ title, code, loading, disabled, error }: PromotionPosterPanelProps) {
  if (disabled) return '身份已停用';
  if (loading) return <Spinner placement="inline" aria-label="正在生成二维码" />;
  if (code) return <Box component="img" src={code.imageDataUrl} alt={`${title}二维码`} sx={{ display: 'block', width: '100%' }} />;
  return error ? <Box sx={{ color: 'error.main' }}>生成失败</Box> : '暂无二维码';
}

/**
 * Making the first code and refreshing a later one are the same callback. The downloads don't wait
 * for loading, since they need just the code that is already there.
 */
function PosterButtons({ code, loading, disabled, onRefresh, onDownload, onPoster }: PromotionPosterPanelProps) {
  if (!code)
    return (
      <Button variant="contained" disabled={loading || disabled} onClick={onRefresh}>
        {loading ? '生成中…' : '生成邀请码'}
      </Button>
    );
  return (
    <>
      <Button variant="contained" disabled={disabled} onClick={onPoster}>
        下载海报
      </Button>
      <Button variant="outlined" disabled={disabled} onClick={onDownload}>
        下载二维码
      </Button>
      <Button variant="outlined" disabled={loading || disabled} onClick={onRefresh}>
        刷新二维码
      </Button>
    </>
  );
}
