/*
 * Loads one enterprise's profile by id and shows its summary, its key facts and one of four tabbed
 * views. SubjectPane owns the record; LoadedPane owns the state that has to outlast a tab switch:
 * the chosen view, the draft being edited and the form as it stood before the edit. A profile
 * saved in ProfileView goes back through record.set and arrives again as the profile prop, from
 * which the stored form is derived anew. After a removal, onRemoved leaves the next step to the
 * parent.
 */
import { useState } from 'react';
import type { ArchiveProfileFields, ArchiveSubjectProfile } from '../../../../common/api/archive';
import { enterpriseApi } from '../../api';
import {
  Box,
  CommandButton,
  fontSizes,
  isEqual,
  oneLine,
  PersonnelTabs,
  panelRadius,
  RecordBody,
  Tab,
  Typography,
  uiColors,
  useRecord,
  useSave,
  useUnsavedEdits,
} from '../../kit';
import { ArchiveUpdateDialog } from './ArchiveUpdateDialog';
import { BusinessRegistryView } from './BusinessRegistryView';
import { ProfileView } from './ProfileView';
import { archiveSummaryText, toProfileForm } from './profileForm';

/**
 * The keys serve as tab values and, apart from profile, as the mode of BusinessRegistryView. Their
 * order is the order of the tabs.
 */
const views = { profile: '企业信息', 'external-profile': '工商资料', relations: '股权与关系', licenses: '证照' };
const line = `1px solid ${uiColors.border}`;

interface PaneProps {
  subjectId: string;
  startsEditing: boolean;
  mayEdit(profile: ArchiveSubjectProfile): boolean;
  onRemoved(): void;
}

/** One enterprise: its key facts above the profile and the registry views. */
export function SubjectPane(props: PaneProps) {
  // The response is unwrapped here, so the record holds the bare profile, the same shape that
  // onSaved hands to record.set.
  const record = useRecord('archive-profile', props.subjectId, async id => (await enterpriseApi.getArchiveSubjectProfile(id)).profile, {
    failureText: '企业档案加载失败',
  });
  return <RecordBody record={record}>{profile => <LoadedPane {...props} profile={profile} onSaved={record.set} />}</RecordBody>;
}

function LoadedPane({
  subjectId,
  profile,
  ...props
}: PaneProps & { profile: ArchiveSubjectProfile; onSaved(profile: ArchiveSubjectProfile): void }) {
  const canEdit = props.mayEdit(profile);
  // Derived on each render and not kept in state, so a newly saved or reloaded profile shows at
  // once, even while a draft is open.
  const stored = toProfileForm(profile);
  const [view, setView] = useState<keyof typeof views>('profile');
  // Kept here, so that switching to another view doesn't lose unsaved edits.
  const [edited, setEdited] = useState<ArchiveProfileFields | undefined>(props.startsEditing && canEdit ? stored : undefined);
  // A draft equal to the stored form doesn't count as unsaved, so opening the editor without
  // changing a value leaves nothing to protect.
  useUnsavedEdits(edited !== undefined && !isEqual(edited, stored), { staysOpen: true });
  const [opened, setOpened] = useState(stored);
  // While nothing is being edited, opened follows stored; once an edit starts it stands still and
  // keeps the form the edit began from. Setting state during render makes React render again at
  // once, and the isEqual check ends that after one extra pass.
  if (!edited && !isEqual(opened, stored)) setOpened(stored);
  const remove = useSave<void, object>([], () => enterpriseApi.deleteArchiveSubject(subjectId), {
    success: '企业已从档案列表移除',
    failure: '企业移除失败',
  });
  // An open edit is named first, even if the credit code is missing too. The code is read from
  // stored, so one that is typed but not yet saved doesn't lift the obstacle.
  const updateObstacle = edited
    ? '请先保存或取消正在编辑的企业信息'
    : stored.unifiedSocialCreditCode
      ? undefined
      : '请先在企业信息中填写统一社会信用代码';
  const removal = {
    label: '移除企业',
    danger: true,
    hidden: profile.isPrimary || !canEdit,
    ask: {
      title: '移除企业',
      message: `确认将“${profile.name}”从档案列表移除吗？其工商资料与证照将不再显示。`,
      note: '法务合规中属于它的合同、产权和案件会保留，但需要重新选择企业主体。',
      confirmText: '确认移除',
    },
    // The parent hears of the removal only once the call has succeeded. The outcome is returned in
    // both cases, so the command's caller can tell failure from success.
    async onClick() {
      const outcome = await remove.run();
      if (outcome.ok) props.onRemoved();
      return outcome;
    },
  };

  return (
    <Box
      sx={{
        display: 'grid',
        gridTemplateColumns: 'minmax(0, 1fr)',
        alignContent: 'start',
        gridAutoRows: 'max-content',
        gap: 1.5,
        height: '100%',
        overflowY: 'auto',
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'flex-start', gap: 1 }}>
        <Box sx={{ flex: 1, minWidth: 0, overflowWrap: 'anywhere' }}>
          <Typography variant="h2" component="h3">
            {stored.name}
          </Typography>
          <Typography variant="caption" color="textSecondary">
            {archiveSummaryText(edited ?? stored)}
          </Typography>
        </Box>
        <CommandButton command={removal} />
        {canEdit && <ArchiveUpdateDialog archiveSubjectId={subjectId} obstacle={updateObstacle} />}
      </Box>
      <Box
        sx={{
          display: 'grid',
          gridTemplateColumns: { md: '1.7fr 1fr 1fr 1fr' },
          border: line,
          borderRadius: panelRadius,
          backgroundColor: uiColors.surface,
        }}
      >
        <LabelValueCell label="统一社会信用代码" value={stored.unifiedSocialCreditCode} />
        <LabelValueCell label="法定代表人" value={stored.legalRepresentative} />
        <LabelValueCell label="成立日期" value={stored.establishDate} />
        <LabelValueCell label="登记状态" value={stored.registrationStatus} last />
      </Box>
      <PersonnelTabs aria-label="档案内容" value={view} onChange={(_, next) => setView(next)}>
        {Object.entries(views).map(([id, label]) => (
          <Tab key={id} value={id} label={label} />
        ))}
      </PersonnelTabs>
      {view === 'profile' ? (
        <ProfileView
          subjectId={subjectId}
          stored={stored}
          opened={opened}
          edited={edited}
          canEdit={canEdit}
          onEdit={setEdited}
          onSaved={props.onSaved}
        />
      ) : (
        <BusinessRegistryView archiveSubjectId={subjectId} mode={view} canEdit={canEdit} />
      )}
    </Box>
  );
}

function LabelValueCell({ label, value, last = false }: { label: string; value: string; last?: boolean }) {
  // Below md the cells are stacked and divided by bottom borders; from md on they stand in a row
  // and are divided by right borders. The last cell has neither, because the surrounding box
  // already draws the outer edge.
  return (
    <Box sx={{ minWidth: 0, px: 1.5, py: 1, ...(!last && { borderRight: { md: line }, borderBottom: { xs: line, md: 0 } }) }}>
      <Box sx={{ fontSize: fontSizes.caption, color: uiColors.subtle }}>{label}</Box>
      <Box title={value} sx={{ ...oneLine, fontWeight: 600 }}>
        {value || '未填写'}
      </Box>
    </Box>
  );
}
