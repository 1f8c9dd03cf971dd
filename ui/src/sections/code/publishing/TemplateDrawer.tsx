/*
 * Lists the template versions submitted from a project and lets a publisher apply to go back to
 * one of them. The drawer reads the list under `name`, and each card gives the same name to its
 * rollback request. Cards also get the whole list, because `canRollBackTemplate` judges an entry
 * against the others. A rollback is only an application: the template online stays in use until a
 * review has approved it.
 */
import { type CodeProject, type CodeTemplateSubmission, enterpriseApi } from '../../../api';
import { useAppRoot } from '../../../host/root';
import { Box, Chip, confirm, EmptyBlock, NoticeAlert, OverlayFrame, RecordBody, ToneChip, useRecord, useSave } from '../../../kit';
import { caption, column } from '../looks';
import { canRollBackTemplate, templateState } from '../model/releaseStates';
import { withUserMessage } from '../store/failures';
import { HistoryCard } from './HistoryCard';

const name = 'code-template-submissions';

/** The versions of a project that were submitted to the template plaza. */
export function TemplateDrawer({ project, onClose }: { project: CodeProject; onClose(): void }) {
  const record = useRecord(name, project.id, id =>
    withUserMessage('模板历史加载失败', () => enterpriseApi.listCodeProjectTemplateSubmissions(id)),
  );
  // A card's key is the version's id; the entry's own id is used only if it has no version.
  return (
    <OverlayFrame as="drawer" width={480} title="模板历史" subtitle={project.name} onClose={onClose}>
      <RecordBody record={record}>
        {({ templates }) =>
          templates.length === 0 ? (
            <EmptyBlock text="还没有投稿过模板" hint="通过审核的模板会出现在模板广场。" />
          ) : (
            <Box sx={column}>
              {templates.map(entry => (
                <TemplateCard key={entry.version?.id ?? entry.id} projectId={project.id} entry={entry} all={templates} />
              ))}
            </Box>
          )
        }
      </RecordBody>
    </OverlayFrame>
  );
}

function TemplateCard({ projectId, entry, all }: { projectId: string; entry: CodeTemplateSubmission; all: CodeTemplateSubmission[] }) {
  const { version } = entry;
  const canPublish = useAppRoot().codeAccess?.canPublish ?? false;
  // An entry without a version is shown as v1, but it can't be rolled back, since the chip below
  // requires `version`.
  const number = version?.version ?? 1;
  // The request needs both ids: `entry.id` for the template and `versionId` for the version to
  // return to. The version's id is passed at the click, where `version` is known to exist.
  const rollback = useSave(name, (versionId: string) => enterpriseApi.rollbackCodeProjectTemplate(projectId, entry.id, versionId), {
    success: '回滚申请已提交审核；审核通过前，当前线上模板会继续正常使用',
    failure: '模板回滚申请失败',
  });
  const question = {
    title: '申请回滚模板',
    message: `确定申请把“${entry.name}”回滚到 v${number} 吗？`,
    note: '回滚需要平台审核。',
    confirmText: '提交申请',
  };
  const { label, tone } = templateState(entry);
  const chip =
    canPublish && version && canRollBackTemplate(entry, all) ? (
      <Chip
        size="small"
        color="primary"
        variant="outlined"
        label="申请回滚"
        onClick={() => confirm(question, () => rollback.run(version.id))}
      />
    ) : (
      <ToneChip label={label} tone={tone} data-template-status-tone={tone} />
    );
  // The entry's own note wins, and an empty one falls through to the version's. It is shown as a
  // failure reason only when the tone is `danger`. A version note that starts with `申请回滚到` also
  // appears beside the category, whatever the tone.
  const reviewNote = entry.reviewNote || version?.reviewNote;
  return (
    <HistoryCard version={number} chip={chip} time={version?.createdAt || entry.createdAt}>
      <Box sx={{ fontWeight: 500 }}>{entry.name}</Box>
      {entry.description && <Box>{entry.description}</Box>}
      <Box sx={caption}>
        {entry.categoryName || '未分类'}
        {version?.reviewNote?.startsWith('申请回滚到') && ` · ${version.reviewNote}`}
      </Box>
      {tone === 'danger' && reviewNote && (
        <NoticeAlert severity="warning" colorMode="semantic">
          失败原因：{reviewNote}
        </NoticeAlert>
      )}
    </HistoryCard>
  );
}
