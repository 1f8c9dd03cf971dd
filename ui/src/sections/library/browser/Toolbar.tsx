/*
 * Draws the bar above the library: a breadcrumb, then search, view choice and creation, then tools
 * for the open space. It keeps no state of its own; each control calls a setter or action on the
 * browser object, which feeds the new values back in. The space row appears only with a space open
 * and no search running, and it swaps its creation buttons for bulk actions while a selection
 * exists.
 */
import { Fragment } from 'react';
import {
  AddIcon,
  Box,
  Button,
  ButtonBase,
  ChoiceFilter,
  ListIcon,
  NewFolderIcon,
  oneLine,
  SearchField,
  SparkIcon,
  ToggleButton,
  ToggleButtonGroup,
  toast,
  uiColors,
} from '../../../kit';
import { ColumnsIcon, GridIcon } from '../icons';
import { type TypeFilter, typeLabels } from '../knowledgeItems';
import type { Browser } from './browser';
import type { ViewMode } from './useBrowserState';

/**
 * Shared by both rows and the filter group; wrapping lets the tools move to a new line on narrow
 * screens.
 */
const row = { display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1, minHeight: 32 } as const;
const quiet = { variant: 'outlined', color: 'inherit' } as const;
/**
 * Labels come from typeLabels, the table the item detail also uses, so filter and detail name a
 * type alike.
 */
const typeOptions = (['all', 'text', 'link', 'image', 'file'] as const).map(value => ({ value, label: typeLabels[value] }));
/**
 * The const assertion keeps each entry a fixed triple, so destructuring yields a typed mode, label
 * and icon.
 */
const modes = [
  ['columns', '分栏视图', ColumnsIcon],
  ['grid', '图标视图', GridIcon],
  ['list', '列表视图', ListIcon],
] as const;

/** The breadcrumb and, except in the public source, everything that can be done here. */
export function Toolbar({ browser }: { browser: Browser }) {
  // For the public source only the breadcrumb remains, whatever the editable flag says.
  const offersTools = browser.dataSource !== 'public';
  return (
    <Box
      sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1, px: 2, py: 1.25, borderBottom: `1px solid ${uiColors.border}` }}
    >
      <Box sx={row}>
        <Breadcrumb browser={browser} />
        {offersTools && <LibraryTools browser={browser} />}
      </Box>
      {offersTools && browser.space && !browser.query && <SpaceTools browser={browser} />}
    </Box>
  );
}

/**
 * Lists the library title and then each open level, and every step is a button, including the
 * current one.
 */
function Breadcrumb({ browser: { title, levels, goTo } }: { browser: Browser }) {
  // Each step captures its own level, so a click returns to exactly that space and trail, and the
  // first step leaves all spaces. Two open levels give three steps; the first and third are
  // emphasised and the middle one stays muted.
  const steps = [
    { label: title, go: () => goTo(undefined) },
    ...levels.map(level => ({ label: level.title, go: () => goTo(level.spaceId, level.trail) })),
  ];
  return (
    <Box
      component="nav"
      aria-label="当前位置"
      sx={{ display: 'flex', alignItems: 'center', gap: 0.75, flex: '1 1 200px', minWidth: 0, color: uiColors.muted }}
    >
      {steps.map(({ label, go }, index) => (
        <Fragment key={index}>
          {index > 0 && '/'}
          <ButtonBase
            onClick={go}
            sx={{
              ...oneLine,
              display: 'block',
              font: 'inherit',
              ...((index === 0 || index === steps.length - 1) && { fontWeight: 600, color: uiColors.textStrong }),
            }}
          >
            {label}
          </ButtonBase>
        </Fragment>
      ))}
    </Box>
  );
}

