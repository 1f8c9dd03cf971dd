/*
 * Lists the team's code applications in a paged, searchable table and edits one of them at a time
 * in a dialog. Each load of the table also fetches the capability groups, which travel as the
 * ledger's `extra` and become the dialog's checkboxes. The dialog starts from the table row, can
 * read the stored record again, and on submit turns its form into changes that are sent under the
 * application's id.
 */
import { useState } from 'react';
import { type ApiApplication, type ApiCapabilityGroup, enterpriseApi } from '../../../api';
import {
  Checkbox,
  type Column,
  codeTable,
  DataTable,
  type FieldDefinition,
  FieldGroup,
  FormControlLabel,
  FormDialog,
  PageHeader,
  SearchField,
  Stack,
  useLedger,
  useSave,
} from '../../../kit';
import { Titled } from '../settingsControls';
import { type ApiApplicationForm, problemsOf, toChanges, toForm } from './apiApplicationForm';

const riskLevels = codeTable({ low: ['低风险：只读查询'], medium: ['中风险：会修改数据'], high: ['高风险：难以撤销'] });

/**
 * A budget of 12000 is shown as 12,000. Only a missing budget reads as unlimited; 0 is a real
 * limit and is shown as 0.
 */
const columns: Column<ApiApplication>[] = [
  { title: '应用', width: 280, cell: ({ name, appId }) => <Titled title={name}>{appId}</Titled> },
  { title: '已授权能力', cell: ({ specIds }) => `${specIds.length} 项` },
  { title: '每日算力预算', cell: ({ dailyCreditBudget }) => dailyCreditBudget?.toLocaleString('zh-CN') ?? '不限' },
  { title: 'AI 助手调用', cell: ({ aiAssistantTool }) => (aiAssistantTool.enabled ? '已开启' : '未开启') },
];

/** The platform capabilities and daily budget of each of the team's code applications. */
export function ApiApplicationsTab() {
  const [editing, setEditing] = useState<ApiApplication>();
  const ledger = useLedger(
    'api-applications',
    async query => {
      // The two requests run side by side, and the load fails as a whole if either does, so the
      // table isn't shown with its capability groups missing.
      const [{ applications, pagination }, { groups }] = await Promise.all([
        enterpriseApi.listApiApplications(query),
        enterpriseApi.listApiApplicationCapabilities(),
      ]);
      // `total` counts the matches on all pages, not just the items returned here. Groups of other
      // scopes are dropped, so the dialog doesn't offer them.
      return { items: applications, total: pagination.total, extra: groups.filter(({ scope }) => scope === 'platform') };
    },
    { search: '' },
    { pageSize: 10, idOf: ({ appId }) => appId, failureText: '应用加载失败' },
  );
  const search = (
    <SearchField value={ledger.filters.search} onSearch={search => ledger.search({ search })} placeholder="搜索应用名称或 App ID" />
  );
  // The empty text depends on `narrowed`: a search without matches must not claim that the team
  // has no applications.
  return (
    <>
      <PageHeader level="section" title="API 应用" description="设置每个自建应用可调用的平台能力与每日预算。" actions={search} />
      <DataTable
        label="API 应用"
        ledger={ledger}
        rowKey="appId"
        columns={columns}
        commands={application => [{ label: '编辑', onClick: () => setEditing(application) }]}
        empty={narrowed =>
          narrowed ? { title: '没有匹配的应用' } : { title: '还没有应用', description: '在 AI 编程中创建应用后，会在这里展示。' }
        }
      />
      {editing && <ApiApplicationDialog application={editing} groups={ledger.extra ?? []} onClose={() => setEditing(undefined)} />}
    </>
  );
}

/**
 * Reads one application through the list request. The search text can also match a name or part of
 * another id, so the exact `appId` is picked from the hits.
 */
async function readApplication(appId: string): Promise<ApiApplication> {
  const { applications } = await enterpriseApi.listApiApplications({ search: appId, page: 1, pageSize: 10 });
  const application = applications.find(application => application.appId === appId);
  // An application that the search doesn't return is treated as deleted, and the caller gets an
  // error instead of an empty form.
  if (!application) throw new Error('该应用已被删除');
  return application;
}

function ApiApplicationDialog({
  application,
  groups,
  onClose,
}: {
  application: ApiApplication;
  groups: ApiCapabilityGroup[];
  onClose(): void;
}) {
  const saveApiApplication = useSave(
    'api-applications',
    (form: ApiApplicationForm) => enterpriseApi.updateApiApplication(application.appId, toChanges(form)),
    { success: '应用配置已更新', failure: '应用保存失败' },
  );
  // Path and risk level matter only for an application offered as a tool, so both stay hidden
  // until the switch above them is on.
  const withTool = (form: ApiApplicationForm) => form.aiAssistantToolEnabled;
  const fields: FieldDefinition<ApiApplicationForm>[] = [
    { key: 'name', label: '应用名称', required: true },
    { key: 'description', label: '应用说明' },
    { key: 'dailyCreditBudget', label: '每日算力预算', hint: '留空表示不限' },
    {
      key: 'specIds',
      label: '平台能力',
      // The field value is one flat list of capability ids; the groups only arrange the
      // checkboxes.
      control: ({ value, onChange }) => <CapabilityChoice groups={groups} value={value} onChange={onChange} />,
    },
    { key: 'aiAssistantToolEnabled', label: '允许 AI 助手调用该应用', type: 'switch' },
    { key: 'aiAssistantToolPath', label: 'Tool 服务路径', shown: withTool },
    { key: 'aiAssistantToolRiskLevel', label: '风险等级', type: 'select', options: riskLevels.options, shown: withTool },
  ];
  // The table row may be older than the stored record, so `stored` gives the dialog a way to read
  // it again, through the same `toForm` as the start values.
  return (
    <FormDialog
      title="编辑应用"
      subtitle={application.appId}
      start={toForm(application)}
      stored={{ read: () => readApplication(application.appId).then(toForm) }}
      fields={fields}
      columns={1}
      problemsOf={problemsOf}
      ready={({ name }) => name.trim() !== ''}
      onSubmit={saveApiApplication.run}
      onClose={onClose}
    />
  );
}

/**
 * Each checkbox adds or removes just its own id and passes on a new array. With `a` and `b`
 * chosen, ticking `c` gives `a`, `b`, `c`, and unticking `a` gives `b`. Ids in `value` that belong
 * to no displayed group are therefore kept. Spec ids have to be unique across groups.
 */
function CapabilityChoice({ groups, value, onChange }: { groups: ApiCapabilityGroup[]; value: string[]; onChange(ids: string[]): void }) {
  return (
    <Stack spacing={1}>
      {groups.map(({ id, name, description, specs }) => (
        <FieldGroup key={id} title={name} hint={description}>
          {specs.map(spec => (
            <FormControlLabel
              key={spec.id}
              label={spec.isBillable ? `${spec.name}（可能计费）` : spec.name}
              control={
                <Checkbox
                  size="small"
                  checked={value.includes(spec.id)}
                  onChange={(_, on) => onChange(on ? [...value, spec.id] : value.filter(other => other !== spec.id))}
                />
              }
            />
          ))}
        </FieldGroup>
      ))}
    </Stack>
  );
}
