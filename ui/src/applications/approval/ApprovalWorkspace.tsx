/*
 * Holds the section, leave tab, open template and designer tab, and hands them to a fully
 * controlled ApprovalManagementPage. The state lives here because the side navigation and the
 * header tabs, which sit outside that page, read and change the same values. The page's own
 * navigation and designer tabs are therefore switched off.
 */
import { useState } from 'react';
import { Box, DesktopApplicationWorkspace, guardFields, TabStrip } from '../../kit';
import { ApprovalManagementPage } from './ApprovalManagementPage';
import { type ApprovalSectionId, approvalSections, type DesignerTab, designerTabs, type LeaveTab, leaveTabs } from './approvalSections';

/** 审批管理: templates, records, stuck approvals and leave. */
export function ApprovalWorkspace({ canManage }: { canManage: boolean }) {
  const [activeSection, setActiveSection] = useState<ApprovalSectionId>('templates');
  const [leaveTab, setLeaveTab] = useState<LeaveTab>('types');
  const [editingTemplateId, setEditingTemplateId] = useState('');
  const [designerTab, setDesignerTab] = useState<DesignerTab>('template');

  // Clearing the template closes the designer, so choosing 审批模板 while editing leads back to the
  // list.
  function selectSection(id: string) {
    setActiveSection(id as ApprovalSectionId);
    setEditingTemplateId('');
  }

  // An open template takes precedence over the leave tabs; other sections get no header tabs. The
  // capture handler sees a click before the tab strip does, so `guardFields` can act before the
  // designer tab changes.
  const headerTabs = editingTemplateId ? (
    <Box key="designer" onClickCapture={guardFields}>
      <TabStrip
        data-approval-workspace-header-tabs="designer"
        label="审批模板编辑功能"
        tabs={designerTabs}
        value={designerTab}
        onChange={setDesignerTab}
      />
    </Box>
  ) : (
    activeSection === 'leave' && (
      <TabStrip data-approval-workspace-header-tabs="leave" label="假期管理功能" tabs={leaveTabs} value={leaveTab} onChange={setLeaveTab} />
    )
  );

  return (
    <DesktopApplicationWorkspace
      title="审批管理"
      navigationLabel="审批功能"
      showNavigationHeader={false}
      items={approvalSections}
      selectedId={activeSection}
      onSelect={selectSection}
      headerActions={headerTabs}
    >
      <ApprovalManagementPage
        canManage={canManage}
        showNavigation={false}
        showDesignerTabs={false}
        activeSection={activeSection}
        onSectionChange={setActiveSection}
        leaveTab={leaveTab}
        onLeaveTabChange={setLeaveTab}
        editingTemplateId={editingTemplateId}
        onEditingTemplateIdChange={setEditingTemplateId}
        designerTab={designerTab}
        onDesignerTabChange={setDesignerTab}
      />
    </DesktopApplicationWorkspace>
  );
}
