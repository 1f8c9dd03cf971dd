import type { ReactNode } from 'react';
import { brandColor, cleanTokens, EmptyState, panelRadius } from '../../kit';

interface KnowledgeEmptyStateProps {
  icon: ReactNode;
  title: string;
  description?: string;
  minHeight?: number | '100%';
  dashed?: boolean;
  action?: ReactNode;
}

const dashedLook = {
  border: `1px dashed ${cleanTokens.color.borderStrong}`,
  borderRadius: panelRadius,
  backgroundColor: cleanTokens.color.surfaceSubtle,
};

export function KnowledgeEmptyState({ minHeight = 260, dashed = false, ...content }: KnowledgeEmptyStateProps) {
  return (
    <EmptyState
      {...content}
      iconSx={{ width: 56, height: 56, color: brandColor.main, backgroundColor: cleanTokens.color.brandSoft }}
      sx={{ minHeight, '& > *': { maxWidth: 420 }, ...(dashed && dashedLook) }}
    />
  );
}
