import { type ReactNode, useEffect, useState } from 'react';
import type { HrEmployeeArchivePayload } from '../../../../../common/api/hr';
import { enterpriseApi } from '../../../api';
import { CenteredLoading, useLatest, useRecord } from '../../../kit';
import { ArchiveListPage, useArchiveLedger } from './ArchiveListPage';
import { DraftsBoxPage } from './DraftsBoxPage';
import { useEmployeeArchiveDrawer } from './detail/EmployeeArchiveDrawer';
import { EmployeeLifecycleTaskPage } from './EmployeeLifecycleTaskPage';
import { EmployeeArchiveEditor, type EmployeeArchiveEditorProps } from './editor/EmployeeArchiveEditor';
import { IntakeView } from './intake/IntakeView';

/** Wraps what follows a save: it is left out if the user has opened another view while the save ran. */
function useWhileShown<View>(view: View) {
  const shown = useLatest(view);
  return (next: () => void) => () => {
    if (shown.current === view) next();
  };
}

/** The stored archives: their list, the to-dos, and the editor for one of them. */
export function PersonnelRecordsPage({ canManage, navigation }: { canManage: boolean; navigation: ReactNode }) {
  const [view, setView] = useState<'list' | 'tasks' | { archiveId: string }>('list');
  // Held here, so that the list keeps its filters and page while the editor is open.
  const ledger = useArchiveLedger();
  const { openEmployeeArchive } = useEmployeeArchiveDrawer();
  const whileShown = useWhileShown(view);
  const toList = () => setView('list');
  const onEditArchive = (archiveId: string) => setView({ archiveId });
  const archiveActions = {
    canManage,
    onEditArchive,
    onOpenArchive: (archiveId: string) => openEmployeeArchive(archiveId, { canEdit: canManage, onEdit: onEditArchive }),
  };

  if (view === 'list')
    return <ArchiveListPage {...archiveActions} ledger={ledger} navigation={navigation} onOpenTasks={() => setView('tasks')} />;
  if (view === 'tasks') return <EmployeeLifecycleTaskPage {...archiveActions} onBack={toList} />;
  return (
    <LoadedEditor
      id={view.archiveId}
      load={async id => ({ archiveId: id, initialPayload: (await enterpriseApi.getHrEmployeeArchive(id)).archive })}
      onLoadFailed={toList}
      canManage={canManage}
      onReturnToArchiveManagement={toList}
      onDone={whileShown(toList)}
    />
  );
}

/** Archive entry: the intake, the editor for its result, and the drafts box. */
export function ArchiveEntryPage({ canManage, onExitEntry }: { canManage: boolean; onExitEntry(): void }) {
  const [view, setView] = useState<'intake' | 'drafts' | { payload: HrEmployeeArchivePayload } | { draftId: string }>('intake');
  const whileShown = useWhileShown(view);
  const toDrafts = () => setView('drafts');
  // A member without any other menu stays in this module, which then starts over.
  const leave = () => {
    setView('intake');
    onExitEntry();
  };
  const editor = { canManage, onReturnToArchiveManagement: leave, onDone: whileShown(leave), onOpenDrafts: whileShown(toDrafts) };

  if (view === 'intake') return <IntakeView onRead={payload => setView({ payload })} />;
  if (view === 'drafts')
    return <DraftsBoxPage canManage={canManage} onContinue={draftId => setView({ draftId })} onBack={() => setView('intake')} />;
  if ('payload' in view) return <EmployeeArchiveEditor {...editor} initialPayload={view.payload} />;
  return <LoadedEditor {...editor} id={view.draftId} load={id => enterpriseApi.getHrEmployeeArchiveDraft(id)} onLoadFailed={toDrafts} />;
}

type EditorStart = Pick<EmployeeArchiveEditorProps, 'archiveId' | 'initialPayload' | 'draft'>;

/** Loads an archive or a draft, then shows the editor for it. */
function LoadedEditor({
  id,
  load,
  onLoadFailed,
  ...editor
}: EmployeeArchiveEditorProps & { id: string; load(id: string): Promise<EditorStart>; onLoadFailed(): void }) {
  const { value, error } = useRecord('hr-editor-start', id, load, { failureText: '加载员工档案失败' });
  const leave = useLatest(onLoadFailed);
  useEffect(() => {
    if (error !== undefined) leave.current();
  }, [error, leave]);
  return value ? <EmployeeArchiveEditor {...editor} {...value} /> : <CenteredLoading label="正在加载员工档案…" minHeight={420} />;
}
