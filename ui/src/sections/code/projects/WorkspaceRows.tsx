/*
 * Edits a list of local folders held by the parent form. Each change builds a new list, passes it
 * through `normalizeProjectWorkspaces` and hands it to `onChange`; nothing is stored here. Adding
 * and opening folders need the `bridge`, so those buttons are disabled without it, while switches,
 * primary choice and removal keep working. The path identifies an entry, both as React key and
 * when a change is applied, so it has to be unique within the list.
 */
import { AddIcon, Box, Button, Chip, DeleteIcon, FolderIcon, FormControlLabel, IconButton, Switch, ToneChip, Tooltip } from '../../../kit';
import { caption, card, column, heading, row } from '../looks';
import { normalizeProjectWorkspaces, type ProjectWorkspace } from '../model/workspaces';
import { toastFailure } from '../store/failures';
import { pickFolders } from '../store/projects';
import { useWorkspace } from '../useWorkspace';

/** A form field that chooses one of a project's enabled folders. */
export const folderField = (label: string, paths: string[]) =>
  ({ label, type: 'select', required: true, options: paths.map(path => ({ value: path, label: path })) }) as const;

/** The folders that a project has on this computer. */
export function WorkspaceRows({
  projectId,
  value,
  onChange,
}: {
  projectId: string;
  value: ProjectWorkspace[];
  onChange(next: ProjectWorkspace[]): void;
}) {
  const ws = useWorkspace();
  const { bridge } = ws;
  // The one way out for changes. It accepts partial entries, so a newly picked folder can be
  // passed as just its path, with normalizing left to turn it into a full entry.
  const set = (next: Partial<ProjectWorkspace>[]) => onChange(normalizeProjectWorkspaces(next));
  // Copies the matching entry and leaves the others as they are, so `value` is never mutated.
  const change = (path: string, fields: Partial<ProjectWorkspace>) =>
    set(value.map(entry => (entry.path === path ? { ...entry, ...fields } : entry)));
  // Without a bridge the whole chain stops, including the `catch`, so nothing is called.
  const reveal = (path: string) => bridge?.code.revealProject(path).catch(error => toastFailure(error, '无法打开应用文件夹'));
  // Picked folders go after the existing ones. If picking fails, `set` isn't reached: the list
  // stays unchanged and a toast shows the failure.
  async function add() {
    try {
      set([...value, ...(await pickFolders(ws, projectId)).map(path => ({ path }))]);
    } catch (error) {
      toastFailure(error, '无法选择文件夹');
    }
  }
  // Numbers come from the position, so removing folder 1 of 3 renumbers the rest as 1 and 2.
  // Choosing a primary folder rewrites the flag on every entry, leaving exactly one set before
  // normalizing. The span around the open button is there because a disabled button fires no
  // pointer events, and the tooltip needs them.
  return (
    <Box sx={{ ...column, gap: 1 }}>
      <Box sx={{ ...row, justifyContent: 'space-between' }}>
        <Box component="h3" sx={heading}>
          本机工作区
        </Box>
        <Button startIcon={<AddIcon />} disabled={!bridge} onClick={add}>
          添加文件夹
        </Button>
      </Box>
      {value.length === 0 && <Box sx={caption}>还没有工作区。添加一个文件夹后，AI 才能在这台电脑上修改应用。</Box>}
      {value.map(({ path, enabled, writable, primary }, at) => (
        <Box key={path} role="group" aria-label={`工作区 ${at + 1}`} sx={{ ...card, gap: 0.5 }}>
          <Box sx={row}>
            <Box sx={heading}>工作区 {at + 1}</Box>
            {enabled && primary && <ToneChip label="主路径" tone="success" />}
            {enabled && !primary && (
              <Chip size="small" label="设为主路径" onClick={() => set(value.map(entry => ({ ...entry, primary: entry.path === path })))} />
            )}
          </Box>
          <Box sx={{ ...caption, overflowWrap: 'anywhere' }}>{path}</Box>
          <Box sx={{ ...row, '& label': { m: 0, gap: 0.5 } }}>
            <FormControlLabel label="启用" control={<Switch checked={enabled} onChange={(_, on) => change(path, { enabled: on })} />} />
            <FormControlLabel
              label="可修改"
              disabled={!enabled}
              control={<Switch checked={writable} onChange={(_, on) => change(path, { writable: on })} />}
            />
            <Box sx={{ flex: 1 }} />
            <Tooltip title="打开目录" describeChild>
              <span>
                <IconButton size="small" aria-label="打开目录" disabled={!bridge} onClick={() => reveal(path)}>
                  <FolderIcon fontSize="small" />
                </IconButton>
              </span>
            </Tooltip>
            <Tooltip title="移除工作区">
              <IconButton size="small" onClick={() => set(value.toSpliced(at, 1))}>
                <DeleteIcon fontSize="small" />
              </IconButton>
            </Tooltip>
          </Box>
        </Box>
      ))}
    </Box>
  );
}
