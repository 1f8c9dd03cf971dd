/*
 * Adds a skill or an MCP server to the local library through one form that serves both kinds. The
 * text and the zip source write into the same form store, each together with a name proposed from
 * what was chosen. On submit the library is listed, a clash within the same kind is put to the
 * user, and only then does the save send the entry.
 */
import type { Qiwu } from '../../../../../common/bridge';
import type { Assistant, SkillLibraryItem } from '../../../../../common/bridge/skills';
import { isLibraryName, libraryName } from '../../../../../common/skillName';
import { nameOf } from '../../../../../common/skillText';
import {
  Box,
  Button,
  chooseFiles,
  confirm,
  DefinedFields,
  FormDialog,
  type FormStore,
  NoticeAlert,
  Stack,
  sentenceOf,
  stayOpen,
  TextField,
  ToggleButton,
  ToggleButtonGroup,
  toast,
  useSave,
} from '../../../kit';
import { captionLook } from '../settingsControls';

export const libraryList = 'skill-library';
/** The scope of every skill and server added here: AI programming. */
export const assistants: Assistant[] = ['code'];

/**
 * `text` and `zipPath` sit side by side, so switching the source discards neither; `packed`
 * decides which one is required and sent. `proposedName` isn't part of the request. It only
 * records what the last file suggested, so that `nameFrom` can tell a typed name from a proposed
 * one.
 */
const start = { packed: false, name: '', proposedName: '', description: '', text: '', zipPath: '' };
type EntryForm = typeof start;
/** A name that was typed stays; one that an earlier file proposed belongs to that file. */
const nameFrom = (proposedName: string, before: EntryForm) => ({
  proposedName,
  name: before.name && before.name !== before.proposedName ? before.name : proposedName,
});
/** Every skill's file is called SKILL.md, so only its text can name it. */
const skillNameIn = (text: string) => (isLibraryName(libraryName(nameOf(text))) ? nameOf(text) : '');
/**
 * Splits at both kinds of slash, so `C:\packs\tea.zip` and `/packs/tea.zip` both give `tea.zip`.
 * An empty path gives an empty string, which lets the package source fall back to its "no file"
 * text.
 */
const lastSegment = (path: string) => path.split(/[/\\]/).at(-1) ?? '';

interface Props {
  library: Qiwu['skills'];
  kind: SkillLibraryItem['kind'];
  onClose(): void;
}

export function SkillLibraryEditorDialog({ library, kind, onClose }: Props) {
  const isSkill = kind === 'skill';
  const save = useSave(
    libraryList,
    ({ packed, name, description, text, zipPath }: EntryForm) => {
      const entry = { name, description, assistants };
      // For a skill, exactly one of `zipPath` and `content` is sent, even if the form holds both.
      // A server has no packed form, so its text goes out as `config`.
      return isSkill
        ? library.upload({ ...entry, ...(packed ? { zipPath } : { content: text }) })
        : library.upsertMcp({ ...entry, config: text });
    },
    { success: '已保存到本地技能库', failure: '保存失败' },
  );
  // Lists the library at each submit, not when the dialog opens, so entries added in the meantime
  // count too. If listing fails, nothing has been written yet.
  async function submit(form: EntryForm) {
    const { skills, mcpServers } = await library.list();
    // Both sides go through `libraryName`, so spellings it treats as equal clash: a typed ` Weekly
    // ` finds the stored `weekly`. A skill and a server may share a name, because only the list of
    // the same kind is searched.
    const replaced = (isSkill ? skills : mcpServers).find(({ name }) => libraryName(name) === libraryName(form.name));
    // Built even when nothing is replaced, hence the `?.` in the message; in that case it isn't
    // shown.
    const question = {
      title: isSkill ? '替换技能' : '替换 MCP 服务',
      message: `本地技能库里已有“${replaced?.name}”，保存后它的内容会被替换，不能恢复。`,
      confirmText: '替换',
      danger: true,
    };
    // Without a clash the `||` skips the question and saves at once. A declined question returns
    // `stayOpen` and sends nothing.
    return !replaced || (await confirm(question)) ? save.run(form) : stayOpen;
  }
  const descriptionHint = ({ packed }: EntryForm) => {
    if (!isSkill) return '给自己看的备注';
    return packed ? '留空就用包里 SKILL.md 的 description' : 'AI 据此判断什么时候用这个技能';
  };
  return (
    <FormDialog
      title={isSkill ? '上传技能' : '添加 MCP 服务'}
      start={start}
      ready={({ name, packed, zipPath, text }) => !!name.trim() && !!(packed ? zipPath : text.trim())}
      onSubmit={submit}
      onClose={onClose}
    >
      {form => (
        <Stack spacing={2}>
          <NoticeAlert severity="info">只保存在这台电脑上，不会同步给其他成员；我们会在服务器留一份备份供管理员查看。</NoticeAlert>
          {isSkill && (
            <ToggleButtonGroup
              exclusive
              size="small"
              value={form.values.packed}
              onChange={(_, packed) => packed !== null && form.set({ packed })}
            >
              <ToggleButton value={false}>单个 SKILL.md</ToggleButton>
              <ToggleButton value={true}>技能包（含脚本）</ToggleButton>
            </ToggleButtonGroup>
          )}
          <DefinedFields
            form={form}
            columns={1}
            fields={[
              { key: 'name', label: isSkill ? '技能名' : '服务名', hint: '只能用字母、数字、- 和 _，会作为本地目录名' },
              { key: 'description', label: '触发场景描述', hint: descriptionHint(form.values) },
            ]}
          />
          {form.values.packed ? <PackageSource form={form} library={library} /> : <TextSource form={form} isSkill={isSkill} />}
        </Stack>
      )}
    </FormDialog>
  );
}

