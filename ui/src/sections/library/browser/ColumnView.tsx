/*
 * Lays the library out as a horizontal strip: the space list first, then one column per open
 * level, then the open item in a wide column. What appears comes from the browser object, so
 * opening or closing something changes that shared state and the strip follows. Whenever the
 * rightmost column changes, an effect scrolls the strip to its right end. The inner Column
 * supplies the shared frame with a title bar and a body.
 */
import { type ReactNode, useEffect, useRef } from 'react';
import { Box, CloseIcon, FolderIcon, IconButton, oneLine, sidewaysBar, uiColors } from '../../../kit';
import { KnowledgeEmptyState } from '../KnowledgeEmptyState';
import type { Browser } from './browser';
import { ItemDetail } from './ItemDetail';
import { ColumnNote, LevelContents } from './LevelContents';
import { SpaceCard } from './libraryCards';

/** The spaces, each open level and the open item side by side. */
export function ColumnView({ browser }: { browser: Browser }) {
  const { spaces, levels, item } = browser;
  const strip = useRef<HTMLDivElement>(null);
  // Identifies the rightmost column: the item if one is open, otherwise the deepest level. It is
  // undefined while only the space list shows, and then nothing scrolls.
  const last = item?.id ?? levels.at(-1)?.key;
  // Depends on the identity alone, so reloading or filtering a column's contents does not pull the
  // strip away from where the user scrolled it.
  useEffect(() => {
    if (last) strip.current?.scrollTo({ left: strip.current.scrollWidth, behavior: 'smooth' });
  }, [last]);

  // Clears only the item and spreads the rest of the position, so the open levels stay as they
  // are.
  const close = (
    <IconButton size="small" aria-label="关闭详情" onClick={() => browser.setPosition(position => ({ ...position, item: undefined }))}>
      <CloseIcon fontSize="small" />
    </IconButton>
  );
  return (
    <Box ref={strip} sx={{ display: 'flex', flex: 1, minHeight: 0, overflowX: 'auto', overflowY: 'hidden', ...sidewaysBar }}>
      <Column title={browser.title}>
        <Box sx={{ display: 'grid', gap: '2px', overflowY: 'auto' }}>
          {spaces.length === 0 && <ColumnNote>{`暂无${browser.title}`}</ColumnNote>}
          {spaces.map(space => (
            <SpaceCard key={space.id} browser={browser} space={space} />
          ))}
        </Box>
      </Column>
      {levels.map(level => (
        <Column key={level.key} title={level.title}>
          <LevelContents browser={browser} level={level} />
        </Column>
      ))}
      {spaces.length > 0 && levels.length === 0 && (
        <KnowledgeEmptyState icon={<FolderIcon />} title="选择一个资料库" description="其中的文件夹和资料会显示在这里。" minHeight="100%" />
      )}
      {item && (
        <Column wide title={item.title} action={close}>
          <Box sx={{ p: 1, overflowY: 'auto' }}>
            <ItemDetail browser={browser} item={item} />
          </Box>
        </Column>
      )}
    </Box>
  );
}

/**
 * Columns refuse to shrink, so many of them overflow the strip and make it scroll instead of being
 * squeezed. At the md breakpoint the spaces, two levels and an item need 3 × 320 + 556 = 1516 px;
 * with more room only the wide column grows. The slide-in plays when a column mounts, and the
 * level keys keep columns that are already open from replaying it.
 */
function Column({ title, wide, action, children }: { title: string; wide?: boolean; action?: ReactNode; children: ReactNode }) {
  return (
    <Box
      sx={{
        display: 'flex',
        flexDirection: 'column',
        minWidth: 0,
        flex: wide ? '1 0 556px' : { xs: '0 0 280px', md: '0 0 320px' },
        borderRight: wide ? 0 : `1px solid ${uiColors.border}`,
        '@keyframes knowledge-column': { from: { opacity: 0, transform: 'translateX(24px)' } },
        animation: 'knowledge-column 180ms ease-out',
      }}
    >
      <Box
        sx={{
          display: 'flex',
          alignItems: 'center',
          flexShrink: 0,
          height: 40,
          pl: 2,
          pr: 1,
          borderBottom: `1px solid ${uiColors.border}`,
        }}
      >
        <Box sx={{ ...oneLine, flex: 1, fontWeight: 600 }}>{title}</Box>
        {action}
      </Box>
      <Box sx={{ display: 'flex', flexDirection: 'column', flex: 1, minHeight: 0, p: 1 }}>{children}</Box>
    </Box>
  );
}
