/*
 * Lists the files that a run produced and lets the user open, copy or reveal them. The desktop
 * host is asked which paths still exist, and its answer fills `missing`. A failed open or reveal
 * adds to the same state, so that row then shows the missing text and loses its buttons. Without a
 * host nothing is checked and no row is marked.
 */
import { useEffect, useState } from 'react';
import type { RunArtifact } from '../../../../../common/skill/run';
import { qiwu } from '../../../host/desktop';
import { Box, Button, FolderIcon, IconButton, oneLine, Stack, Typography, toast, uiColors } from '../../../kit';
import { panelFrame } from '../editor/panels';

const firstShown = 5;

/** The files of a run; files on another device can't be opened. `artifacts` must be memoized. */
export function ArtifactList({ artifacts, onThisDevice }: { artifacts: RunArtifact[]; onThisDevice: boolean }) {
  const [expanded, setExpanded] = useState(false);
  const [missing, setMissing] = useState<string[]>([]);

  // Depends on the identity of `artifacts`: a new array with the same files clears the marks and
  // asks the host again.
  useEffect(() => {
    setMissing([]);
    if (!onThisDevice) return;
    // Turned off by the cleanup, so that a late answer for an earlier list can't overwrite the
    // marks of the current one.
    let isCurrent = true;
    const paths = artifacts.map(({ path }) => path);
    // An answer without `checked` counts for all paths that were asked about. Paths outside
    // `checked` stay unmarked: if a and b were checked and only a exists, just b is missing.
    qiwu?.localArtifactStatus(paths).then(
      ({ existing, checked = paths }) => isCurrent && setMissing(checked.filter(path => !existing.includes(path))),
      () => {}, // a missing file is also detected when it is opened
    );
    return () => {
      isCurrent = false;
    };
  }, [artifacts, onThisDevice]);

  async function show(path: string, request: Promise<{ opened?: boolean; revealed?: boolean }> | undefined) {
    // A rejected request counts as a failure. Without a host the answer is undefined, which equals
    // neither `false` below, so the row stays as it is.
    const answer = await request?.catch(() => ({ opened: false, revealed: false }));
    if (answer?.opened === false || answer?.revealed === false) setMissing(known => [...known, path]);
  }

  /** Puts the file on the clipboard, to be pasted into a folder or a message. */
  async function copy(path: string) {
    const answer = await qiwu?.copyLocalArtifacts([{ path }]).catch(() => undefined);
    if (answer?.copied) toast.success('已复制文件，可粘贴到文件夹或聊天中');
    else toast.error(answer?.error || '复制没有完成，请重试');
  }

  return (
    <Box>
      <Stack direction="row" sx={{ alignItems: 'center', justifyContent: 'space-between', mb: 0.5 }}>
        <Typography variant="subtitle2" component="h3">{`产出物 · ${artifacts.length}`}</Typography>
        {artifacts.length > firstShown && (
          <Button onClick={() => setExpanded(!expanded)}>{expanded ? '收起' : `展开全部（${artifacts.length}）`}</Button>
        )}
      </Stack>
      <Box sx={{ ...panelFrame, maxHeight: 298, overflowY: 'auto' }}>
        {(expanded ? artifacts : artifacts.slice(0, firstShown)).map(({ kind, name, path, count, format }) => {
          const isMissing = missing.includes(path);
          // A format such as `csv` is shown as CSV; no format, or the general `file`, gets the
          // generic word.
          const type = format && format !== 'file' ? format.toUpperCase() : '文件';
          const detail = kind === 'downloaded-file' ? `下载文件 · ${type}` : `数据采集 · ${count} 条 · ${type}`;
          return (
            <Stack
              key={path}
              direction="row"
              sx={{ alignItems: 'center', px: 1.5, py: 0.75, '& + &': { borderTop: `1px solid ${uiColors.border}` } }}
            >
              <Box sx={{ flex: 1, minWidth: 0 }}>
                <Typography title={name} sx={{ ...oneLine, color: isMissing ? uiColors.subtle : undefined }}>
                  {name}
                </Typography>
                <Typography variant="caption" color={isMissing ? 'error' : 'textSecondary'}>
                  {isMissing ? '文件已被删除或移动' : detail}
                </Typography>
              </Box>
              {onThisDevice && !isMissing && (
                <>
                  <Button onClick={() => show(path, qiwu?.openLocalFile(path))}>打开</Button>
                  <Button onClick={() => copy(path)}>复制</Button>
                  <IconButton
                    size="small"
                    title="在文件夹中显示"
                    aria-label={`在文件夹中显示「${name}」`}
                    onClick={() => show(path, qiwu?.revealLocalFile(path))}
                  >
                    <FolderIcon fontSize="small" />
                  </IconButton>
                </>
              )}
            </Stack>
          );
        })}
      </Box>
    </Box>
  );
}
