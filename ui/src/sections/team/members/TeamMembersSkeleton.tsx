/*
 * Draws placeholders in the rough shape of the members page while its data loads: a search bar
 * above a card with five rows and, if asked for, a narrow card for the tree on the left. The
 * shapes carry no text, so the outer box has a status role and a label for screen readers.
 */
import { Box, panelRadius, Skeleton, uiColors } from '../../../kit';

/**
 * Shared by the tree card and the list card so that both keep the same frame.
 */
const card = { p: 2, border: `1px solid ${uiColors.border}`, borderRadius: panelRadius, backgroundColor: uiColors.surface };

export function TeamMembersSkeleton({ withTree = false }: { withTree?: boolean }) {
  return (
    <Box role="status" aria-label="正在加载团队成员" sx={{ display: 'flex', gap: 2 }}>
      {withTree && (
        <Box sx={{ ...card, width: 260 }}>
          <Skeleton width="45%" height={28} />
          {[1, 2, 3].map(row => (
            <Skeleton key={row} height={32} />
          ))}
        </Box>
      )}
      <Box sx={{ flex: 1 }}>
        <Skeleton variant="rounded" width={260} height={32} sx={{ mb: 1.5 }} />
        <Box sx={card}>
          <Skeleton variant="rounded" height={28} />
          {[1, 2, 3, 4, 5].map(row => (
            <Box key={row} sx={{ display: 'flex', alignItems: 'center', gap: 2, mt: 2 }}>
              <Skeleton variant="circular" width={28} height={28} />
              <Skeleton width="20%" />
              <Skeleton width="45%" />
            </Box>
          ))}
        </Box>
      </Box>
    </Box>
  );
}
