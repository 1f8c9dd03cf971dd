/*
 * Shows an icon and a short text in one of two colours, with the binding counted as absent when no
 * value is given.
 */
import Box from '@mui/material/Box';
import { fontSizes } from '../layout';

/** Whether an account is bound to the WeChat mini program. */
export function WechatBindingBadge({ bound = false }: { bound?: boolean }) {
  // With `role="img"` the span is a single graphic to a screen reader, which reads the full
  // `aria-label` in place of the short text, so the drawing itself is hidden from it. The data
  // attribute gives the same status in a form that does not depend on the language.
  return (
    <Box
      component="span"
      role="img"
      aria-label={bound ? '微信小程序已绑定' : '微信小程序未绑定'}
      data-wechat-binding-status={bound ? 'bound' : 'unbound'}
      sx={{
        display: 'inline-flex',
        alignItems: 'center',
        gap: 0.5,
        whiteSpace: 'nowrap',
        fontSize: fontSizes.caption,
        fontWeight: 700,
        color: bound ? '#1677FF' : '#98A2B3',
      }}
    >
      <svg aria-hidden="true" width="18" height="18" viewBox="0 0 24 24" fill="currentColor">
        <path d="M9.3 4C5.3 4 2 6.7 2 10.1c0 1.9 1.1 3.6 2.7 4.7l-.7 2.1 2.5-1.2c.9.3 1.8.4 2.8.4h.5a5.3 5.3 0 0 1-.2-1.4c0-3.1 3-5.6 6.6-5.6h.6C16.200 6.100 13.100 4 9.300 4Zm-2.500 3.300a.9.9 0 1 1 0 1.900.9.9 0 0 1 0-1.900Zm5 0a.9.9 0 1 1 0 1.900.9.9 0 0 1 0-1.900Z" />
        <path d="M22 14.600c0-2.800-2.700-5.100-6-5.100s-6 2.300-6 5.100 2.700 5.100 6 5.100c.7 0 1.400-.1 2-.3l2 1-.5-1.700c1.500-.9 2.500-2.400 2.500-4.100Zm-8-.900a.8.8 0 1 1 0-1.600.8.8 0 0 1 0 1.600Zm4 0a.8.8 0 1 1 0-1.600.8.8 0 0 1 0 1.600Z" />
      </svg>
      {bound ? '已绑定' : '未绑定'}
    </Box>
  );
}
