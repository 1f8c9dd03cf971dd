/*
 * Shows the team's sidebar as a list of cards and saves the changed list on request.
 * `DesktopMenuSettings` loads the configuration and the applications, and `MenuEditor` works on
 * the draft held by `useMenuEditing`; dragging, the arrows, the switches and the dialog all change
 * that one draft. Apart from being moved, built-in entries can be hidden or shown, and custom ones
 * edited or deleted. If the configuration can't be loaded, the same editor appears locked, with a
 * notice that offers a retry.
 */
import { type ReactNode, useState } from 'react';
import { type AiApplication, type DesktopNavConfig, type DesktopNavItem, enterpriseApi } from '../../../api';
import { NavIcon } from '../../../host/menu/NavIcon';
import { alwaysShownKey, type NavEntry } from '../../../host/menu/navigation';
import {
  AddIcon,
  Box,
  Button,
  DeleteIcon,
  EditIcon,
  oneLine,
  PageHeader,
  RegionalLoading,
  readAllPages,
  readPage,
  Stack,
  ToneChip,
  Tooltip,
  useDragReorder,
  useRecord,
} from '../../../kit';
import { DownIcon, UpIcon } from '../icons';
import { borderedLook, DragHandle, dropMarkLook, IconAction, NamedSwitch, RetryNotice, rowLook, Titled } from '../settingsControls';
import { DesktopMenuItemDialog } from './DesktopMenuItemDialog';
import { newItem } from './menuItemForm';
import { useMenuEditing } from './useMenuEditing';

/** The sidebar that every member of the team sees. Nothing is sent until it is saved. */
export function DesktopMenuSettings() {
  const config = useRecord('desktop-menu', 'team', () => enterpriseApi.getDesktopNav(), { failureText: '加载失败' });
  // Loaded apart from the menu, so the editor does not wait for it. Until the list arrives, or if
  // it fails, the editor works with an empty one.
  const applications = useRecord('menu-applications', 'all', () =>
    readAllPages(async page => readPage(await enterpriseApi.listApplications({ page, pageSize: 100 }), 'applications')),
  );
  // Disabled applications can't be chosen. A card that refers to one shows its key in place of its
  // name, because `CardText` searches this same list.
  const selectable = applications.value?.filter(({ enabled }) => enabled) ?? [];
  // A loaded value is tested before `loading`, so the loading sign appears only while there is no
  // menu to show.
  if (config.value) return <MenuEditor config={config.value} applications={selectable} />;
  if (config.loading) return <RegionalLoading label="正在加载设置" />;
  const notice = <RetryNotice onRetry={config.reload}>菜单配置加载失败，暂时无法修改。</RetryNotice>;
  // The key separates this editor from the one for a loaded configuration. `useMenuEditing` copies
  // its configuration into state on mount only, so an instance kept across a successful retry
  // would go on showing the empty, locked menu.
  return <MenuEditor key="failed" config={lockedConfig} applications={selectable} notice={notice} />;
}

/** Shown when the configuration can't be loaded: the built-in sections, without editing rights. */
const lockedConfig: DesktopNavConfig = { items: [], order: [], hiddenBuiltinKeys: [], canEdit: false, ssoAvailable: false };

interface MenuEditorProps {
  config: DesktopNavConfig;
  applications: AiApplication[];
  /**
   * Placed between the heading and the cards; used when loading has failed.
   */
  notice?: ReactNode;
}

