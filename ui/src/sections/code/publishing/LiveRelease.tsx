/*
 * Finds the active release of a project and sums it up in one line, with a button to open it if it
 * has a deployment URL. The release list comes first; the introduction check depends on the URL
 * derived from it. `OpenAppButton` is separate so that it can be used with any deployment URL.
 */
import { Box, Button, formatBeijingMinute, OpenInNewIcon, useRecord } from '../../../kit';
import { caption, heading, row } from '../looks';
import { introductionUrl } from '../model/assistantTasks';
import { openPublishedApp } from '../store/preview';
import { useWorkspace } from '../useWorkspace';
import { useReleases } from './useReleases';

/** The version that the team uses, and whether its introduction page is online. */
export function LiveRelease({ projectId }: { projectId: string }) {
  const ws = useWorkspace();
  const { value: releases, error } = useReleases(projectId);
  const live = releases?.find(({ status }) => status === 'active');
  // Stays undefined without a bridge, a live release or a usable URL, leaving no address to check.
  const introduction = (ws.bridge && live && introductionUrl(live.deploymentUrl)) || undefined;
  const hasIntroduction = useRecord('code-introduction', introduction, async url => ws.bridge?.code.hasPublishedIntroduction(url)).value;
  // An undefined check result means unknown, so that part is filtered out instead of claiming the
  // page is offline: version 3 then reads "v3 · time". Known facts win over an error, and an error
  // over the empty or loading text.
  const facts = live && [
    `v${live.version}`,
    formatBeijingMinute(live.publishedAt ?? live.createdAt),
    hasIntroduction !== undefined && (hasIntroduction ? '介绍页已上线' : '介绍页未上线'),
  ];
  return (
    <Box sx={{ ...row, justifyContent: 'space-between' }}>
      <Box>
        <Box component="h3" sx={heading}>
          线上版本
        </Box>
        <Box sx={caption}>{facts?.filter(Boolean).join(' · ') ?? error ?? (releases ? '还没有发布' : '加载中…')}</Box>
      </Box>
      {live?.deploymentUrl && <OpenAppButton projectId={projectId} deploymentUrl={live.deploymentUrl} />}
    </Box>
  );
}

export function OpenAppButton({ projectId, deploymentUrl }: { projectId: string; deploymentUrl: string }) {
  const ws = useWorkspace();
  return (
    <Button
      size="small"
      variant="outlined"
      startIcon={<OpenInNewIcon />}
      onClick={() => openPublishedApp(ws, { id: projectId, deploymentUrl })}
    >
      打开应用
    </Button>
  );
}
