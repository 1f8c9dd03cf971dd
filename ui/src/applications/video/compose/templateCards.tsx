/*
 * Draws the cards by which templates are picked: a wide hero card with a subtitle, and a tile for
 * the same-style grid. Both hold no state; they are controlled by their props and report a pick
 * through onClick. Without an image they show a play icon, and while loading is set they share one
 * translucent overlay.
 */
import { AddIcon, Box, Button, brandColor, cleanTokens, oneLine, PickCard, Spinner } from '../../../kit';
import {
  asButton,
  captionBand,
  centred,
  contained,
  cropped,
  heading,
  mediaBox,
  note,
  overlay,
  PlayIcon,
  panel,
  row,
  twoLines,
} from '../../../shared/media/creation';

interface TemplateCardProps {
  title: string;
  imageUrl?: string;
  loading: boolean;
  onClick(): void;
}

const hover = { '&:hover': { borderColor: brandColor.main } };

/**
 * Lets the pointer through to the card below, so it doesn't block a second click. It is
 * loadTemplate that ignores a click while another template is loading.
 */
export function TemplateLoadingOverlay() {
  return (
    <Box sx={{ ...overlay, ...centred, pointerEvents: 'none', backgroundColor: 'rgba(255, 255, 255, 0.65)' }}>
      <Spinner />
    </Box>
  );
}

export function VideoHeroTemplateCard({ title, subtitle, imageUrl, loading, onClick }: TemplateCardProps & { subtitle: string }) {
  return (
    <Box
      {...asButton(onClick)}
      sx={{ ...panel, ...row, ...hover, position: 'relative', p: 1.5, cursor: 'pointer', backgroundColor: cleanTokens.color.brandSoft }}
    >
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ ...heading, ...oneLine }}>{title}</Box>
        <Box sx={{ ...note, ...twoLines, mb: 1 }}>{subtitle}</Box>
        {/* Only styled as a button; the whole card is the real one. */}
        <Button component="span" role="presentation" tabIndex={-1} size="small" variant="contained" startIcon={<AddIcon />}>
          开始创作
        </Button>
      </Box>
      <Box sx={{ ...mediaBox, width: 60, height: 60 }}>
        {imageUrl ? <Box component="img" src={imageUrl} alt={`${title}主推模板`} sx={contained} /> : <PlayIcon />}
      </Box>
      {loading && <TemplateLoadingOverlay />}
    </Box>
  );
}

/**
 * The selected and the loading tile can be two different ones, since a template is applied only
 * after its detail has arrived.
 */
export function SameStyleTile({ title, imageUrl, selected, loading, onClick }: TemplateCardProps & { selected: boolean }) {
  return (
    <PickCard chosen={selected} onPick={onClick} sx={{ ...mediaBox, ...hover, aspectRatio: '3 / 4', borderWidth: 2 }}>
      {imageUrl ? <Box component="img" src={imageUrl} alt={`${title}示例`} sx={cropped} /> : <PlayIcon fontSize="large" />}
      <Box sx={{ ...captionBand, py: 0.75 }}>{title}</Box>
      {loading && <TemplateLoadingOverlay />}
    </PickCard>
  );
}
