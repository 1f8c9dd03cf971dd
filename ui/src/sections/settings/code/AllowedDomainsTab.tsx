/*
 * Shows the hostnames that standard Code may reach, with a switch-over button, deletion and one
 * dialog for both adding and editing. The list and its changes belong to the `domains` object
 * passed in; the requests to create and update are handed to its `store`, and the saves here all
 * run under the `code-domains` key. The value of a stored key isn't displayed: a row says only
 * that there is one, and the dialog's key field starts empty.
 */
import { useState } from 'react';
import type { CodeAllowedDomain } from '../../../../../common/api/code';
import { enterpriseApi } from '../../../api';
import {
  Button,
  type Column,
  DataTable,
  DefinedFields,
  type FieldDefinition,
  FormDialog,
  OverflowMenuButton,
  PageHeader,
  RecordBody,
  RegionalLoading,
  Stack,
  TextField,
  ToneChip,
  useSave,
} from '../../../kit';
import type { AllowedDomains } from './useAllowedDomains';

export function AllowedDomainsTab({ domains }: { domains: AllowedDomains }) {
  // Undefined means no dialog, `new` an empty form, and a record the form for that domain.
  const [editing, setEditing] = useState<CodeAllowedDomain | 'new'>();
  // Sends the opposite of the state shown in the row and no other field, so an enabled domain is
  // sent `isEnabled: false` and its remaining settings stay out of the request.
  const turn = useSave(
    'code-domains',
    ({ id, isEnabled }: CodeAllowedDomain) => domains.store(enterpriseApi.updateCodeAllowedDomain(id, { isEnabled: !isEnabled })),
    { failure: '域名状态保存失败' },
  );
  const remove = useSave('code-domains', domains.remove, { success: '安全域名已删除', failure: '域名删除失败' });
  // Shared by all rows: while one domain is being switched or deleted, the buttons of the others
  // are disabled too.
  const busy = turn.busy || remove.busy;

  const title = ({ hostname, isEnabled, hasCredential }: CodeAllowedDomain) => (
    <Stack direction="row" spacing={1}>
      <span>{hostname}</span>
      <ToneChip tone={isEnabled ? 'success' : 'neutral'} label={isEnabled ? '启用' : '停用'} />
      {hasCredential && <ToneChip tone="info" label="已托管密钥" />}
    </Stack>
  );
  function actions(domain: CodeAllowedDomain) {
    const ask = {
      title: '删除安全域名',
      message: `确认删除域名“${domain.hostname}”？标准 Code 将立即无法通过平台网关访问该域名。`,
      confirmText: '确认删除',
    };
    // Only deletion carries a confirmation text, as it cuts off access to the domain at once;
    // editing opens its own dialog.
    const commands = [
      { label: '编辑域名', onClick: () => setEditing(domain) },
      { label: '删除域名', danger: true, ask, onClick: () => remove.run(domain) },
    ];
    return (
      <>
        <Button size="small" variant="text" disabled={busy} onClick={() => turn.run(domain)}>
          {domain.isEnabled ? '停用' : '启用'}
        </Button>
        <OverflowMenuButton label={domain.hostname} disabled={busy} actions={commands} />
      </>
    );
  }
  const columns: Column<CodeAllowedDomain>[] = [
    { title: '域名', width: 360, cell: title },
    { title: '子域名', width: 140, cell: ({ includeSubdomains }) => (includeSubdomains ? '包含所有子域名' : '仅当前域名') },
    { title: '企业数据', width: 110, cell: ({ allowEnterpriseData }) => (allowEnterpriseData ? '允许发送' : '禁止发送') },
    { title: '操作', width: 136, cell: actions },
  ];
  const add = (
    <Button variant="contained" onClick={() => setEditing('new')}>
      添加域名
    </Button>
  );
  return (
    <>
      <PageHeader level="section" title="允许访问的域名" description="标准 Code 仅可访问已启用域名；全功能 Code 不受限。" actions={add} />
      {domains.list.loading ? (
        <RegionalLoading label="正在加载安全域名" />
      ) : (
        <RecordBody record={domains.list}>
          {rows => (
            <DataTable
              label="安全域名"
              rows={rows}
              columns={columns}
              empty={{ title: '尚未配置安全域名', description: '标准 Code 仍可使用平台已授权的内部 API。' }}
            />
          )}
        </RecordBody>
      )}
      {editing && (
        <DomainDialog onStore={domains.store} domain={editing === 'new' ? undefined : editing} onClose={() => setEditing(undefined)} />
      )}
    </>
  );
}

