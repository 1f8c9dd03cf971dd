import { type ReactNode, useState } from 'react';
import { Box, fontSizes, oneLine, radii, uiColors } from '../../../kit';
import { ProductIcon } from '../icons';

interface Picture {
  src?: string;
  label: string;
  size?: number;
  /** Without a picture, show the first character of the label instead of the product icon. */
  initial?: boolean;
}

/** A square picture of a brand, a group or an item. */
function MasterDataThumbnail({ src, label, size = 44, initial = false }: Picture) {
  const [broken, setBroken] = useState<string>();
  const standIn = initial ? ([...label][0] ?? '?') : <ProductIcon sx={{ fontSize: size / 2 }} />;
  return (
    <Box
      component="span"
      aria-hidden
      sx={{
        display: 'inline-grid',
        placeItems: 'center',
        flexShrink: 0,
        width: size,
        height: size,
        overflow: 'hidden',
        borderRadius: `${radii.control}px`,
        color: uiColors.subtle,
        backgroundColor: uiColors.canvas,
      }}
    >
      {src && src !== broken ? (
        <img
          src={src}
          alt={label}
          loading="lazy"
          width={size}
          height={size}
          style={{ objectFit: 'cover' }}
          onError={() => setBroken(src)}
        />
      ) : (
        standIn
      )}
    </Box>
  );
}

/** A name with a muted second line. */
export function TwoLines({ children, below, code = false }: { children: ReactNode; below?: ReactNode; code?: boolean }) {
  return (
    <Box component="span" sx={{ display: 'block', minWidth: 0 }}>
      <Box component="span" sx={{ display: 'block', ...oneLine }}>
        {children}
      </Box>
      {below && (
        <Box
          component="span"
          sx={{
            display: 'block',
            fontSize: fontSizes.caption,
            color: uiColors.subtle,
            fontFamily: code ? 'monospace' : undefined,
            ...oneLine,
          }}
        >
          {below}
        </Box>
      )}
    </Box>
  );
}

/** A record by its picture and its name, with its code below. */
export function Identity({ code, ...picture }: Picture & { code?: string }) {
  return (
    <Box
      component="span"
      title={picture.label}
      sx={{ display: 'flex', alignItems: 'center', gap: 1, minWidth: 0, maxWidth: 320, textAlign: 'left' }}
    >
      <MasterDataThumbnail {...picture} />
      <TwoLines below={code} code>
        {picture.label || '-'}
      </TwoLines>
    </Box>
  );
}
