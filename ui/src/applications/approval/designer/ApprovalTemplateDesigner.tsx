/*
 * Loads a template with the leave types and lets the user edit its form, rules and flow. The outer
 * component handles loading and failure; the inner one mounts only with data and owns the selected
 * field, the flow dialog and the working copy from `useTemplateDraft`. The tabs and the dialog
 * send partial changes to the same `edit`, so one save or publish covers them all.
 */
import { useState } from 'react';
import type { ApprovalTemplateDraft, HrLeaveType } from '../../../../../common/api/approval';
import { enterpriseApi } from '../../../api';
import {
  BackIcon,
  Box,
  Button,
  EmptyState,
  guardFields,
  PersonnelContent,
  PersonnelPage,
  PersonnelPageHeader,
  RegionalLoading,
  Spinner,
  TabStrip,
  ToneChip,
  useRecord,
  useUnsavedEdits,
} from '../../../kit';
import { type DesignerTab, designerTabs } from '../approvalSections';
import { ApprovalFlowDialog } from '../flow/ApprovalFlowDialog';
import { row } from '../look';
import { useControlled } from '../useControlled';
import { ApprovalFormPanes } from './ApprovalFormPanes';
import { ApprovalRuleSettings } from './ApprovalRuleSettings';
import { useTemplateDraft } from './useTemplateDraft';

interface DesignerProps {
  templateId: string;
  canManage: boolean;
  onBack(): void;
  /**
   * Called only after the server has accepted the publication and its answer has become the stored
   * draft.
   */
  onPublished?(): void;
  activeTab?: DesignerTab;
  onActiveTabChange?(tab: DesignerTab): void;
  /**
   * Hides only the tab strip; `activeTab` still decides which content is shown.
   */
  showTabs?: boolean;
}

/**
 * The two requests run side by side, and if either fails the whole load fails.
 */
async function load(templateId: string) {
  const [{ template }, { leaveTypes }] = await Promise.all([
    enterpriseApi.getApprovalTemplateDraft(templateId),
    enterpriseApi.listHrLeaveTypes(false),
  ]);
  return { template, leaveTypes };
}

/** Edits one template: its form, its rules and its flow. */
export function ApprovalTemplateDesigner(props: DesignerProps) {
  const { value, error } = useRecord('approval-template-draft', props.templateId, load, { failureText: '加载审批模板失败' });
  // The hook reads the loaded template only when it mounts. The key therefore forces a fresh mount
  // for another template; without it the previous working copy and selection would stay. A value
  // is also checked before the error, so the error screen appears only when there is nothing to
  // edit.
  if (value) return <LoadedDesigner key={props.templateId} {...props} {...value} />;
  if (error === undefined) return <RegionalLoading minHeight="100%" />;
  const back = (
    <Button variant="contained" onClick={props.onBack}>
      返回模板列表
    </Button>
  );
  return <EmptyState title="审批模板不可用" description="模板可能已删除或当前账号无权查看" action={back} />;
}

function LoadedDesigner(props: DesignerProps & { template: ApprovalTemplateDraft; leaveTypes: HrLeaveType[] }) {
  const { canManage, showTabs = true } = props;
  const { stored, draft, dirty, saving, publishing, edit, save, publish } = useTemplateDraft(props.template, props.onPublished);
  const [tab, setTab] = useControlled(props.activeTab, props.onActiveTabChange, 'template');
  // Starts at the first field, or with no selection for an empty form. It lives here rather than
  // in the panes, which unmount on a tab change, so the selection survives switching tabs.
  const [selectedId, setSelectedId] = useState(draft.form.fields[0]?.id ?? '');
  const [flowOpen, setFlowOpen] = useState(false);
  const leave = useUnsavedEdits(dirty && { message: '模板还有未保存的修改，离开后将会丢失。' });

  // The hook reports `saving` as false during a publication, even while that stores the draft, so
  // only one button shows a spinner. Both states disable the buttons.
  const busy = saving || publishing;
  const spinner = <Spinner placement="inline" color="inherit" />;
  const state = (
    <Box component="span" sx={row}>
      {dirty ? <ToneChip label="未保存" tone="warning" /> : <ToneChip label="已保存" tone="success" />}
      {!!stored.publishedVersionNo && <ToneChip label={`已发布 V${stored.publishedVersionNo}`} tone="info" />}
      <span>草稿修订 {stored.draftRevision}</span>
    </Box>
  );
  // Saving needs unsaved edits, but publishing doesn't, since a draft that is already stored can
  // be published. `guardFields` is attached in the capture phase and so runs before the clicked
  // tab or button. Going back passes through `leave` instead.
  const actions = (
    <>
      {showTabs && (
        <Box onClickCapture={guardFields}>
          <TabStrip label="审批模板编辑功能" tabs={designerTabs} value={tab} onChange={setTab} />
        </Box>
      )}
      <Button color="inherit" startIcon={<BackIcon />} disabled={busy} onClick={() => leave(props.onBack)}>
        返回模板列表
      </Button>
      {canManage && (
        <Box onClickCapture={guardFields} sx={{ display: 'contents' }}>
          <Button variant="outlined" startIcon={saving && spinner} disabled={busy || !dirty} onClick={save}>
            保存
          </Button>
          <Button variant="contained" startIcon={publishing && spinner} disabled={busy} onClick={publish}>
            发布
          </Button>
        </Box>
      )}
    </>
  );

  return (
    <PersonnelPage>
      <PersonnelPageHeader heading="h2" title={draft.name} description={state} actions={actions} />
      <PersonnelContent style={{ containerType: 'size', pt: { xs: 0.5, sm: 0.5 } }}>
        {tab === 'records' && <EmptyState title="暂无申请记录" description="该模板产生的历史审批单据将在审批记录模块统一查看和导出" />}
        {tab === 'template' && (
          <ApprovalFormPanes
            draft={draft}
            leaveTypes={props.leaveTypes}
            canAdd={canManage}
            selectedId={selectedId}
            onSelect={setSelectedId}
            onChange={edit}
          />
        )}
        {tab === 'rules' && (
          <ApprovalRuleSettings rules={draft.rules} onChange={rules => edit({ rules })} onOpenFlow={() => setFlowOpen(true)} />
        )}
      </PersonnelContent>
      {flowOpen && (
        <ApprovalFlowDialog
          templateName={draft.name}
          flow={draft.flow}
          fields={draft.form.fields}
          readOnly={!canManage}
          onApply={flow => edit({ flow })}
          onClose={() => setFlowOpen(false)}
        />
      )}
    </PersonnelPage>
  );
}
