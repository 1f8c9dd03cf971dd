/*
 * Edits an audience that the caller owns, and shows at once whom it admits. Changes leave as
 * patches through `onChange`, and the member list is worked out again from the new `value`, so it
 * follows edits that are not saved yet. The department and member choices appear only in
 * restricted mode. Both the choices and the list need `options`; without them only the mode can be
 * changed and a notice offers to reload.
 */
import { useCallback, useState } from 'react';
import { type ApplicationAudience, type ApplicationAudienceOptions, membersWithAccess } from '../../../../../common/api/apps';
import {
  Box,
  Button,
  Chip,
  CloseIcon,
  DepartmentPickerDialog,
  departmentPath,
  FormControlLabel,
  IconButton,
  MemberAccountPicker,
  MemberAvatar,
  NoticeAlert,
  Radio,
  RadioGroup,
  SearchField,
  Stack,
} from '../../../kit';
import { borderedLook, captionLook, RetryNotice, rowLook, Titled } from '../settingsControls';

/**
 * The inner parts require `options`. The exported editor makes it optional and renders them only
 * once it is there, so they need no check of their own.
 */
interface AudienceProps {
  value: ApplicationAudience;
  options: ApplicationAudienceOptions;
  /**
   * The patch is merged by the caller; fields left out of it must keep their value.
   */
  onChange(patch: Partial<ApplicationAudience>): void;
}

/** Edits who may use an application, and lists the members who have access as a result. */
export function ApplicationAudienceEditor({
  options,
  onReload,
  ...props
}: Omit<AudienceProps, 'options'> & { options?: ApplicationAudienceOptions; onReload(): void }) {
  // `options` is taken out of `props` so that it can be passed on separately after the check has
  // narrowed it to a present value.
  const { value, onChange } = props;
  // Switching the mode sends the mode alone. Chosen departments and members stay in `value`, so
  // going to "all" and back brings the earlier choice up again.
  return (
    <Stack spacing={1}>
      <b>成员可见范围</b>
      <RadioGroup
        row
        aria-label="成员可见范围"
        value={value.visibilityMode}
        onChange={(_, mode) => onChange({ visibilityMode: mode === 'all' ? 'all' : 'restricted' })}
      >
        <FormControlLabel value="all" label="团队内公开（全员可见）" control={<Radio />} />
        <FormControlLabel value="restricted" label="部分成员可见" control={<Radio />} />
      </RadioGroup>
      {options && value.visibilityMode === 'restricted' && <Choices {...props} options={options} />}
      {options ? (
        <AdmittedMembers {...props} options={options} />
      ) : (
        <RetryNotice severity="warning" onRetry={onReload}>
          成员和部门数据暂不可用，请重新加载。
        </RetryNotice>
      )}
    </Stack>
  );
}

/**
 * The controls for restricted mode: two pickers, the chosen departments as chips, and a warning
 * while both lists are empty. Members chosen one by one have no chips here; they are removed in
 * the list of admitted members.
 */
