/*
 * Draws the management list of application categories with their applications, and the dialogs
 * opened from it. One `useCatalog` result is created at the top and handed down, so rows,
 * switches, drag handles and dialogs work on the same data and the same `locked` flag. Buttons and
 * menu commands do not render dialogs themselves: they pass a draw function to `show`, and the
 * section calls it during its own render. Categories and applications are dragged through two
 * separate drag objects, whose targets overlap in the category header.
 */
import { type ReactNode, useState } from 'react';
import type { ApplicationCategory, CatalogApplication } from '../../../api';
import { useAppRoot } from '../../../host/root';
import {
  AddIcon,
  Box,
  Button,
  type Command,
  codeTable,
  OverflowMenuButton,
  oneLine,
  PageHeader,
  RecordBody,
  Stack,
  ToneChip,
  uiColors,
} from '../../../kit';
import { AppIconTile } from '../../../shared/applications/AppIcon';
import { captionLook, DragHandle, dropMarkLook, NamedSwitch, Rows, rowLook, Titled } from '../settingsControls';
import { ApplicationSettingsDialog, CategoryDialog, CustomApplicationDialog, ShareCodeDialog, UpgradeDialog } from './catalogDialogs';
import { highestFirst, isOwnCategory, newCategoryKey, nextSortOrder, toCategoryFields } from './catalogRules';
import { type Catalog, categoryTarget, useCatalog } from './useCatalog';

const sources = codeTable({ code: ['自建'], custom: ['网页'], saas: ['第三方'] }, '内置');

/** Draws an open dialog. It is called on every render, so the dialog sees the current catalog. */
type DrawDialog = (props: { catalog: Catalog; onClose(): void }) => ReactNode;
type Show = (draw: DrawDialog) => void;

/** The team's applications as members will see them: categories, order, visibility and audiences. */
export function AiApplicationManagementSection() {
  // Call this hook once, here. A second call further down would not be certain to share the drag
  // and switch state that the blocks and rows compare their keys with.
  const catalog = useCatalog();
  const { record, categories, locked } = catalog;
  // The draw function is wrapped in an object because a React state setter given a bare function
  // calls it as an updater and would store its result instead of the function.
  const [dialog, setDialog] = useState<{ draw: DrawDialog }>();
  const show: Show = draw => setDialog({ draw });
  // The draft is built once per click, outside the draw function, so its random key stays the same
  // while the dialog re-renders. With categories at 30 and 20 the new one gets 40 and is placed
  // first.
  function addCategory() {
    const category = { categoryKey: newCategoryKey(), name: '', sortOrder: nextSortOrder(categories), enabled: true };
    show(({ onClose }) => <CategoryDialog isNew category={category} onClose={onClose} />);
  }
  // The general add button preselects the first category. If there is none, the category stays
  // empty, and the form's own check demands one before saving.
  const actions = (
    <>
      <Button variant="outlined" disabled={locked} onClick={addCategory}>
        新建分类
      </Button>
      <Button variant="outlined" disabled={locked} onClick={() => show(({ onClose }) => <ShareCodeDialog onClose={onClose} />)}>
        使用开通码
      </Button>
      <Button variant="contained" startIcon={<AddIcon />} disabled={locked} onClick={() => addWebApplication(show, categories[0])}>
        添加网页应用
      </Button>
    </>
  );
  return (
    <Stack spacing={2}>
      <PageHeader heading="h2" title="AI 应用管理" description="拖动调整分类和应用的顺序，设置谁能看到它们。" actions={actions} />
      <RecordBody record={record}>
        {() => categories.map(category => <CategoryBlock key={category.categoryKey} category={category} catalog={catalog} show={show} />)}
      </RecordBody>
      {dialog?.draw({ catalog, onClose: () => setDialog(undefined) })}
    </Stack>
  );
}

/**
 * Opens the dialog for a new application with only its place filled in; the missing `appKey` is
 * what makes the dialog create instead of update.
 */
function addWebApplication(show: Show, category?: ApplicationCategory) {
  // The order is taken from the category's present applications: 10 and 20 lead to 30, which puts
  // the new one on top, and an empty or absent category leads to 10.
  const place = { categoryKey: category?.categoryKey, sortOrder: nextSortOrder(category?.applications ?? []) };
  show(props => <CustomApplicationDialog application={place} {...props} />);
}

/**
 * One category with its header and application rows. The whole section is the item of the category
 * drag, while the inner header box, and the placeholder row of an empty category, are items of the
 * application drag.
 */
