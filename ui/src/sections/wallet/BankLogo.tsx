/*
 * Draws a bank's logo in a square that does not shrink, at 32 pixels for a supported bank and 36
 * for a saved card. The two exported components only map their differing field names onto one
 * shared renderer, which falls back to a 银 tile when there is no picture.
 */
import type { BankAccount, SupportedBank } from '../../api/wallet';
import { Box, cleanTokens, radii } from '../../kit';

export const BankLogo = ({ bank }: { bank: SupportedBank }) => <Logo bankName={bank.bankName} url={bank.logoUrl} size={32} />;

export const BankAccountLogo = ({ account }: { account: BankAccount }) => (
  <Logo bankName={account.bankName} url={account.bankLogoUrl} size={36} />
);

function Logo({ bankName, url, size }: { bankName: string; url?: string; size: number }) {
  const square = { width: size, height: size, flexShrink: 0, borderRadius: `${radii.control}px` };
  // An empty URL counts as missing and also gets the tile, which is hidden from screen readers.
  if (url) return <Box component="img" src={url} alt={`${bankName} Logo`} sx={{ ...square, objectFit: 'contain' }} />;
  return (
    <Box
      component="span"
      aria-hidden
      sx={{
        ...square,
        display: 'grid',
        placeItems: 'center',
        fontWeight: 600,
        color: 'primary.main',
        backgroundColor: cleanTokens.color.brandSoft,
      }}
    >
      银
    </Box>
  );
}
