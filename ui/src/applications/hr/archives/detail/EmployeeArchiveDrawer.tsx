/*
 * Lets any component under the provider open an employee's archive in a side drawer without
 * rendering the drawer itself. The provider keeps one request in state: the hook's open function
 * fills it, which mounts the detail drawer, and closing clears it. The mounted drawer loads the
 * archive by id, then shows a header card above one of the tabs from a shared table. If the caller
 * both allows editing and supplies a handler, a footer button closes the drawer and passes the
 * archive id back to that caller.
 */
import { createContext, type ReactNode, useContext, useMemo, useState } from 'react';
import { cloneArchivePayload, type HrEmployeeArchive } from '../../../../../../common/api/hr';
import { enterpriseApi } from '../../../../api';
import {
  Avatar,
  Box,
  Button,
  brandColor,
  cleanTokens,
  codeTable,
  drawerWidths,
  EditIcon,
  isHrFeatureEnabled,
  MemberIcon,
  Paper,
  PersonnelTabs,
  RegionalLoading,
  SideDrawer,
  Tab,
  ToneChip,
  Typography,
  useRecord,
} from '../../../../kit';
import { BadgeIcon, SchoolIcon, WorkIcon } from '../../icons';
import { fieldText, HR_ARCHIVE_BASE_FIELDS } from '../model/archiveFields';
import { departmentText, educationLevelText, joinFilled } from '../model/archiveTexts';
import { ArchiveBaseInfoTab, ArchiveEducationTab, ArchiveEmploymentTab, ArchiveWorkExperienceTab } from './detailTabs';

/**
 * Both members are needed for the edit button; with just one of them the drawer is read-only.
 */
interface DrawerOptions {
  canEdit?: boolean;
  onEdit?(archiveId: string): void;
}

interface ArchiveDrawer {
  openEmployeeArchive(archiveId: string, options?: DrawerOptions): void;
  closeEmployeeArchive(): void;
}

/**
 * The default functions do nothing, so a component outside the provider can call them without an
 * error, but no drawer opens.
 */
const Context = createContext<ArchiveDrawer>({ openEmployeeArchive() {}, closeEmployeeArchive() {} });
export const useEmployeeArchiveDrawer = () => useContext(Context);

/** Provides the archive drawer that all HR pages share. */
export function EmployeeArchiveDrawerProvider({ children }: { children: ReactNode }) {
  // Undefined means closed. A second open call replaces the request, so at most one drawer is
  // mounted.
  const [request, setRequest] = useState<DrawerOptions & { archiveId: string }>();
  // Built once, as the state setter keeps its identity between renders. Components that use the
  // context are therefore not re-rendered by it when a drawer opens or closes.
  const drawer = useMemo<ArchiveDrawer>(
    () => ({
      // `archiveId` follows the spread so that nothing in `options` can replace it.
      openEmployeeArchive: (archiveId, options) => setRequest({ ...options, archiveId }),
      closeEmployeeArchive: () => setRequest(undefined),
    }),
    [],
  );
  // Closes the drawer before calling the handler. `request` in this closure still holds the value
  // from its own render, so clearing the state does not lose the handler.
  const edit = (archiveId: string) => {
    setRequest(undefined);
    request?.onEdit?.(archiveId);
  };
  // The key remounts the drawer when another archive is requested while one is open, which returns
  // it to the first tab.
  return (
    <Context value={drawer}>
      {children}
      {request && (
        <EmployeeArchiveDetailDrawer
          key={request.archiveId}
          archiveId={request.archiveId}
          onEdit={request.canEdit && request.onEdit ? edit : undefined}
          onClose={drawer.closeEmployeeArchive}
        />
      )}
    </Context>
  );
}

