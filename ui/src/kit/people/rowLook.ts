import { cleanTokens, radii, uiColors } from '../layout';

export const plainList = { m: 0, p: 0, listStyle: 'none' } as const;

/** A row of a picker's list or tree. */
export const rowLook = (active: boolean) => ({
  display: 'flex',
  alignItems: 'center',
  borderRadius: `${radii.control}px`,
  backgroundColor: active ? cleanTokens.color.brandSoft : undefined,
  '&:hover': { backgroundColor: active ? undefined : uiColors.canvas },
});
