/*
 * Shows the list of archive subjects beside the details of the selected one, and lets managers add
 * or remove subjects. The list comes from useRecord, and the selection is derived from it on each
 * render instead of being stored. Adding and removing both go through showList, which puts the new
 * list on screen first and then asks for a reload. SubjectPane and AddSubjectDialog do the actual
 * work and report back through callbacks.
 */
import { useState } from 'react';
import { type ArchiveSubject, type EnterpriseSession, enterpriseApi } from '../../api';
import {
  AddIcon,
  Box,
  Button,
  brandColor,
  fontSizes,
  isTeamAdmin,
  LoadFailure,
  MasterDetail,
  ModulePage,
  oneLine,
  ownId,
  RegionalLoading,
  ToneChip,
  uiColors,
  useRecord,
  useRefresh,
} from '../../kit';
import { AddSubjectDialog } from './AddSubjectDialog';
import { EnterpriseIcon } from './icons';
import { SubjectPane } from './SubjectPane';

/** 企业档案: the team's own enterprise and the others that it deals with. */
export function EnterpriseArchiveApp({ session }: { session: EnterpriseSession }) {
  const list = useRecord('archive-subjects', session.enterpriseId, async () => (await enterpriseApi.listArchiveSubjects()).subjects, {
    failureText: '企业档案加载失败',
  });
  const refresh = useRefresh('archive-subjects');
  // Holds the user's wish, which may name a subject that is no longer in the list; what is really
  // shown is worked out below.
  const [chosen, setChosen] = useState<{ id: string; startsEditing?: boolean }>();
  const [adding, setAdding] = useState(false);
  const subjects = list.value ?? [];
  // Falls back to the primary subject when nothing is chosen or the chosen one has gone, so
  // removing a subject needs no reset of chosen. If the list has no primary either, selectedId
  // becomes the enterprise's own id.
  const selected = subjects.find(({ id }) => id === chosen?.id) ?? subjects.find(subject => subject.isPrimary);
  const selectedId = selected?.id ?? session.enterpriseId;
  // Covers adding subjects and editing those that are not primary. The primary one is stricter:
  // mayEdit asks for a platform administrator or the owner, so a team administrator can only read
  // it.
  const canManage = session.isPlatformAdmin || isTeamAdmin(session);

  // Update the list immediately, so that it is correct even if reloading it fails. Legal compliance has a list of its own.
  function showList(next: ArchiveSubject[]) {
    list.set(next);
    refresh();
  }
  // Filtering by id first keeps a subject that is already listed from appearing twice; it moves to
  // the end instead. A subject that was not filled opens in editing mode, a filled one opens for
  // reading.
  function showAdded(subject: ArchiveSubject, filled: boolean) {
    showList([...subjects.filter(({ id }) => id !== subject.id), subject]);
    setChosen({ id: subject.id, startsEditing: !filled });
    setAdding(false);
  }

  const add = canManage && (
    <Button variant="contained" startIcon={<AddIcon />} onClick={() => setAdding(true)}>
      添加企业
    </Button>
  );
  // A list in hand is tested before the error, so a failed reload does not take it off the screen.
  // The pane is keyed by subject, so switching mounts a new one and carries no state across.
  // Selecting the current entry again does nothing, which keeps its startsEditing mark.
  return (
    <ModulePage framed title="企业档案" description="企业信息、工商资料、股权关系与证照" actions={add}>
      {list.value ? (
        <MasterDetail<ArchiveSubject>
          label="企业列表"
          items={subjects}
          idOf={ownId}
          selectedId={selectedId}
          onSelect={id => id !== selectedId && setChosen({ id })}
          entry={subject => <ArchiveSubjectListItem subject={subject} selected={subject.id === selectedId} />}
        >
          <SubjectPane
            key={selectedId}
            subjectId={selectedId}
            startsEditing={chosen?.id === selectedId && chosen.startsEditing === true}
            mayEdit={({ isPrimary }) => (isPrimary ? session.isPlatformAdmin || session.member?.role === 'owner' : canManage)}
            onRemoved={() => showList(subjects.filter(({ id }) => id !== selectedId))}
          />
        </MasterDetail>
      ) : list.error ? (
        <LoadFailure description="请稍后重新加载" onReload={list.reload} />
      ) : (
        <RegionalLoading />
      )}
      {adding && <AddSubjectDialog quoteSubjectId={selectedId} onAdded={showAdded} onClose={() => setAdding(false)} />}
    </ModulePage>
  );
}

function ArchiveSubjectListItem({ subject, selected }: { subject: ArchiveSubject; selected: boolean }) {
  // Uses || so that an empty credit code also gives way to the short name, and an empty short name
  // to the fixed text.
  const secondLine = subject.unifiedSocialCreditCode || subject.shortName || '暂无信用代码';
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, minWidth: 0 }}>
      <EnterpriseIcon fontSize="small" sx={{ color: selected ? brandColor.main : uiColors.subtle }} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box title={subject.name} sx={{ ...oneLine, fontWeight: 600, color: selected ? brandColor.hover : undefined }}>
          {subject.name}
        </Box>
        <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between', gap: 0.5 }}>
          <Box title={secondLine} sx={{ ...oneLine, fontSize: fontSizes.caption, color: uiColors.muted }}>
            {secondLine}
          </Box>
          {subject.isPrimary && <ToneChip label="当前" tone="attention" sx={{ flexShrink: 0 }} />}
        </Box>
      </Box>
    </Box>
  );
}