const tabs = [
  { label: '基础信息', Icon: MemberIcon, Content: ArchiveBaseInfoTab },
  { label: '在职信息', Icon: BadgeIcon, Content: ArchiveEmploymentTab },
  { label: '教育经历', Icon: SchoolIcon, Content: ArchiveEducationTab },
  { label: '工作经历', Icon: WorkIcon, Content: ArchiveWorkExperienceTab },
];

/**
 * `id` and `tags` are laid over the cloned payload from the response itself; absent tags become an
 * empty list.
 */
async function readArchive(id: string): Promise<HrEmployeeArchive> {
  const { archive } = await enterpriseApi.getHrEmployeeArchive(id);
  return { ...cloneArchivePayload(archive), id: archive.id, tags: archive.tags ?? [] };
}

function EmployeeArchiveDetailDrawer({ archiveId, onEdit, onClose }: { archiveId: string; onEdit?(id: string): void; onClose(): void }) {
  const { value: archive, loading } = useRecord('hr-archive-detail', archiveId || undefined, readArchive, {
    failureText: '加载员工档案失败',
  });
  const [tab, setTab] = useState(0);
  const { label, Content } = tabs[tab];
  // Falsy until the archive has loaded, so the button cannot pass on an id that was never read.
  const footer = archive && onEdit && (
    <Box sx={{ textAlign: 'right' }}>
      <Button variant="contained" startIcon={<EditIcon />} onClick={() => onEdit(archive.id)}>
        编辑资料
      </Button>
    </Box>
  );
  return (
    <SideDrawer open title="员工档案" width={drawerWidths.wide} footer={footer} onClose={onClose}>
      {loading && <RegionalLoading minHeight={320} />}
      {archive && (
        <>
          <HeaderCard archive={archive} />
          <PersonnelTabs aria-label="档案内容" value={tab} onChange={(_, next) => setTab(next)} style={{ my: 1.5 }}>
            {tabs.map(entry => (
              <Tab key={entry.label} label={entry.label} icon={<entry.Icon />} iconPosition="start" />
            ))}
          </PersonnelTabs>
          <Box role="tabpanel" aria-label={label} sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 2 }}>
            <Content archive={archive} />
          </Box>
        </>
      )}
    </SideDrawer>
  );
}

const employmentStatuses = codeTable({ active: ['在职'], intern: ['实习', 'warning'], resigned: ['离职'] });

function HeaderCard({ archive: { base, employment, educations } }: { archive: HrEmployeeArchive }) {
  // A name of spaces alone counts as empty, giving a dash as the name and "?" in the avatar.
  // Spreading the string splits it by code point, so a rare character stored as a surrogate pair
  // is not cut in half.
  const name = base.realName?.trim() ?? '';
  const job = joinFilled([isHrFeatureEnabled('department') && departmentText(employment), employment.positionName, employment.jobLevel]);
  const gender = fieldText(base, HR_ARCHIVE_BASE_FIELDS, 'gender');
  const hired = employment.hireDate && `入职 ${employment.hireDate}`;
  const facts = joinFilled([base.mobile, gender, educationLevelText(educations), hired], '\u3000·\u3000');
  return (
    <Paper variant="outlined" sx={{ display: 'flex', alignItems: 'center', gap: 2, p: 2 }}>
      <Avatar
        variant="rounded"
        src={base.avatarUrl || undefined}
        alt=""
        sx={{ width: 76, height: 76, fontSize: 30, color: brandColor.main, backgroundColor: cleanTokens.color.brandSoft }}
      >
        {[...name][0] ?? '?'}
      </Avatar>
      <Box sx={{ display: 'grid', gap: 0.25, minWidth: 0, overflowWrap: 'anywhere' }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
          <Typography variant="h6" component="p">
            {name || '—'}
          </Typography>
          <ToneChip table={employmentStatuses} code={employment.employmentStatus} />
        </Box>
        <Typography>{job || '暂未设置任职信息'}</Typography>
        <Typography variant="caption" color="textSecondary">
          {facts || '暂无补充资料'}
        </Typography>
      </Box>
    </Paper>
  );
}