function Choices({ value: { visibleDepartmentIds, visibleUserIds }, options, onChange }: AudienceProps) {
  // One state serves both pickers, so they cannot be open together.
  const [picker, setPicker] = useState<'departments' | 'members'>();
  // The pickers expect an asynchronous loader, but the data is already here. `useCallback` keeps
  // the function identical until `options` changes, so a re-render alone does not look like a new
  // source.
  const departmentLoader = useCallback(async () => options.departments, [options]);
  const memberLoader = useCallback(async () => options.members, [options]);
  const close = () => setPicker(undefined);
  // A confirmed pick replaces the whole list of its kind and leaves the other list alone. It is
  // async only to hand the pickers a promise; the dialog closes right after the change.
  const confirmPick = async (patch: Partial<ApplicationAudience>) => {
    onChange(patch);
    close();
  };
  // Joins the names along the department's path, so a department "East" under "Sales" reads "Sales
  // / East" and departments of the same name can be told apart.
  const pathOf = (id: string) =>
    departmentPath(options.departments, id)
      .map(({ name }) => name)
      .join(' / ');
  // The department picker works with ids, but the member picker works with member objects. User
  // ids are therefore looked up in `options.members` on the way in and mapped back to ids on
  // confirmation.
  return (
    <>
      <Stack direction="row" spacing={1}>
        <Button variant="outlined" onClick={() => setPicker('departments')}>
          添加部门
        </Button>
        <Button variant="outlined" onClick={() => setPicker('members')}>
          添加成员
        </Button>
      </Stack>
      {visibleDepartmentIds.length > 0 && (
        <>
          <Box sx={captionLook}>包含该部门及全部子部门的成员。</Box>
          <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 1, maxHeight: 120, overflowY: 'auto' }}>
            {visibleDepartmentIds.map(id => (
              <Chip
                key={id}
                size="small"
                label={pathOf(id)}
                title={pathOf(id)}
                onDelete={() => onChange({ visibleDepartmentIds: visibleDepartmentIds.filter(other => other !== id) })}
              />
            ))}
          </Box>
        </>
      )}
      {visibleDepartmentIds.length + visibleUserIds.length === 0 && (
        <NoticeAlert severity="warning" colorMode="semantic">
          至少选择一个部门或成员，才能保存部分成员可见。
        </NoticeAlert>
      )}
      <DepartmentPickerDialog
        open={picker === 'departments'}
        multiple
        title="选择可见部门"
        selectionHint="包含所选部门及全部子部门的成员"
        idList={visibleDepartmentIds}
        departmentLoader={departmentLoader}
        onConfirm={ids => confirmPick({ visibleDepartmentIds: ids })}
        onClose={close}
      />
      <MemberAccountPicker
        open={picker === 'members'}
        multiple
        title="选择可见成员"
        secondaryInfo="department"
        selectionHint="可多选，确认后加入应用可见范围"
        value={options.members.filter(({ userId }) => visibleUserIds.includes(userId))}
        memberLoader={memberLoader}
        onConfirm={members => confirmPick({ visibleUserIds: members.map(({ userId }) => userId) })}
        onClose={close}
      />
    </>
  );
}

/**
 * Lists who gets in under the current audience, in both modes. The reason beside a member is shown
 * only in restricted mode, since in public mode nobody is admitted individually.
 */
function AdmittedMembers({ value, options, onChange }: AudienceProps) {
  const [search, setSearch] = useState('');
  const admitted = membersWithAccess(options, value);
  // Name and department names are joined by spaces and searched as one lower-case text. "li sales"
  // thus finds Li in Sales, because the match may run across the joint. An empty search keeps
  // everyone.
  const found = admitted.filter(({ displayName, departmentNames }) =>
    [displayName, ...departmentNames].join(' ').toLowerCase().includes(search.toLowerCase()),
  );
  // An individual grant takes precedence over a department one: a member who has both gets the
  // remove button. The button removes only the individual grant and does not touch the chosen
  // departments.
  const reason = (userId: string, name: string) =>
    value.visibleUserIds.includes(userId) ? (
      <IconButton
        size="small"
        title="移除单独授权"
        aria-label={`移除${name}的单独授权`}
        onClick={() => onChange({ visibleUserIds: value.visibleUserIds.filter(other => other !== userId) })}
      >
        <CloseIcon fontSize="small" />
      </IconButton>
    ) : (
      <Box sx={captionLook}>部门授权</Box>
    );
  // The search field appears from seven members on, and stays while it holds text. If removing a
  // grant takes the count from 7 to 6 during a search, the field must remain, or the list would
  // stay filtered with no way to clear it. The heading counts all admitted members, not just those
  // found.
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between' }}>
        <b>有权限的成员（{admitted.length}）</b>
        {(admitted.length > 6 || search) && (
          <SearchField apply="typing" value={search} onSearch={setSearch} placeholder="搜索姓名或组织、部门" />
        )}
      </Box>
      <Box
        role="region"
        aria-label="有权限的成员清单"
        tabIndex={0}
        sx={{ ...borderedLook, maxHeight: 'min(320px, 42vh)', overflowY: 'auto' }}
      >
        {found.map(({ userId, displayName, avatarUrl, departmentNames }) => (
          <Box key={userId} sx={{ ...rowLook, py: 0.75 }}>
            <MemberAvatar name={displayName} url={avatarUrl} />
            <Titled title={displayName}>{departmentNames.join('、') || '未加入部门'}</Titled>
            {value.visibilityMode === 'restricted' && reason(userId, displayName)}
          </Box>
        ))}
        {found.length === 0 && <Box sx={{ ...rowLook, ...captionLook }}>{search ? '没有匹配的成员' : '暂无有权限的成员'}</Box>}
      </Box>
    </>
  );
}
