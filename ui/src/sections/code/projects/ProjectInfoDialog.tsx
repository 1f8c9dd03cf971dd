/*
 * Builds one drawer form from two sources: the project record, which holds name, description and
 * icon, and the workspace state, which holds this computer's folders and the auto-continue flag.
 * Edits collect in the form's values and go out together through `saveProjectInfo` when the form
 * is submitted. People who can't edit the project still get the local settings, while the shared
 * fields are disabled. The release and public access parts at the bottom load and act for
 * themselves, outside the form's values.
 */
import { useState } from 'react';
import { type CodeProject, reportUiError } from '../../../api';
import { useAppRoot } from '../../../host/root';
import {
  Box,
  Button,
  DefinedFields,
  Divider,
  type FieldDefinition,
  FormControlLabel,
  FormDialog,
  findInList,
  type Problems,
  Switch,
  useRecord,
  useSave,
} from '../../../kit';
import { caption, column, row } from '../looks';
import { LiveRelease } from '../publishing/LiveRelease';
import { PublicAccessSection } from '../publishing/PublicAccessSection';
import { canEditProject, findApiApplication, type ProjectInfoForm, saveProjectInfo } from '../store/projects';
import { useWorkspace } from '../useWorkspace';
import { IconEditor, uploadProjectIcon } from './IconEditor';
import { ProjectIcon } from './ProjectIcon';
import { WorkspaceRows } from './WorkspaceRows';

/** Edits a project's shared details and its settings on this computer. */
export function ProjectInfoDialog({ project, onClose }: { project: CodeProject; onClose(): void }) {
  const ws = useWorkspace();
  const publishingEnabled = useAppRoot().codeAccess?.publishingEnabled;
  const editable = canEditProject(project);
  const application = useRecord('code-api-application', project.id, id => findApiApplication(ws, id)).value;
  // The error is reported here and then thrown again, because swallowing it would make a failed
  // save look like a success to `useSave`. The value that `saveProjectInfo` resolves to picks the
  // message: truthy means the shared details were saved as well as the local settings.
  const save = useSave(
    'code-projects',
    (form: ProjectInfoForm) =>
      saveProjectInfo(ws, project, form).catch(error => {
        reportUiError(error, { feature: 'code-workspace', operation: 'save-project-info' });
        throw error;
      }),
    { success: shared => (shared ? '应用信息和本机设置已保存' : '本机设置已保存'), failure: '应用信息保存失败' },
  );
  // Used both for the starting values and for the record read back later, so the two have the same
  // shape. Missing text becomes '', and a project without local folders gets an empty list. The
  // last two fields come from `ws.get()` at the time of the call, not from the project passed in.
  const toForm = ({ id, name, description, iconUrl }: CodeProject): ProjectInfoForm => ({
    name,
    description: description ?? '',
    iconUrl: iconUrl ?? '',
    workspaces: ws.get().workspaces[id] ?? [],
    autoContinueAfterLoopLimit: ws.get().autoContinue.includes(id),
  });
  // Looks the project up in a freshly fetched list. The form gets this reader only when the shared
  // fields are editable.
  const readProject = () => findInList(project.id, async () => ({ items: (await ws.api.listCodeProjects()).projects }));
  const fields: FieldDefinition<ProjectInfoForm>[] = [
    { key: 'name', label: '应用名称', maxLength: 50, disabled: !editable },
    { key: 'description', label: '应用简介', type: 'long', maxLength: 200, disabled: !editable },
  ];
  // A blank name counts only for someone who can edit it; otherwise the disabled field would block
  // saving local settings. No folders at all is valid, but a list needs at least one enabled
  // entry: two folders with one enabled pass, two disabled ones fail. That problem has the key ''
  // because it belongs to no single field.
  const problemsOf = ({ name, workspaces }: ProjectInfoForm): Problems<ProjectInfoForm> => [
    editable && !name.trim() && ['name', '请输入应用名称'],
    workspaces.length > 0 && !workspaces.some(({ enabled }) => enabled) && ['', '请至少启用一个工作区，或移除暂不使用的路径'],
  ];
  return (
    <FormDialog
      as="drawer"
      width={520}
      title="应用信息"
      start={toForm(project)}
      stored={editable ? { read: () => readProject().then(toForm) } : undefined}
      problemsOf={problemsOf}
      onSubmit={save.run}
      openAfterSave
      onClose={onClose}
    >
      {form => (
        <Box sx={{ ...column, gap: 2 }}>
          <IconField name={project.name} editable={editable} value={form.values.iconUrl} onChange={iconUrl => form.set({ iconUrl })} />
          <DefinedFields form={form} fields={fields} columns={1} />
          {application && <Box sx={{ ...caption, userSelect: 'text' }}>App ID：{application.appId}</Box>}
          <Divider />
          <WorkspaceRows projectId={project.id} value={form.values.workspaces} onChange={workspaces => form.set({ workspaces })} />
          <Box>
            <FormControlLabel
              label="达到上限自动继续"
              sx={{ m: 0, gap: 1 }}
              control={
                <Switch
                  checked={form.values.autoContinueAfterLoopLimit}
                  onChange={(_, on) => form.set({ autoContinueAfterLoopLimit: on })}
                />
              }
            />
            <Box sx={caption}>每次达到单次执行上限时自动继续，直到任务完成或你手动停止，可能产生额外算力消耗。</Box>
          </Box>
          {publishingEnabled && (
            <>
              <Divider />
              <LiveRelease projectId={project.id} />
              <PublicAccessSection projectId={project.id} />
            </>
          )}
        </Box>
      )}
    </FormDialog>
  );
}

/**
 * Uploading happens as soon as the icon editor saves, and `onChange` runs only after the upload
 * has returned a URL. A failed upload therefore leaves the form's icon as it was. Both the new URL
 * and the '' used for removal stay in the form until it is submitted.
 */
function IconField({ name, editable, value, onChange }: { name: string; editable: boolean; value: string; onChange(url: string): void }) {
  const [editing, setEditing] = useState(false);
  return (
    <Box sx={{ ...row, gap: 1.5 }}>
      <ProjectIcon name={name} iconUrl={value} size={56} />
      {editable ? (
        <Button variant="outlined" onClick={() => setEditing(true)}>
          编辑图标
        </Button>
      ) : (
        <Box sx={caption}>名称、简介和图标由应用管理员修改。</Box>
      )}
      {editing && (
        <IconEditor
          currentUrl={value}
          onSave={async file => onChange(await uploadProjectIcon(file))}
          onRemove={() => onChange('')}
          onClose={() => setEditing(false)}
        />
      )}
    </Box>
  );
}