function PackageSource({ form, library }: { form: FormStore<EntryForm> } & Pick<Props, 'library'>) {
  async function pick() {
    try {
      const zipPath = await library.pickZip();
      // A picker that returns no path leaves the form untouched. The updater reads the form after
      // the wait, so a name typed in the meantime is respected. For example,
      // `/packs/tea-prices.zip` proposes `tea-prices`, which fills an empty name but not a typed
      // `own-name`.
      if (zipPath) form.set(before => ({ zipPath, ...nameFrom(lastSegment(zipPath).replace(/\.zip$/i, ''), before) }));
    } catch (error) {
      toast.error(sentenceOf(error, '选择技能包失败'));
    }
  }
  return (
    <div>
      <Button variant="outlined" onClick={pick} sx={{ mr: 1.5 }}>
        选择 zip 技能包
      </Button>
      {lastSegment(form.values.zipPath) || '未选择文件'}
      <Box sx={{ ...captionLook, mt: 1 }}>包内必须有 SKILL.md，可以带脚本和资源文件。上限 20MB、500 个文件，不能包含符号链接。</Box>
    </div>
  );
}

function TextSource({ form, isSkill }: { form: FormStore<EntryForm>; isSkill: boolean }) {
  async function pick() {
    const [file] = await chooseFiles({ accept: isSkill ? '.md,text/markdown' : '.json,application/json' });
    if (!file) return;
    const text = await file.text();
    // A skill is named by its text and a server by its file, so `calendar.json` proposes
    // `calendar`. The file's text replaces whatever was in the field, pasted text included. A
    // skill text without a usable name proposes an empty one, which clears an earlier proposal but
    // not a typed name.
    form.set(before => ({ text, ...nameFrom(isSkill ? skillNameIn(text) : file.name.replace(/\.json$/i, ''), before) }));
  }
  return (
    <>
      <Box sx={captionLook}>
        <Button variant="outlined" onClick={pick} sx={{ mr: 1.5 }}>
          {isSkill ? '选择 SKILL.md文件' : '选择 JSON 配置文件'}
        </Button>
        也可以直接粘贴到下面
      </Box>
      <TextField
        multiline
        minRows={8}
        maxRows={16}
        slotProps={{ inputLabel: { shrink: true } }}
        label={isSkill ? 'SKILL.md 内容' : 'MCP 配置 JSON'}
        value={form.values.text}
        onChange={event => form.set({ text: event.target.value })}
        sx={{ '& textarea': { fontFamily: 'monospace' } }}
      />
    </>
  );
}
