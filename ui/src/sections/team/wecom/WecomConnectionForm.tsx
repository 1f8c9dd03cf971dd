/*
 * Adds a WeCom connection or edits an existing one. The fields are held as text: `toForm` fills
 * them from a connection and `toRequest` trims them for the API. A new connection is saved
 * directly, while an edit is first merged with what is stored now, so that changes made elsewhere
 * in the meantime survive. A successful save leads back to the list.
 */
import type { FormEvent } from 'react';
import { useId } from 'react';
import { newRequestKey } from '../../../api';
import { type WecomConnection, type WecomConnectionRequest, wecomApi } from '../../../api/wecom';
import {
  Box,
  Button,
  DefinedFields,
  DialogButtons,
  type FieldDefinition,
  findInList,
  NoticeAlert,
  OverlayFrame,
  type StoredRecord,
  TextField,
  textsOfFields,
  useForm,
  useOverStored,
  useSave,
  useUnsavedEdits,
} from '../../../kit';
import { wecomData } from '../viewer';

/**
 * The answer may hold a list or a single connection. The list wins even when it is empty; a single
 * connection becomes a list of one, and neither gives an empty list.
 */
export async function listConnections(): Promise<WecomConnection[]> {
  const { connections, connection } = await wecomApi.getConnection();
  return connections ?? (connection ? [connection] : []);
}

/**
 * Shared by the list and the form, so the dialog keeps its width and subtitle when one replaces
 * the other.
 */
export const wecomFrame = { width: 680, subtitle: '集中维护企业微信连接与通讯录同步状态' };

/**
 * The secret starts empty for an existing connection too, and leaving it so keeps the current one.
 */
const toForm = (connection?: WecomConnection) => ({
  organizationName: connection?.organizationName ?? '',
  corpId: connection?.corpId ?? '',
  corpSecret: '',
  agentId: connection?.agentId ?? '',
});
type ConnectionForm = ReturnType<typeof toForm>;

/**
 * A blank secret becomes undefined rather than empty text, so it isn't sent as a new value.
 */
const toRequest = (form: ConnectionForm): WecomConnectionRequest => ({
  organizationName: form.organizationName.trim(),
  corpId: form.corpId.trim(),
  corpSecret: form.corpSecret.trim() || undefined,
  agentId: form.agentId.trim() || undefined,
});

/**
 * Once a connection exists, its Corp ID is locked and the secret becomes optional.
 */
const fieldsFor = (editing: boolean): FieldDefinition<ConnectionForm>[] => [
  {
    key: 'organizationName',
    label: '企微组织名称',
    required: true,
    hint: '仅用于本系统内区分多个企业微信连接',
    control: field => (
      <TextField
        {...field}
        fullWidth
        autoFocus
        onChange={event => field.onChange(event.target.value)}
        slotProps={{ inputLabel: { shrink: true }, htmlInput: { maxLength: 160 } }}
      />
    ),
  },
  { key: 'corpId', label: 'Corp ID', required: true, disabled: editing },
  {
    key: 'corpSecret',
    label: '自建应用 Secret',
    required: !editing,
    hint: editing ? '留空表示保持原 Secret' : '企业微信后台「应用管理 → 自建」中该应用的 Secret',
    control: field => (
      <TextField
        {...field}
        fullWidth
        type="password"
        autoComplete="new-password"
        onChange={event => field.onChange(event.target.value)}
        slotProps={{ inputLabel: { shrink: true } }}
      />
    ),
  },
  { key: 'agentId', label: 'AgentId（可选）' },
];

/**
 * Reads the connection as it is now, in the shape of the form, for merging. Its secret is empty
 * like the form's starting value, so a newly typed secret stands out as the user's own change. The
 * fields are those for editing, since a new connection has nothing to merge with.
 */
const storedConnection = (id: string): StoredRecord<ConnectionForm> => ({
  read: async () => toForm(await findInList(id, async () => ({ items: await listConnections() }))),
  ...textsOfFields(fieldsFor(true)),
});

interface WecomConnectionFormProps {
  connection?: WecomConnection;
  /** The dialog can't be dismissed while a sync runs. */
  syncing: boolean;
  /** Back to the list, also after saving. */
  onBack(): void;
  onClose(): void;
}

export function WecomConnectionForm({ connection, syncing, onBack, onClose }: WecomConnectionFormProps) {
  const form = useForm(toForm(connection));
  const formId = useId();
  const leave = useUnsavedEdits(form.changed);
  // The second callback is for a connection that turns out to be stored already: it saves again
  // under that record's id and with a new key, which updates it instead of binding another.
  const save = useSave(
    wecomData,
    (request: WecomConnectionRequest, call) =>
      call.store(
        connection && { connection },
        key => wecomApi.saveConnection(request, key),
        stored => wecomApi.saveConnection({ ...request, id: stored.connection.id }, newRequestKey()),
      ),
    { success: connection ? '企业微信连接已更新' : '企业微信已绑定，请同步通讯录', failure: '保存失败' },
  );
  const { layOver, busy: merging } = useOverStored();
  const request = toRequest(form.values);
  // Tests the trimmed values, so blanks don't count as filled in. The secret is needed just for a
  // new connection.
  const canSave = !save.busy && !merging && request.organizationName && request.corpId && (connection || request.corpSecret);

  async function submit(event: FormEvent) {
    // Otherwise the browser would submit the form itself and reload the page.
    event.preventDefault();
    if (!canSave) return;
    let { values } = form;
    if (connection) {
      // Compares three versions: the values the form opened with, the user's and the stored ones.
      // If the name changed from A to B elsewhere and the user edited just the agent id, the
      // result has B and the new agent id. Without a result nothing is saved and the form stays
      // open.
      const merged = await layOver(form.start, values, storedConnection(connection.id));
      if (!merged) return;
      // Makes the stored values the new starting point, so a retry after a failed save compares
      // with them and not with the outdated ones.
      form.reset(merged.current, merged.value);
      // `form.values` keeps its old content until the next render, so the merged values are passed
      // on directly.
      values = merged.value;
    }
    if ((await save.run(toRequest(values))).ok) onBack();
  }

  return (
    <OverlayFrame
      {...wecomFrame}
      title={connection ? '编辑连接' : '新增企业微信'}
      busy={save.busy || merging || syncing}
      unsaved={form.changed}
      onClose={onClose}
      footer={
        <>
          <Button color="inherit" sx={{ mr: 'auto' }} onClick={() => leave(onBack)}>
            返回列表
          </Button>
          <DialogButtons type="submit" form={formId} disabled={!canSave}>
            {save.busy ? '保存中…' : connection ? '保存修改' : '保存并绑定'}
          </DialogButtons>
        </>
      }
    >
      <Box component="form" id={formId} noValidate inert={save.busy || merging} onSubmit={submit} sx={{ display: 'grid', gap: 2.5 }}>
        <NoticeAlert severity="info">
          请使用企业微信自建应用的 Secret，并把应用可见范围设置为需要同步的部门。Secret 仅保存在服务端，不会回传到客户端。
        </NoticeAlert>
        <DefinedFields form={form} fields={fieldsFor(connection !== undefined)} />
      </Box>
    </OverlayFrame>
  );
}
