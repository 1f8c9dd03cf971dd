/*
 * Edits one sidebar entry, either a web page or an AI application, and hands the finished entry to
 * the caller. The form starts from a copy of `item`, and the parts of the dialog read and change
 * that copy through the shared form store, so the caller's item stays as it was if the dialog is
 * closed. Checks, clean-up and the effect of choosing an application come from `menuItemForm`. On
 * submit the draft passes through `toItem` and then to `onSubmit`; saving the menu is left to the
 * caller.
 */
import { useState } from 'react';
import type { AiApplication, DesktopNavItem, SsoProvider } from '../../../api';
import { NavIcon } from '../../../host/menu/NavIcon';
import { navIconGroups } from '../../../host/menu/navIcons';
import {
  Box,
  Button,
  DefinedFields,
  FieldGroup,
  FormDialog,
  type FormStore,
  MenuItem,
  oneLine,
  Stack,
  TextField,
  ToggleButton,
  ToggleButtonGroup,
} from '../../../kit';
import { borderedLook, captionLook, SettingSwitchRow } from '../settingsControls';
import { useImageUpload } from '../useImageUpload';
import { WebPageFields } from '../WebPageFields';
import { newItem, problemsOf, toItem, withApplication } from './menuItemForm';

interface DesktopMenuItemDialogProps {
  /**
   * An empty `id` means that an entry is being added; it also selects the dialog's title.
   */
  item: DesktopNavItem;
  /**
   * The applications on offer. The same list decides whether the chosen key is valid, so a key
   * outside it blocks submission.
   */
  applications: AiApplication[];
  /**
   * The sign-on providers on offer. `toItem` clears a provider that is not among them.
   */
  providers: Exclude<SsoProvider, ''>[];
  onSubmit(item: DesktopNavItem): void;
  onClose(): void;
}

export function DesktopMenuItemDialog({ item, applications, providers, onSubmit, onClose }: DesktopMenuItemDialogProps) {
  // Set through `WebPageFields`. It hides `FormDialog` with a prop instead of leaving it out of
  // the tree, because unmounting it would throw away the draft.
  const [picking, setPicking] = useState(false);
  // Held here and not in `IconChoice`, because the dialog needs `busy` too, for its `waiting`
  // state.
  const upload = useImageUpload('nav-icons', '上传失败');
  // `newItem` is spread first so that a stored item gets a default for each field it lacks;
  // `toSent` leaves out some empty fields, so such gaps are normal. Submitting just passes the
  // item on, which is why the result is `ok: true` without a failure branch.
  return (
    <FormDialog
      title={item.id ? '编辑菜单' : '添加菜单'}
      start={{ ...newItem, ...item }}
      hidden={picking}
      waiting={upload.busy}
      problemsOf={form => problemsOf(form, applications)}
      submitText="确定"
      onSubmit={async form => ({ ok: true, value: onSubmit(toItem(form, providers)) })}
      onClose={onClose}
    >
      {form => {
        const { values, set } = form;
        // Compared with 'application' and not with 'url', so that a missing type counts as a web
        // page, as it does in `isWeb`.
        const web = values.targetType !== 'application';
        // An exclusive toggle group reports null when the selected button is clicked again; the
        // guard then keeps the current type. Switching to an application clears the sign-on fields
        // but leaves `url` in the draft, so switching back shows the address again. `toItem`
        // empties it if the entry is submitted as an application.
        const changeType = (targetType: DesktopNavItem['targetType'] | null) =>
          targetType && set(targetType === 'url' ? { targetType, applicationKey: '' } : { targetType, ssoProvider: '', ssoClientId: '' });
        return (
          <Stack spacing={2}>
            <FieldGroup title="菜单类型">
              <ToggleButtonGroup exclusive size="small" value={values.targetType} onChange={(_, type) => changeType(type)}>
                <ToggleButton value="url">网页地址</ToggleButton>
                <ToggleButton value="application">AI 应用</ToggleButton>
              </ToggleButtonGroup>
            </FieldGroup>
            <DefinedFields
              form={form}
              columns={1}
              fields={[
                { key: 'name', label: '菜单名称', maxLength: 12, hint: '侧栏空间有限，建议 2-5 个字' },
                { key: 'url', label: '网页地址', placeholder: 'https://', shown: () => web },
              ]}
            />
            {!web && <ApplicationSelect form={form} applications={applications} />}
            <IconChoice form={form} upload={upload} />
            {web && (
              <>
                <SettingSwitchRow
                  label="隐藏客户端的浏览器外壳"
                  desc="不显示标签栏、地址栏和收藏栏，网页占满整个区域"
                  checked={values.hideBrowserChrome}
                  onChange={hideBrowserChrome => set({ hideBrowserChrome })}
                />
                <WebPageFields
                  url={values.url}
                  value={values}
                  providers={providers}
                  picking={picking}
                  onPicking={setPicking}
                  onChange={set}
                />
              </>
            )}
            <SettingSwitchRow
              label="启用该菜单"
              desc="关闭后菜单项保留配置但不在侧栏显示"
              checked={values.enabled}
              onChange={enabled => set({ enabled })}
            />
          </Stack>
        );
      }}
    </FormDialog>
  );
}

