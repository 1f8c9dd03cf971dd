/*
 * Shows one approval section at a time, or the template designer in its place while a template id
 * is set. The section and tab values pass through `useControlled`, so the same page works under a
 * caller that holds them and on its own. Buttons in the page head act on the panel below through
 * refs, while the exceptions panel reports its pending count upwards for the description. With
 * `showNavigation` off, the head drops its own tabs and takes the shorter texts of the section.
 */
import { useRef, useState } from 'react';
import { AddIcon, Button, DownloadIcon, ModulePage, TabStrip } from '../../kit';
import { type ApprovalSectionId, approvalSections, type DesignerTab, type LeaveTab, leaveTabs } from './approvalSections';
import { ApprovalTemplateDesigner } from './designer/ApprovalTemplateDesigner';
import { LeaveBalancesPanel } from './leave/LeaveBalancesPanel';
import { LeaveTypesPanel } from './leave/LeaveTypesPanel';
import { ApprovalExceptionsPanel } from './records/ApprovalExceptionsPanel';
import { ApprovalHistoryPanel } from './records/ApprovalHistoryPanel';
import { ApprovalTemplateAdministration } from './templates/ApprovalTemplateAdministration';
import { useControlled } from './useControlled';

/** Section, leave tab, template id and designer tab are controlled when the caller passes them; otherwise the page holds them. */
interface ApprovalManagementPageProps {
  canManage?: boolean;
  showNavigation?: boolean;
  /**
   * Falls back to `showNavigation` when left out, so an explicit false hides the designer's tabs
   * even on a page that shows its navigation.
   */
  showDesignerTabs?: boolean;
  activeSection?: ApprovalSectionId;
  onSectionChange?(id: ApprovalSectionId): void;
  leaveTab?: LeaveTab;
  onLeaveTabChange?(tab: LeaveTab): void;
  /**
   * The empty string means that no template is open.
   */
  editingTemplateId?: string;
  onEditingTemplateIdChange?(id: string): void;
  designerTab?: DesignerTab;
  onDesignerTabChange?(tab: DesignerTab): void;
}

export function ApprovalManagementPage({ canManage = false, showNavigation = true, ...props }: ApprovalManagementPageProps) {
  const [activeSection, setActiveSection] = useControlled(props.activeSection, props.onSectionChange, 'templates');
  const [leaveTab, setLeaveTab] = useControlled(props.leaveTab, props.onLeaveTabChange, 'types');
  const [templateId, setTemplateId] = useControlled(props.editingTemplateId, props.onEditingTemplateIdChange, '');
  const [designerTab, setDesignerTab] = useControlled(props.designerTab, props.onDesignerTabChange, 'template');
  const [pendingCount, setPendingCount] = useState(0);
  // These handles are null while their panel is not mounted, hence the optional calls in the
  // buttons. The conditions around a button match those of its panel.
  const templates = useRef<{ openLibrary(): void }>(null);
  const records = useRef<{ openExport(): void }>(null);
  const leaveTypes = useRef<{ openCreate(): void }>(null);
  // An id that matches no section falls back to the first one, so the code below can rely on
  // `section` being a listed id.
  const { id: section, label, description, page } = approvalSections.find(({ id }) => id === activeSection) ?? approvalSections[0];

  // The designer takes over only in the templates section. Hooks must stay above this return: one
  // placed below it would be skipped while a template is open, which breaks React's hook order.
  if (section === 'templates' && templateId)
    return (
      <ApprovalTemplateDesigner
        templateId={templateId}
        canManage={canManage}
        onBack={() => setTemplateId('')}
        activeTab={designerTab}
        onActiveTabChange={setDesignerTab}
        showTabs={props.showDesignerTabs ?? showNavigation}
      />
    );

  // Resets the tab first, as the designer may last have been left on another one, such as the
  // rules.
  function edit(id: string) {
    setDesignerTab('template');
    setTemplateId(id);
  }
  // Clears the template as well; otherwise coming back to the templates section would reopen the
  // designer instead of the list.
  function selectSection(id: ApprovalSectionId) {
    setActiveSection(id);
    setTemplateId('');
  }

  const head = showNavigation
    ? {
        title: page[0],
        description: section === 'exceptions' ? `${page[1]} · 待处理异常${pendingCount}条` : page[1],
        tabs: <TabStrip label="审批管理功能" tabs={approvalSections} value={section} onChange={selectSection} />,
      }
    : { title: label, description };
  const actions = (
    <>
      {section === 'templates' && canManage && (
        <Button variant="contained" startIcon={<AddIcon />} onClick={() => templates.current?.openLibrary()}>
          添加模板
        </Button>
      )}
      {section === 'records' && (
        <Button variant="contained" startIcon={<DownloadIcon />} onClick={() => records.current?.openExport()}>
          导出单据
        </Button>
      )}
      {section === 'leave' && showNavigation && <TabStrip label="假期管理" tabs={leaveTabs} value={leaveTab} onChange={setLeaveTab} />}
      {section === 'leave' && leaveTab === 'types' && canManage && (
        <Button variant="contained" startIcon={<AddIcon />} onClick={() => leaveTypes.current?.openCreate()}>
          添加类型
        </Button>
      )}
    </>
  );

  return (
    <ModulePage data-personnel-module="审批管理" data-approval-management="" {...head} actions={actions}>
      {section === 'templates' && <ApprovalTemplateAdministration ref={templates} canManage={canManage} onEdit={edit} />}
      {section === 'records' && <ApprovalHistoryPanel ref={records} />}
      {section === 'exceptions' && <ApprovalExceptionsPanel canManage={canManage} onPendingCountChange={setPendingCount} />}
      {section === 'leave' && leaveTab === 'types' && <LeaveTypesPanel ref={leaveTypes} canManage={canManage} />}
      {section === 'leave' && leaveTab === 'balances' && <LeaveBalancesPanel canManage={canManage} />}
    </ModulePage>
  );
}
