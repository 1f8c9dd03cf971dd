/*
 * Picks an icon and a colour from a file name's extension by taking the first matching row of a
 * pattern table, with a plain or image icon in the subtle colour when no row matches.
 */
import type { SvgIconProps } from '@mui/material/SvgIcon';
import { DescriptionIcon, FileIcon, ImageIcon, PdfIcon, TableIcon } from '../icons';
import { uiColors } from '../layout';

const types: [endings: RegExp, Icon: typeof FileIcon, color: string][] = [
  [/^pdf$/, PdfIcon, '#D92D20'],
  [/^docx?$/, DescriptionIcon, '#2563EB'],
  [/^(xlsx?|csv)$/, TableIcon, '#1F9254'],
];

/** An icon for a file's extension, or for an image. */
export function FileTypeIcon({ name, isImage, sx, ...icon }: { name: string; isImage?: boolean } & Omit<SvgIconProps, 'name'>) {
  // A query or fragment is cut off first and case is ignored: "a.PDF?x=1" gives "pdf". A name
  // without a dot counts as its own extension.
  const ending = name.split(/[?#]/)[0].split('.').at(-1)?.toLowerCase() ?? '';
  const [, Icon, color] = types.find(([endings]) => endings.test(ending)) ?? [undefined, isImage ? ImageIcon : FileIcon, uiColors.subtle];
  // The caller's styles come last, so they can override the colour.
  return <Icon {...icon} sx={[{ color }, ...(Array.isArray(sx) ? sx : [sx])]} />;
}
