import { cleanTokens, fontSizes, uiColors } from '../layout';

/** The style of text fields: one font size, a muted label, and an outline that stays thin when focused. */
export const UnifiedFieldStyle = {
  '&, & .MuiInputBase-root, & .MuiInputLabel-root': { fontSize: fontSizes.body },
  '& .MuiOutlinedInput-root': { borderRadius: `${cleanTokens.radius.control}px`, minHeight: 40 },
  '& .MuiInputLabel-root, & .MuiInputLabel-root.Mui-focused': { color: uiColors.muted },
  '& .MuiInputLabel-root.Mui-disabled': { color: uiColors.subtle },
  '& .MuiInputLabel-root.Mui-error': { color: 'var(--mui-palette-error-main, #D32F2F)' },
  '& .MuiOutlinedInput-notchedOutline': { borderColor: cleanTokens.color.border },
  '& .MuiOutlinedInput-root.Mui-focused .MuiOutlinedInput-notchedOutline': { borderWidth: 1, borderColor: cleanTokens.color.focus },
  '& .MuiOutlinedInput-root.Mui-error .MuiOutlinedInput-notchedOutline': { borderColor: 'var(--mui-palette-error-main, #D32F2F)' },
  '& .MuiOutlinedInput-root.Mui-disabled': { backgroundColor: uiColors.canvas },
} as const;