function LibraryTools({ browser }: { browser: Browser }) {
  // Starts a search, or ends it when given an empty text.
  function show(query: string) {
    // Closes the open item first, so that its detail does not stay open over the new results or
    // the view returned to.
    browser.setPosition(position => ({ ...position, item: undefined }));
    browser.setQuery(query);
  }
  // Submitting an empty search only warns and leaves the current query alone; clearing the field
  // ends the search. The view group reports null when the active button is clicked again, and
  // ignoring that keeps one view chosen at all times.
  return (
    <>
      <SearchField
        value={browser.query}
        placeholder="搜索全部资料"
        buttonText="搜索"
        width={200}
        onSearch={text => (text ? show(text) : toast.warning('请输入搜索关键词'))}
        onClear={() => show('')}
      />
      {browser.query && (
        <Button {...quiet} onClick={() => show('')}>
          退出搜索
        </Button>
      )}
      <ToggleButtonGroup
        exclusive
        size="small"
        aria-label="视图"
        value={browser.mode}
        onChange={(_, mode: ViewMode | null) => mode && browser.setMode(mode)}
        sx={{ height: 32 }}
      >
        {modes.map(([mode, label, Icon]) => (
          <ToggleButton key={mode} value={mode} aria-label={label} title={label}>
            <Icon fontSize="small" />
          </ToggleButton>
        ))}
      </ToggleButtonGroup>
      {browser.editable && (
        <>
          <Button {...quiet} onClick={() => browser.setDialog({ kind: 'deleted' })}>
            回收站
          </Button>
          <Button {...quiet} onClick={() => browser.setDialog({ kind: 'space' })}>
            新建资料库
          </Button>
        </>
      )}
    </>
  );
}

/**
 * An undefined selection means bulk mode is off, while an empty Map means it is on with nothing
 * picked. That is why 批量操作 sets a new Map. The type and keyword filters stay available in both
 * modes.
 */
function SpaceTools({ browser }: { browser: Browser }) {
  // The keyword is applied 300 ms after typing, so its update works on the filter as it is at that
  // moment. A type picked during the wait is therefore kept.
  const { filter, setFilter, setDialog } = browser;
  return (
    <Box sx={row}>
      {browser.selection && <SelectionTools browser={browser} />}
      {browser.editable && !browser.selection && (
        <>
          <Button variant="contained" startIcon={<AddIcon />} onClick={() => setDialog({ kind: 'item' })}>
            新增资料
          </Button>
          <Button {...quiet} startIcon={<SparkIcon />} onClick={() => setDialog({ kind: 'import' })}>
            AI 导入
          </Button>
          <Button {...quiet} startIcon={<NewFolderIcon />} onClick={() => setDialog({ kind: 'folder' })}>
            新建文件夹
          </Button>
          <Button {...quiet} onClick={() => browser.setSelection(new Map())}>
            批量操作
          </Button>
        </>
      )}
      <Box sx={{ ...row, ml: 'auto', '& .MuiInputBase-root': { height: 32 } }}>
        <ChoiceFilter<TypeFilter>
          label="资料类型"
          width={112}
          value={filter.type}
          options={typeOptions}
          onChange={type => setFilter({ ...filter, type })}
        />
        <SearchField
          apply="typing"
          waitMs={300}
          width={200}
          placeholder="筛选当前目录"
          value={filter.keyword}
          onSearch={keyword => setFilter(now => ({ ...now, keyword }))}
        />
      </Box>
    </Box>
  );
}

/**
 * Replaces the creation buttons while bulk mode is on, and leaving it drops the selection
 * altogether.
 */
function SelectionTools({ browser }: { browser: Browser }) {
  // Turns the selected entries into an array, in the order they were picked, for the move dialog
  // and the delete prompt. With none selected both buttons are disabled, so neither action starts
  // with an empty list.
  const entries = [...(browser.selection?.values() ?? [])];
  return (
    <>
      <Box role="status" sx={{ mr: 1, fontWeight: 600 }}>
        已选 {entries.length} 项
      </Box>
      <Button {...quiet} disabled={entries.length === 0} onClick={() => browser.setDialog({ kind: 'move', entries })}>
        批量移动
      </Button>
      <Button variant="outlined" color="error" disabled={entries.length === 0} onClick={() => browser.askToDeleteAll(entries)}>
        批量删除
      </Button>
      <Button color="inherit" onClick={() => browser.setSelection(undefined)}>
        退出批量
      </Button>
    </>
  );
}