/**
 * A new domain starts with the narrow rules, without subdomains and without enterprise data, but
 * enabled. The two credential fields are set the same for an existing domain, so nothing is
 * replaced or cleared unless the user asks for it.
 */
const toForm = ({
  hostname = '',
  includeSubdomains = false,
  allowEnterpriseData = false,
  isEnabled = true,
}: Partial<CodeAllowedDomain> = {}) => ({
  hostname,
  includeSubdomains,
  allowEnterpriseData,
  isEnabled,
  credential: '',
  clearCredential: false,
});
type DomainForm = ReturnType<typeof toForm>;

interface DomainDialogProps {
  domain?: CodeAllowedDomain;
  onStore: AllowedDomains['store'];
  onClose(): void;
}

/** A stored key is never shown; it can only be replaced or removed. */
function DomainDialog({ domain, onStore, onClose }: DomainDialogProps) {
  const saveAllowedDomain = useSave(
    'code-domains',
    ({ hostname, credential, clearCredential, isEnabled, ...rules }: DomainForm, call) => {
      // The credential has three outcomes: null when it is to be cleared, undefined when the field
      // is blank, which leaves a stored key alone, and otherwise the trimmed text. So ` abc ` is
      // sent as `abc`, and a field of spaces counts as blank. Clearing wins over typed text.
      const fields = { ...rules, hostname: hostname.trim(), credential: clearCredential ? null : credential.trim() || undefined };
      // `isEnabled` was split off above because only an update sends it; the creation request has
      // no such field and carries the call's request key instead.
      return onStore(
        domain
          ? enterpriseApi.updateCodeAllowedDomain(domain.id, { ...fields, isEnabled })
          : enterpriseApi.createCodeAllowedDomain(fields, call.requestKey),
      );
    },
    domain ? { success: '域名配置已保存', failure: '域名配置保存失败' } : { success: '安全域名已添加', failure: '域名添加失败' },
  );
  // Built per render, because the input is disabled while the clear switch is on.
  const keyField = (cleared: boolean): FieldDefinition<DomainForm> => ({
    key: 'credential',
    label: domain?.hasCredential ? '替换 Bearer 密钥（留空则不修改）' : 'Bearer 密钥（可选）',
    // `onChange` is taken out of the spread since the form expects the text itself, whereas the
    // input passes an event.
    control: ({ onChange, ...field }) => (
      <TextField
        {...field}
        fullWidth
        type="password"
        autoComplete="new-password"
        disabled={cleared}
        slotProps={{ inputLabel: { shrink: true } }}
        onChange={event => onChange(event.target.value)}
      />
    ),
  });
  // A function of the form values, so that turning the clear switch also changes the key field.
  const fields = ({ clearCredential }: DomainForm): FieldDefinition<DomainForm>[] => [
    { key: 'hostname', label: '域名', placeholder: 'api.example.com', hint: '只填写域名，不包含协议、端口和路径' },
    keyField(clearCredential),
    {
      key: 'clearCredential',
      label: '清除已托管的密钥',
      type: 'switch',
      // There is nothing to clear for a new domain or one without a key, so `clearCredential`
      // keeps its initial false there.
      shown: () => !!domain?.hasCredential,
      // Empties the key field along with the switch, so that no typed replacement stays behind in
      // a disabled input.
      also: () => ({ credential: '' }),
    },
    { key: 'includeSubdomains', label: '包含所有子域名', type: 'switch' },
    { key: 'allowEnterpriseData', label: '允许向该域名发送企业数据', type: 'switch' },
    { key: 'isEnabled', label: '启用该域名', type: 'switch', shown: () => !!domain },
  ];
  return (
    <FormDialog
      width={480}
      title={domain ? '编辑安全域名' : '添加安全域名'}
      start={toForm(domain)}
      ready={({ hostname }) => hostname.trim() !== ''}
      submitText={domain ? '保存' : '添加域名'}
      onSubmit={saveAllowedDomain.run}
      onClose={onClose}
    >
      {form => <DefinedFields form={form} fields={fields(form.values)} columns={1} />}
    </FormDialog>
  );
}