/**
 * A stored key that is no longer in `applications` is shown as an empty choice, since the list has
 * no option for it. `problemsOf` then refuses the form until another application is chosen.
 */
function ApplicationSelect({ form: { values, set }, applications }: { form: FormStore<DesktopNavItem>; applications: AiApplication[] }) {
  // Gives undefined for an unknown key. The `!` in `onChange` still holds, because the options
  // take their values from this same list.
  const find = (key: unknown) => applications.find(({ appKey }) => appKey === key);
  // Without `renderValue` the closed field would repeat the whole content of the option, with its
  // icon and description, instead of the name alone.
  return (
    <TextField
      select
      label="选择 AI 应用"
      helperText={applications.length > 0 ? '仅显示当前团队已开通并启用的应用' : '当前团队暂无可选的 AI 应用'}
      value={find(values.applicationKey)?.appKey ?? ''}
      onChange={({ target }) => set(withApplication(values, find(target.value)!, applications))}
      slotProps={{
        inputLabel: { shrink: true },
        select: { renderValue: key => find(key)?.name, MenuProps: { slotProps: { paper: { sx: { maxHeight: 320 } } } } },
      }}
    >
      {applications.map(({ appKey, name, description, iconKey, iconUrl }) => (
        <MenuItem key={appKey} value={appKey} sx={{ justifyContent: 'flex-start', gap: 1.5, height: 'auto' }}>
          {/* The theme hides icons that are direct children of a menu item. */}
          <Box sx={{ display: 'flex', flexShrink: 0 }}>
            <NavIcon iconKey={iconKey} iconUrl={iconUrl} name={name} size={22} />
          </Box>
          <Box sx={{ minWidth: 0 }}>
            {name}
            <Box sx={{ ...captionLook, ...oneLine }}>{description}</Box>
          </Box>
        </MenuItem>
      ))}
    </TextField>
  );
}

/**
 * A choice made here sets one of `iconKey` and `iconUrl` and clears the other. An item can still
 * carry both, because `withApplication` copies both from the application; the key then wins, and
 * the line about a custom icon stays hidden. Clicking the selected built-in icon sets the same key
 * again, so it can be replaced but not switched off.
 */
function IconChoice({ form: { values, set }, upload }: { form: FormStore<DesktopNavItem>; upload: ReturnType<typeof useImageUpload> }) {
  // The icon buttons have no text, so their accessible name is made of the group and a position
  // counted from 1: the first icon has index 0 and is announced as number 1.
  return (
    <FieldGroup title="图标">
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, mb: 1 }}>
        <Button variant="outlined" disabled={upload.busy} onClick={() => upload.pick(iconUrl => set({ iconUrl, iconKey: '' }))}>
          {upload.busy ? '上传中…' : '上传自定义图标'}
        </Button>
        {values.iconUrl && !values.iconKey && (
          <>
            <NavIcon iconUrl={values.iconUrl} name={values.name} />
            正在使用自定义图标
            <Button variant="text" color="inherit" onClick={() => set({ iconUrl: '' })}>
              移除
            </Button>
          </>
        )}
      </Box>
      <Box sx={{ ...borderedLook, maxHeight: 220, p: 1.5, overflowY: 'auto' }}>
        {navIconGroups.map(({ group, items }) => (
          <Box key={group} sx={{ display: 'grid', gridTemplateColumns: 'repeat(8, 1fr)', gap: 0.5, mb: 1 }}>
            <Box sx={{ ...captionLook, gridColumn: '1 / -1' }}>{group}</Box>
            {items.map(({ key, icon: Icon }, index) => (
              <ToggleButton
                key={key}
                value={key}
                color="primary"
                size="small"
                aria-label={`${group}图标 ${index + 1}`}
                selected={key === values.iconKey}
                onClick={() => set({ iconKey: key, iconUrl: '' })}
                sx={{ border: 0 }}
              >
                <Icon sx={{ fontSize: 22 }} />
              </ToggleButton>
            ))}
          </Box>
        ))}
      </Box>
    </FieldGroup>
  );
}
