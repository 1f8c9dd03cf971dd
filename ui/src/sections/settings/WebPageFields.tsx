/*
 * Renders the web-page part of an application form and keeps no state of its own. Values come in
 * through `value`, and an edit leaves as a partial patch through `onChange`, which the owner has
 * to merge. Region picking is also controlled from outside: the button asks for it through
 * `onPicking`, and the picker stays mounted as long as `picking` is true. Its result comes back as
 * `hideRules`, which the chips then list and remove one by one.
 */
import type { SsoProvider, WebPageSettings } from '../../api';
import { Box, Button, Chip, isDesktop, MenuItem, TextField, toast } from '../../kit';
import { HideRegionPicker } from './HideRegionPicker';
import { borderedLook, rowLook, SettingSwitchRow, Titled } from './settingsControls';
import { isWebUrl } from './webPage';

/**
 * The menu items index this table directly, so a provider added to `SsoProvider` needs a name here
 * too.
 */
const providerNames = { dudarez: '协作平台联合登录', qiwu: '栖梧应用联合登录' };

interface WebPageFieldsProps {
  url: string;
  value: WebPageSettings;
  /**
   * The empty value is excluded because the menu adds its own "not enabled" item for it.
   */
  providers: Exclude<SsoProvider, ''>[];
  /** Regions are being picked; the dialog around these fields hides meanwhile. */
  picking: boolean;
  onPicking(picking: boolean): void;
  /**
   * A patch holds just the fields that change together, so a handler here never has to copy the
   * rest of `value`.
   */
  onChange(change: Partial<WebPageSettings>): void;
}

/** The fields for hiding regions of a web page and for its single sign-on. */
export function WebPageFields({ url, value, providers, picking, onPicking, onChange }: WebPageFieldsProps) {
  // `ssoClientId` belongs to `qiwu` alone: choosing another provider empties it in the same patch,
  // so going from `qiwu` to `dudarez` and back means typing the ID again.
  const { hideSiteNav, hideRules, ssoProvider, ssoClientId } = value;
  // Above zero, the texts switch from automatic detection to the chosen regions, and the clear
  // button and chips appear on desktop.
  const count = hideRules.length;
  return (
    <>
      <SettingSwitchRow
        label="隐藏网页自带的导航"
        desc={count ? `按已选的 ${count} 处区域精确隐藏` : '自动识别并隐藏网站顶部导航、侧边菜单等与客户端重复的区域'}
        checked={hideSiteNav}
        onChange={on => onChange({ hideSiteNav: on })}
      />
      {isDesktop && (
        <Box sx={{ ...rowLook, ...borderedLook, flexWrap: 'wrap' }}>
          <Titled title="精确指定隐藏区域">{count ? `已选 ${count} 处，不再使用自动识别` : '打开网页手动点选，比自动识别更准'}</Titled>
          {count > 0 && (
            <Button variant="text" color="inherit" onClick={() => onChange({ hideRules: [] })}>
              清除
            </Button>
          )}
          <Button variant="outlined" onClick={() => (isWebUrl(url) ? onPicking(true) : toast.error('请先填写正确的网页地址'))}>
            在网页上选择
          </Button>
          {count > 0 && (
            <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, width: '100%' }}>
              {hideRules.map(({ selector, note }) => (
                <Chip
                  key={selector}
                  size="small"
                  label={note || selector}
                  onDelete={() => onChange({ hideRules: hideRules.filter(rule => rule.selector !== selector) })}
                />
              ))}
            </Box>
          )}
        </Box>
      )}
      {providers.length > 0 && (
        <TextField
          select
          label="联合登录"
          value={providers.find(provider => provider === ssoProvider) ?? ''}
          onChange={({ target }) =>
            onChange({ ssoProvider: target.value as SsoProvider, ssoClientId: target.value === 'qiwu' ? ssoClientId : '' })
          }
          slotProps={{ select: { displayEmpty: true }, inputLabel: { shrink: true } }}
        >
          <MenuItem value="">不启用</MenuItem>
          {providers.map(provider => (
            <MenuItem key={provider} value={provider}>
              {providerNames[provider]}
            </MenuItem>
          ))}
        </TextField>
      )}
      {ssoProvider === 'qiwu' && (
        <TextField
          required
          label="联合登录 App ID"
          placeholder="qiwu_app_..."
          helperText="填写应用管理中该应用的 App ID；网页地址必须属于该应用已上线域名。"
          value={ssoClientId}
          slotProps={{ inputLabel: { shrink: true } }}
          onChange={({ target }) => onChange({ ssoClientId: target.value })}
        />
      )}
      {picking && (
        <HideRegionPicker
          url={url.trim()}
          initial={hideRules}
          onCancel={() => onPicking(false)}
          onDone={selections => {
            // Confirming a pick also turns the hiding switch on, so the chosen regions do not sit
            // under a switch that is off. Both fields travel in one patch.
            onChange({ hideRules: selections, hideSiteNav: true });
            // The picker closes only when the owner sets `picking` to false; nothing here would
            // unmount it otherwise.
            onPicking(false);
          }}
        />
      )}
    </>
  );
}
