/*
 * Asks for a name and a folder, then joins an existing project or creates a new one, with or
 * without a template. The folder is prepared first in each case, because the later steps work with
 * the path it yields. A joined project ends there; a new one is optionally filled from the
 * template, registered on the server and opened. The steps are arranged so that submitting again
 * after a failure can continue instead of starting over.
 */
import { type CodeProject, type CodeTemplate, enterpriseApi } from '../../../api';
import { Box, Button, type FieldDefinition, type FieldProps, FormDialog, TextField, useSave } from '../../../kit';
import { joinProject, openNewProject } from '../store/creation';
import { toastFailure, withUserMessage } from '../store/failures';
import { pickFolders } from '../store/projects';
import { useWorkspace } from '../useWorkspace';

/** What a project on this computer starts from; with neither it is blank. */
export interface ProjectSource {
  /**
   * Takes precedence over `template`: when it is set, the dialog joins and creates nothing on the
   * server.
   */
  project?: CodeProject;
  template?: CodeTemplate;
}

interface FolderForm {
  name: string;
  localPath: string;
  downloadCloudCode: boolean;
}

/** The last step of creating or joining a project: its name and its folder. */
export function ProjectFolderDialog({
  source: { project, template },
  onDone,
  onClose,
}: {
  source: ProjectSource;
  onDone?(): void;
  onClose(): void;
}) {
  const ws = useWorkspace();
  // Runs the whole submission as one save. `onDone` is chained to its success, so a failure at any
  // step leaves the dialog open with the form intact.
  const save = useSave(
    [],
    (form: FolderForm, call) =>
      withUserMessage(template ? '保存失败' : '应用创建失败', async () => {
        const [name, typedPath] = [form.name.trim(), form.localPath.trim()];
        // With the desktop bridge, the path it returns replaces the typed one from here on.
        // Without a bridge the typed path is used unchanged.
        const localPath = (await ws.bridge?.code.createProjectFolder(typedPath))?.path ?? typedPath;
        if (project) return joinProject(ws, project, localPath, form.downloadCloudCode);
        // After installation the folder is no longer empty, so a retry skips that step.
        if (template) await call.once(`install:${localPath}`, () => install(template, localPath, name));
        // Takes two callbacks: one creates the project under the given key, the other gets a
        // project already made and just updates its name. A name edited between two tries can thus
        // reach the existing project without creating a second one.
        const created = await call.store(
          undefined,
          key => enterpriseApi.createCodeProject({ name, localPath }, key),
          made => enterpriseApi.updateCodeProject(made.project.id, { name }),
        );
        // Projects from a template are opened with `withSession` false, the others with true.
        await openNewProject(ws, created.project, localPath, { withSession: !template });
      }).then(onDone),
    { report: 'caller' },
  );
  // Throws without a bridge, before anything is created on the server, since the call comes ahead
  // of the creation step. The app name is handed over as a replacement for the template to use.
  function install({ id }: CodeTemplate, cwd: string, appName: string) {
    if (!ws.bridge) throw new Error('使用模板需要在桌面客户端选择一个空文件夹');
    return ws.bridge.code.installTemplate({ cwd, templateId: id, replacements: { appName } });
  }

  // The name is locked when joining, as it belongs to the shared project, and the download switch
  // appears in that case alone.
  const fields: FieldDefinition<FolderForm>[] = [
    { key: 'name', label: '应用名称', required: true, maxLength: 50, disabled: project !== undefined },
    {
      key: 'localPath',
      label: '本地文件夹',
      required: true,
      hint: template ? '模板只能安装到空文件夹' : 'AI 会在这个文件夹里读写代码；其中已有的文件也会同步到云端',
      control: field => <FolderField {...field} projectId={project?.id} />,
    },
    { key: 'downloadCloudCode', label: '下载云端最新代码', type: 'switch', shown: () => project !== undefined },
  ];
  return (
    <FormDialog
      title={project ? `加入“${project.name}”` : template ? `使用模板“${template.name}”` : '创建全新应用'}
      width={520}
      start={{ name: (project ?? template)?.name ?? '', localPath: '', downloadCloudCode: true }}
      fields={fields}
      columns={1}
      ready={({ name, localPath }) => name.trim() !== '' && localPath.trim() !== ''}
      submitText={project ? '加入应用' : '创建应用'}
      busyText={project ? '加入中…' : '创建中…'}
      onSubmit={save.run}
      onClose={onClose}
    />
  );
}

/**
 * A text field with a folder button beside it. The button needs the desktop bridge; in a browser
 * the path can still be typed.
 */
function FolderField({ value, onChange, projectId, ...field }: FieldProps<string> & { projectId?: string }) {
  const ws = useWorkspace();
  async function pick() {
    try {
      // Takes the first folder if several come back. An empty result, as when nothing was picked,
      // keeps the current value.
      const [path] = await pickFolders(ws, projectId);
      if (path) onChange(path);
    } catch (error) {
      toastFailure(error, '无法选择文件夹');
    }
  }
  return (
    <Box sx={{ display: 'flex', alignItems: 'start', gap: 1 }}>
      <TextField {...field} fullWidth value={value} onChange={event => onChange(event.target.value)} />
      {ws.bridge && (
        <Button variant="outlined" sx={{ flexShrink: 0, height: 40 }} onClick={pick}>
          选择文件夹
        </Button>
      )}
    </Box>
  );
}
