/*
 * Shows the form whose answers go to the assistant as a publish task; nothing is published from
 * the dialog itself. `publishAsTemplate` in the starting form chooses between two cases, and the
 * template case adds a name and a category and changes the texts. Submitting passes the filled
 * form to `sendPublishTask`, and a failure is reworded for the user on its way back.
 */
import type { CodeProject, CodeTemplateCategory } from '../../../api';
import { type FieldDefinition, FormDialog, useSave } from '../../../kit';
import type { PublishForm } from '../model/assistantTasks';
import { enabledPaths } from '../model/workspaces';
import { folderField } from '../projects/WorkspaceRows';
import { withUserMessage } from '../store/failures';
import { sendPublishTask } from '../store/publishing';
import { useWorkspace } from '../useWorkspace';

export interface PublishStart {
  form: PublishForm;
  categories: CodeTemplateCategory[];
}

/** Collects what the assistant needs to publish the project, or to submit it as a template. */
export function PublishDialog({ project, form, categories, onClose }: PublishStart & { project: CodeProject; onClose(): void }) {
  const ws = useWorkspace();
  const send = useSave([], (filled: PublishForm) => withUserMessage('正式发布失败', () => sendPublishTask(ws, project, filled)));
  const { publishAsTemplate, previousPublishPath } = form;
  // With no enabled path, the folder field's hint asks for a workspace instead of showing
  // `pathHint`.
  const paths = enabledPaths(ws.get().workspaces[project.id]);
  // A previous path is mentioned only for a normal release; a template submission gets no such
  // hint even if `previousPublishPath` is set.
  const pathHint = previousPublishPath && !publishAsTemplate ? `上次发布的目录：${previousPublishPath}` : undefined;
  const fields: FieldDefinition<PublishForm>[] = [
    { key: 'templateName', label: '模板名称', required: '请输入模板名称', maxLength: 50, shown: () => publishAsTemplate },
    {
      key: 'templateCategoryId',
      label: '模板分类',
      type: 'select',
      required: '请选择模板分类',
      options: categories.map(({ id, name }) => ({ value: id, label: name })),
      // The flag comes from the starting form, so typing in the dialog can't switch these fields
      // on or off.
      shown: () => publishAsTemplate,
    },
    { key: 'description', label: '版本更新说明', type: 'long', required: '请填写版本更新说明', maxLength: 500 },
    {
      key: 'publishPath',
      ...folderField('发布目录', paths),
      hint: paths.length > 0 ? pathHint : '请先在「应用管理 → 应用信息」中添加并启用一个工作区',
    },
  ];
  return (
    <FormDialog
      title={publishAsTemplate ? `把“${project.name}”投稿为模板` : `发布“${project.name}”`}
      subtitle={publishAsTemplate ? 'AI 会在独立副本中整理代码并提交审核，不改动当前应用' : 'AI 会检查、同步并打包应用，然后提交发布'}
      width={560}
      columns={1}
      start={form}
      fields={fields}
      submitText={publishAsTemplate ? '提交投稿' : '确认发布'}
      busyText="发送中…"
      onSubmit={send.run}
      onClose={onClose}
    />
  );
}