function CategoryBlock({ category, catalog, show }: { category: ApplicationCategory; catalog: Catalog; show: Show }) {
  const { categoryKey: key, name, enabled, applications } = category;
  const { locked, categorySwitch, categoryDrag, applicationDrag } = catalog;
  // This key stands for the category itself as a drop place for applications. An empty category
  // has no application row to drop on, so it could not receive one without it.
  const target = categoryTarget(category);
  // The header shows the drop line for either kind of drag, and always on its upper edge. Rows
  // differ: they draw the line on the side given by `mark.place`.
  const marked = categoryDrag.mark?.key === key || applicationDrag.mark?.key === target;
  const commands: Command[] = [
    { label: '添加网页应用', onClick: () => addWebApplication(show, category) },
    {
      label: '编辑分类',
      // The category is reduced to its editable fields, so the form does not carry the application
      // list along.
      onClick: () => show(({ onClose }) => <CategoryDialog isNew={false} category={toCategoryFields(category)} onClose={onClose} />),
    },
    {
      label: '删除分类',
      danger: true,
      hidden: !isOwnCategory(category),
      ask: `确定删除分类“${name}”吗？`,
      onClick: () => void catalog.removeCategory.run(key),
    },
  ];
  return (
    <Box component="section" aria-label={name} {...categoryDrag.item(key)} sx={{ opacity: categoryDrag.dragged === key ? 0.46 : 1 }}>
      <Rows>
        <Box sx={{ ...rowLook, py: 0.5, backgroundColor: uiColors.canvas, ...dropMarkLook(marked ? 'before' : undefined) }}>
          <DragHandle name={name} handle={locked ? undefined : categoryDrag.handle(key)} />
          <Box {...applicationDrag.item(target)} sx={{ display: 'flex', alignItems: 'center', alignSelf: 'stretch', flex: 1, minWidth: 0 }}>
            <Titled title={name} chips={<Box sx={captionLook}>{applications.length} 个应用</Box>} />
          </Box>
          <NamedSwitch
            label={`显示分类${name}`}
            checked={categorySwitch.shown(key, enabled)}
            disabled={locked}
            onChange={on => categorySwitch.turn(key, on)}
          />
          <OverflowMenuButton label={name} disabled={locked} actions={commands} />
        </Box>
        {highestFirst(applications).map(application => (
          <ApplicationRow key={application.appKey} application={application} catalog={catalog} show={show} />
        ))}
        {applications.length === 0 && (
          <Box {...applicationDrag.item(target)} sx={{ ...rowLook, ...captionLook, justifyContent: 'center', py: 2.5 }}>
            这个分类还没有应用，可把应用拖到这里
          </Box>
        )}
      </Rows>
    </Box>
  );
}

/**
 * One application with the commands its source permits. A `custom` application can be edited and
 * deleted; a `saas` one has settings, upgrade, enable or disable, and removal; any other source
 * has settings only.
 */
function ApplicationRow({ application, catalog, show }: { application: CatalogApplication; catalog: Catalog; show: Show }) {
  const { appKey: key, name, description, source, enabled, visibilityMode, updateAvailable, installationStatus } = application;
  const { locked, applicationSwitch, applicationDrag: drag, lifecycle } = catalog;
  // Uninstalling a `saas` application needs the manager flag, whereas upgrading and stopping it
  // are offered without it.
  const canRemoveSaasApplication = useAppRoot().manager;
  // `stopped` reflects the installation and is independent of `enabled`, which drives the
  // visibility switch. An application can be switched visible and still carry the stopped chip.
  const [custom, saas, stopped] = [source === 'custom', source === 'saas', installationStatus === 'disabled'];
  const commands: Command[] = [
    {
      label: '应用设置',
      hidden: custom,
      // `application` is the one from the moment of the click, whereas `props` brings the current
      // catalog on each render. The dialog therefore compares edits with what the user opened.
      onClick: () => show(props => <ApplicationSettingsDialog application={application} {...props} />),
    },
    {
      label: '编辑应用',
      hidden: !custom,
      onClick: () => show(props => <CustomApplicationDialog application={application} {...props} />),
    },
    {
      label: '升级',
      hidden: !saas || !updateAvailable,
      // Keep `updateAvailable` in the hiding condition: the dialog reads `availableVersion` as
      // present.
      onClick: () => show(({ onClose }) => <UpgradeDialog application={application} onClose={onClose} />),
    },
    { label: '重新启用', hidden: !saas || !stopped, onClick: () => lifecycle.run({ application, action: 'enable' }) },
    {
      label: '停用',
      hidden: !saas || stopped,
      ask: `确定停用“${name}”吗？停用期间成员无法打开它。`,
      // Enable, disable and uninstall all run through the one `lifecycle` action and differ only
      // in the `action` value; the `ask` text marks the two that take something away from members.
      onClick: () => lifecycle.run({ application, action: 'disable' }),
    },
    {
      label: '移除应用',
      danger: true,
      hidden: !saas || !canRemoveSaasApplication,
      ask: `确定移除“${name}”吗？应用实例将被删除，其中的数据可能丢失，请先备份。`,
      onClick: () => lifecycle.run({ application, action: 'uninstall' }),
    },
    {
      label: '删除应用',
      danger: true,
      hidden: !custom,
      ask: `确定删除“${name}”吗？`,
      onClick: () => void catalog.removeApplication.run(application),
    },
  ];
  // The chips are independent of each other, so a restricted `saas` application that is stopped
  // and has an update shows all four.
  const chips = (
    <>
      <ToneChip table={sources} code={source} />
      {visibilityMode === 'restricted' && <ToneChip tone="info" label="部分成员可见" />}
      {updateAvailable && <ToneChip tone="attention" label="有新版本" />}
      {stopped && <ToneChip label="已停用" />}
    </>
  );
  return (
    <Box
      {...drag.item(key)}
      sx={{
        ...rowLook,
        py: 1,
        opacity: drag.dragged === key ? 0.46 : 1,
        ...dropMarkLook(drag.mark?.key === key ? drag.mark.place : undefined),
      }}
    >
      <DragHandle name={name} handle={locked ? undefined : drag.handle(key)} />
      <AppIconTile application={application} />
      <Titled title={name} chips={chips}>
        <Box sx={oneLine}>{description}</Box>
      </Titled>
      <NamedSwitch
        label={`显示${name}`}
        checked={applicationSwitch.shown(key, enabled)}
        disabled={locked}
        onChange={on => applicationSwitch.turn(key, on)}
      />
      <OverflowMenuButton label={name} disabled={locked} actions={commands} />
    </Box>
  );
}