function MenuEditor({ config, applications, notice }: MenuEditorProps) {
  // `qiwuSsoAvailable` counts as true when the configuration leaves it out, while `ssoAvailable`
  // has to be set. With `ssoAvailable` false and the other missing, `providers` becomes ['qiwu'].
  const { canEdit, ssoAvailable, qiwuSsoAvailable = true } = config;
  // A missing limit and a limit of 0 both become 8.
  const maxItems = config.maxItems || 8;
  const menu = useMenuEditing(config);
  const { items, hiddenBuiltinKeys: hidden, entries, locked, change, move } = menu;
  // Undefined while the dialog is closed and `newItem` while an entry is being added. Otherwise it
  // is the very object from `items`, which `putItem` relies on to find it again.
  const [editing, setEditing] = useState<DesktopNavItem>();
  // A drop ends in the same `move` as the arrow buttons, so both ways share its check for an
  // unchanged order.
  const drag = useDragReorder({ type: 'application/x-qiwu-menu', halves: true, onDrop: move });

  function card(entry: NavEntry, index: number) {
    const { key } = entry;
    // Custom entries have the key `custom:` followed by their id. An entry without a matching item
    // is treated as built-in, which decides between the edit and delete buttons and the visibility
    // switch.
    const custom = items.find(({ id }) => key === `custom:${id}`);
    const isHidden = hidden.includes(key);
    // The menu is edited through this entry, so its switch stays disabled even for those who may
    // change everything else.
    const isFixed = key === alwaysShownKey;
    // The first card can't move up and the last can't move down, so the neighbour that `move`
    // needs exists whenever an arrow can be clicked. For cards A, B, C the down arrow of A asks to
    // put A where B is. The span around the switch gives the tooltip an element that still
    // receives pointer events when the switch is disabled.
    return (
      <Box
        key={key}
        data-desktop-menu-card=""
        {...drag.item(key)}
        sx={{
          ...rowLook,
          ...borderedLook,
          py: 1,
          opacity: drag.dragged === key ? 0.46 : 1,
          ...dropMarkLook(drag.mark?.key === key ? drag.mark.place : undefined),
        }}
      >
        <DragHandle name={entry.item.label} handle={locked ? undefined : drag.handle(key)} />
        <CardText entry={entry} custom={custom} hidden={isHidden} applications={applications} />
        <IconAction label="上移" disabled={locked || index === 0} onClick={() => move(key, entries[index - 1].key, 'there')}>
          <UpIcon />
        </IconAction>
        <IconAction
          label="下移"
          disabled={locked || index === entries.length - 1}
          onClick={() => move(key, entries[index + 1].key, 'there')}
        >
          <DownIcon />
        </IconAction>
        <Box sx={{ display: 'flex', justifyContent: 'space-around', width: 72 }}>
          {custom ? (
            <>
              <IconAction label="编辑" disabled={locked} onClick={() => setEditing(custom)}>
                <EditIcon />
              </IconAction>
              <IconAction label="删除" disabled={locked} onClick={() => change({ items: items.filter(item => item !== custom) })}>
                <DeleteIcon />
              </IconAction>
            </>
          ) : (
            <Tooltip
              title={isFixed ? '通过“设置”才能修改菜单，所以它始终显示' : isHidden ? '显示菜单' : '隐藏菜单'}
              describeChild
              disableInteractive
            >
              <span>
                <NamedSwitch
                  label={`显示${entry.item.label}`}
                  checked={!isHidden}
                  disabled={locked || isFixed}
                  onChange={on => change({ hiddenBuiltinKeys: on ? hidden.filter(other => other !== key) : [...hidden, key] })}
                />
              </span>
            </Tooltip>
          )}
        </Box>
      </Box>
    );
  }

  const description = `可拖动菜单卡片或使用上下箭头调整顺序；自定义菜单可打开网页或企业已开通的 AI 应用，最多 ${maxItems} 个。${canEdit ? '' : ' 只有企业负责人或管理员可以修改。'}`;
  const providers = [...(ssoAvailable ? (['dudarez'] as const) : []), ...(qiwuSsoAvailable ? (['qiwu'] as const) : [])];
  // Replaces the edited item where it stands, or appends a new one. It looks at `editing.id` and
  // not at `item.id`, because `toItem` has already given a new item its id by now.
  const putItem = (item: DesktopNavItem) =>
    change({ items: editing?.id ? items.map(old => (old === editing ? item : old)) : [...items, item] });
  // `maxItems` counts custom items only: with a limit of 8 the add button goes off at the eighth,
  // however many built-in entries there are. The dialog is mounted only while `editing` is set, so
  // each opening starts with a fresh draft.
  return (
    <Stack spacing={1}>
      <PageHeader heading="h2" title="桌面端菜单" description={description} />
      {notice}
      {entries.map(card)}
      <Box sx={{ display: 'flex', justifyContent: 'space-between', pt: 1 }}>
        <Button
          variant="outlined"
          startIcon={<AddIcon />}
          disabled={locked || items.length >= maxItems}
          onClick={() => setEditing(newItem)}
        >
          添加菜单
        </Button>
        <Button variant="contained" disabled={locked || !menu.changed} onClick={menu.save}>
          {menu.saving ? '保存中…' : '保存'}
        </Button>
      </Box>
      {editing && (
        <DesktopMenuItemDialog
          item={editing}
          applications={applications}
          providers={providers}
          onSubmit={putItem}
          onClose={() => setEditing(undefined)}
        />
      )}
    </Stack>
  );
}

function CardText({
  entry: { item },
  custom,
  hidden,
  applications,
}: {
  entry: NavEntry;
  /**
   * Absent for a built-in entry.
   */
  custom?: DesktopNavItem;
  /**
   * Concerns the list of hidden built-in entries. A custom entry is switched off by its own
   * `enabled` field and gets a different chip for it.
   */
  hidden: boolean;
  applications: AiApplication[];
}) {
  // Falls back to the key when the application is not in the list, so the card stays recognisable:
  // the key 'crm' without a match gives 'AI 应用 · crm'.
  const applicationName = applications.find(({ appKey }) => appKey === custom?.applicationKey)?.name ?? custom?.applicationKey;
  // Stays undefined for a built-in entry, which makes the card show the general text for built-in
  // functions.
  const target = custom?.targetType === 'application' ? `AI 应用 · ${applicationName}` : custom?.url;
  const chips = (
    <>
      {!custom && <ToneChip label="内置" />}
      {hidden && <ToneChip label="已隐藏" />}
      {custom && !custom.enabled && <ToneChip label="已停用" />}
      {custom?.ssoProvider && <ToneChip tone="attention" label={custom.ssoProvider === 'qiwu' ? '栖梧免登' : '协作平台免登'} />}
    </>
  );
  return (
    <>
      {item.icon ? <item.icon sx={{ fontSize: 24 }} /> : <NavIcon iconKey={item.iconKey} iconUrl={item.iconUrl} name={item.label} />}
      <Titled title={item.label} chips={chips}>
        <Box sx={oneLine}>{target ?? '桌面端内置功能'}</Box>
      </Titled>
    </>
  );
}
