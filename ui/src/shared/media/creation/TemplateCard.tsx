/*
 * Draws a template as one selectable row: a square thumbnail at the left, then a title on one line
 * above a description cut to two. The caller holds the selection, passes it in and hears of a
 * pick.
 */
import { Box, brandColor, oneLine, PickCard, SparkIcon } from '../../../kit';
import { cropped, mediaBox, note, row, twoLines } from './look';

interface TemplateCardProps {
  selected: boolean;
  title: string;
  description: string;
  /**
   * Without it, or when it is empty, the spark icon fills the thumbnail box.
   */
  imageUrl?: string;
  onClick(): void;
}

/** A scene template as a row. */
export function TemplateCard({ selected, title, description, imageUrl, onClick }: TemplateCardProps) {
  return (
    <PickCard chosen={selected} onPick={onClick} sx={{ ...row, gap: 1.25, p: 1.25, '&:hover': { borderColor: brandColor.main } }}>
      <Box sx={{ ...mediaBox, width: 46, height: 46 }}>
        {imageUrl ? <Box component="img" src={imageUrl} alt="" sx={cropped} /> : <SparkIcon color="primary" />}
      </Box>
      <Box sx={{ minWidth: 0 }}>
        <Box sx={{ ...oneLine, fontWeight: 600 }}>{title}</Box>
        <Box sx={{ ...note, ...twoLines }}>{description}</Box>
      </Box>
    </PickCard>
  );
}
