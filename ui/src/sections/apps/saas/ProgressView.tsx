import { Box, fontSizes, Spinner, uiColors } from '../../../kit';

/** Progress of work that continues in the cloud even if the dialog is closed. */
export function ProgressView({ label, title, lines }: { label: string; title: string; lines: string[] }) {
  return (
    <Box role="status" aria-label={label} sx={{ display: 'grid', justifyItems: 'center', gap: 0.5, py: 2, textAlign: 'center' }}>
      <Spinner placement="region" aria-hidden />
      <Box sx={{ mt: 1.5, mb: 0.5, fontSize: fontSizes.subtitle, fontWeight: 600, color: uiColors.textStrong }}>{title}</Box>
      {lines.map(line => (
        <Box key={line} sx={{ color: uiColors.muted }}>
          {line}
        </Box>
      ))}
    </Box>
  );
}
