/*
 * Shows spaces and entries as cards for each view mode and turns clicks on them into navigation or
 * selection. The cards keep no state: they read the browser they are given and call its actions.
 * An entry card first settles whether its entry may be changed, and that one answer decides
 * whether it can be checked, dragged, dropped elsewhere or given action buttons. A folder card is
 * also a drop target, and opening it extends the trail of its own level.
 */
import type { KnowledgeSpace } from '../../../api/library';
import { DeleteIcon, EditIcon, IconButton, OverflowMenuButton } from '../../../kit';
import { typeLabels } from '../knowledgeItems';
import type { Browser } from './browser';
import { Card } from './Card';
import { FolderPicture, KnowledgeSourceThumbnail, SpacePicture } from './pictures';
import { type Entry, isChangeable, keyOf, type Level, nameOf } from './position';

export function SpaceCard({ browser, space }: { browser: Browser; space: KnowledgeSpace }) {
  const { mode } = browser;
  return (
    <Card
      mode={mode}
      arrow
      picture={<SpacePicture space={space} size={mode === 'grid' ? 64 : 48} />}
      name={space.name}
      meta={mode === 'columns' ? browser.title : `${space.itemCount ?? 0} 项资料`}
      highlighted={space.id === browser.space?.id}
      actions={browser.editable && !space.isDefault && <OverflowMenuButton label={space.name} actions={browser.spaceCommands(space)} />}
      onClick={() => browser.goTo(space.id)}
    />
  );
}

const pictureSizes = { columns: 48, list: 42, grid: 64 };

export function EntryCard({ browser, level, entry }: { browser: Browser; level: Level; entry: Entry }) {
  const { mode, selection, drag } = browser;
  // False for system folders, and for all entries of a browser that isn't editable.
  const changeable = browser.editable && isChangeable(entry);
  // Three values matter: undefined is an entry that can't be selected now, false one that can be
  // but isn't, true a selected one.
  const checked = changeable ? selection?.has(keyOf(entry)) : undefined;
  const common = {
    mode,
    checked,
    name: nameOf(entry),
    actions: changeable && <EntryActions browser={browser} entry={entry} />,
    ...(changeable && drag.source(entry)),
  };
  // Compares with undefined because false must toggle too. A system folder therefore still opens
  // while other entries are being selected.
  const clicked = (open: () => void) => () => (checked === undefined ? open() : browser.toggle(entry));

  if (entry.type === 'folder') {
    const { folder } = entry;
    return (
      <Card
        {...common}
        {...(browser.editable && drag.target(folder, level.trail))}
        arrow
        picture={<FolderPicture folder={folder} size={pictureSizes[mode]} />}
        highlighted={folder.id === level.highlightId || folder.id === drag.targetId}
        onClick={clicked(() => browser.goTo(level.spaceId, [...level.trail, folder]))}
      />
    );
  }
  const { source } = entry;
  const isOpen = source.id === browser.item?.id;
  return (
    <Card
      {...common}
      picture={<KnowledgeSourceThumbnail source={source} size={pictureSizes[mode]} selected={isOpen || checked} />}
      meta={mode === 'columns' ? typeLabels[source.sourceType] : undefined}
      highlighted={isOpen}
      onClick={clicked(() => browser.setPosition({ spaceId: level.spaceId, path: level.trail, item: source }))}
    />
  );
}

function EntryActions({ browser, entry }: { browser: Browser; entry: Entry }) {
  const name = nameOf(entry);
  // The menu also offers moving, and editing for items; the two buttons below cover renaming and
  // deletion alone.
  if (browser.mode === 'columns') return <OverflowMenuButton label={name} name="更多操作" actions={browser.entryCommands(entry)} />;
  return (
    <>
      <IconButton size="small" title="重命名" aria-label={`重命名：${name}`} onClick={() => browser.askToRename(entry)}>
        <EditIcon fontSize="small" />
      </IconButton>
      <IconButton size="small" title="删除" aria-label={`删除：${name}`} onClick={() => browser.askToDelete(entry)}>
        <DeleteIcon fontSize="small" />
      </IconButton>
    </>
  );
}
