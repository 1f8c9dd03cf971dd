// The space and folder in which the two editors store an item.
import type { KnowledgeBase, KnowledgeFolder, KnowledgeSpace } from '../../../api/library';
import { MenuItem, TextField } from '../../../kit';
import { baseOfSpace, pathTo } from '../knowledgeItems';

export interface EditorProps {
  knowledgeBases: KnowledgeBase[];
  knowledgeSpaces?: KnowledgeSpace[];
  knowledgeFolders?: KnowledgeFolder[];
  defaultSpaceId?: string;
  defaultFolderId?: string;
  /** Hides the choice of a folder. */
  lockLocation?: boolean;
  onClose(): void;
  onSaved?(): void;
}

/**
 * An empty string means that nothing is chosen. canSave refuses a form without a knowledge base,
 * while toPlace leaves out an empty space or folder.
 */
export interface Location {
  knowledgeBaseId: string;
  spaceId: string;
  folderId: string;
}

/**
 * Derives the knowledge base from the space, so callers never set the two separately.
 */
export function locationIn(
  { knowledgeBases, knowledgeSpaces = [], defaultSpaceId }: EditorProps,
  givenSpaceId?: string,
  folderId = '',
): Location {
  // An empty id falls through like a missing one: given '' and a default of 's2', the result is
  // 's2'.
  const spaceId = givenSpaceId || defaultSpaceId || knowledgeSpaces[0]?.id || '';
  // A space that is not in the list leaves baseOfSpace with its fallback, the first base. Without
  // any bases the id becomes ''.
  const base = baseOfSpace(
    knowledgeBases,
    knowledgeSpaces.find(({ id }) => id === spaceId),
  );
  return { knowledgeBaseId: base?.id ?? '', spaceId, folderId };
}

/** The location as it is sent, without empty fields. */
export const toPlace = ({ knowledgeBaseId, spaceId, folderId }: Location) => ({
  knowledgeBaseId,
  spaceId: spaceId || undefined,
  folderId: folderId || undefined,
});

export function FolderSelect({
  editor,
  location,
  disabled,
  onChange,
}: {
  editor: EditorProps;
  location: Location;
  disabled?: boolean;
  onChange(location: Location): void;
}) {
  // The location in the form stays as it was set at the start.
  if (editor.lockLocation) return null;
  // pathTo gets this filtered list too, so a label is built from folders of the same space.
  const folders = (editor.knowledgeFolders ?? []).filter(folder => folder.spaceId === location.spaceId);
  // Labels carry the whole path, such as `A / B`, which tells folders of the same name apart and
  // sorts subfolders by their parents. A folder id without an option is shown as the empty choice,
  // but stays in the form until the user picks something.
  const options = folders.map(folder => ({
    id: folder.id,
    label: pathTo(folder, folders)
      .map(({ name }) => name)
      .join(' / '),
  }));
  return (
    <TextField
      select
      label="目录"
      value={folders.some(({ id }) => id === location.folderId) ? location.folderId : ''}
      disabled={disabled || folders.length === 0}
      onChange={event => onChange(locationIn(editor, location.spaceId, event.target.value))}
      slotProps={{ inputLabel: { shrink: true }, select: { displayEmpty: true } }}
    >
      <MenuItem value="">不选择目录</MenuItem>
      {options
        .sort((a, b) => a.label.localeCompare(b.label, 'zh-CN'))
        .map(({ id, label }) => (
          <MenuItem key={id} value={id}>
            {label}
          </MenuItem>
        ))}
    </TextField>
  );
}
