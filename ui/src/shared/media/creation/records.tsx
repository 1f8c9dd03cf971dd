/*
 * Provides the pieces of a records page: the head with its filters and search, the scrolling body,
 * the record rows and the button for more. Nothing here keeps state; the chosen scope, view and
 * search text come from the caller, and changes go back through callbacks. A row's status picks
 * its colours through `toneOf`, and `asButton` makes the whole row clickable.
 */
import type { ReactNode } from 'react';
import { isActiveStatus, type RecordsScope } from '../../../api/creation';
import {
  activateOnEnterOrSpace,
  Box,
  Button,
  brandColor,
  isComposing,
  ListIcon,
  oneLine,
  semanticTones,
  TextField,
  ToggleButton,
  ToggleButtonGroup,
  uiColors,
} from '../../../kit';
import { TitleRow } from './CreationWorkspace';
import { GenerationStatusChip } from './GenerationStatusChip';
import { AlbumIcon } from './icons';
import { column, mediaBox, note, panel, row, twoLines } from './look';

interface RecordsLayoutProps {
  /**
   * Shown as a number of tasks in the album view as well.
   */
  count: number;
  /** Without it there is no choice of scope. */
  scope?: RecordsScope;
  /**
   * Pressing the chosen button again makes an exclusive group report null, which is dropped, so a
   * scope is always set.
   */
  onScope(scope: RecordsScope): void;
  isAlbum: boolean;
  /**
   * True for the album, false for the task list; pressing the current one again makes no call.
   */
  onAlbum(isAlbum: boolean): void;
  search: string;
  /**
   * Receives the whole text at each change. The field is controlled, so the caller must hand the
   * text back as `search` for it to appear.
   */
  onSearchText(text: string): void;
  /**
   * Runs on Enter in the search field, but not while an input method is composing, when Enter
   * confirms the characters being entered.
   */
  onEnter?(): void;
  actions: ReactNode;
  children: ReactNode;
}

/** The head of a records page above its scrolling body. */
export function RecordsLayout({ count, scope, onScope, isAlbum, onAlbum, search, actions, children, ...field }: RecordsLayoutProps) {
  // The full height needs a parent that has a height of its own; then the head stays in place
  // while the body scrolls. The body's children may not shrink, as a flex column could otherwise
  // squeeze them before it scrolls.
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', height: '100%' }}>
      <Box sx={{ ...row, flexWrap: 'wrap', px: 2, py: 1.5 }}>
        <Box sx={{ flex: 1 }}>
          <TitleRow title="生成记录" hint={`${count} 个任务`} />
        </Box>
        {scope && (
          <ToggleButtonGroup
            exclusive
            size="small"
            aria-label="记录范围"
            value={scope}
            onChange={(_event, chosen) => chosen && onScope(chosen)}
          >
            <ToggleButton value="enterprise">全部</ToggleButton>
            <ToggleButton value="mine">只看自己</ToggleButton>
          </ToggleButtonGroup>
        )}
        <ToggleButtonGroup
          exclusive
          size="small"
          aria-label="记录展示方式"
          value={isAlbum ? 'album' : 'tasks'}
          onChange={(_event, chosen) => chosen && onAlbum(chosen === 'album')}
          sx={{ '& svg': { mr: 0.5, fontSize: 16 } }}
        >
          <ToggleButton value="tasks">
            <ListIcon />
            任务列表
          </ToggleButton>
          <ToggleButton value="album">
            <AlbumIcon />
            相册
          </ToggleButton>
        </ToggleButtonGroup>
        <TextField
          value={search}
          placeholder="搜索提示词或模板"
          onChange={event => field.onSearchText(event.target.value)}
          onKeyDown={event => event.key === 'Enter' && !isComposing(event) && field.onEnter?.()}
          slotProps={{ htmlInput: { 'aria-label': '搜索提示词或模板' } }}
          sx={{ width: { xs: '100%', md: 260 } }}
        />
        {actions}
      </Box>
      <Box sx={{ ...column, flex: 1, minHeight: 0, px: 2, pt: 0.5, pb: 2, overflowY: 'auto', '& > *': { flexShrink: 0 } }}>{children}</Box>
    </Box>
  );
}

/** The props that make a box act as a button for mouse, keyboard and assistive technology. */
export const asButton = (onClick: () => void) => ({ role: 'button', tabIndex: 0, onClick, onKeyDown: activateOnEnterOrSpace });

interface RecordRowProps {
  status: string;
  cover: ReactNode;
  title: string;
  prompt: string;
  /** Empty ones are left out. */
  facts: (string | undefined)[];
  onOpen(): void;
}

/**
 * Undefined stands for a status that is neither failed nor active; such a row keeps the plain
 * panel colours.
 */
function toneOf(status: string) {
  if (status === 'failed') return semanticTones.error;
  return isActiveStatus(status) ? semanticTones.warning : undefined;
}

/**
 * The row itself is the button, and the words at its right end are plain text, so they need no
 * handler.
 */
export function RecordRow({ status, cover, title, prompt, facts, onOpen }: RecordRowProps) {
  const tone = toneOf(status);
  // A failed row gets a coloured border alone, an active one a light background too. `sx` passes
  // over undefined values, which leaves the panel's own colours.
  const look = { borderColor: tone?.border, backgroundColor: isActiveStatus(status) ? tone?.light : undefined };
  return (
    <Box
      {...asButton(onOpen)}
      sx={[{ ...panel, ...row, gap: 2, p: 1.25, cursor: 'pointer', '&:hover': { borderColor: brandColor.main } }, look]}
    >
      <Box sx={{ ...mediaBox, width: 96, height: 96, backgroundColor: tone?.light ?? uiColors.canvas }}>{cover}</Box>
      <Box sx={{ ...column, gap: 0.5, flex: 1, minWidth: 0 }}>
        <Box sx={{ ...oneLine, fontWeight: 600 }}>{title}</Box>
        <Box sx={{ ...twoLines, color: uiColors.muted }}>{prompt}</Box>
        <Box sx={note}>{facts.filter(Boolean).join(' · ')}</Box>
      </Box>
      <GenerationStatusChip status={status} />
      <Box sx={{ flexShrink: 0, pr: 1, color: brandColor.main }}>查看详情</Box>
    </Box>
  );
}

/**
 * The label doubles as the busy flag: a non-empty text disables the button and replaces its
 * caption, while false or an empty text leaves it ready.
 */
export function LoadMoreButton({ busyLabel, onClick }: { busyLabel: string | false; onClick(): void }) {
  return (
    <Button variant="outlined" disabled={Boolean(busyLabel)} onClick={onClick} sx={{ alignSelf: 'center' }}>
      {busyLabel || '加载更多'}
    </Button>
  );
}
