/*
 * Lets the user choose one or more team accounts and passes them to the caller in full.
 * `usePickerState` loads the accounts, merges in those given through `value` and holds the
 * selection as ids. `Picker` derives two lists from that: the filtered one to click on, and the
 * chosen accounts, which don't depend on the search. Both the cards and the side column change the
 * selection through the same `toggle`, which is blocked during saving.
 */
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { useEffect, useState } from 'react';
import { enterpriseApi } from '../../api';
import { sentenceOf } from '../data/errorTexts';
import { CheckIcon, MembersIcon } from '../icons';
import { activateOnEnterOrSpace } from '../input/activateOnEnterOrSpace';
import { listEntry } from '../input/listFocus';
import { cleanTokens, LoadFailure, RegionalLoading, radii, Spinner, toast, uiColors } from '../layout';
import { DialogButtons } from '../overlay/DialogButtons';
import { OverlayFrame } from '../overlay/OverlayFrame';
import { ChosenRow } from './ChosenRow';
import { MemberAvatar } from './MemberAvatar';
import { toggleChoice } from './memberPicking';
import {
  filterActiveMembers,
  memberSecondaryText,
  normalizeTeamMember,
  pickMembersInOrder,
  type RawTeamMember,
  type TeamMember,
  teamRoleLabel,
  uniqueIds,
} from './members';
import { PickerSearch } from './PickerSearch';
import { PickMark } from './PickMark';
import { useConfirmation } from './useConfirmation';
import { VirtualRows } from './VirtualRows';

interface MemberAccountPickerProps {
  open: boolean;
  title?: string;
  multiple?: boolean;
  /** What the second line of an account shows. */
  secondaryInfo?: 'account' | 'department';
  selectionHint?: string;
  /**
   * The accounts selected at the start. They also serve as a source of details for accounts that
   * the loader doesn't return.
   */
  value?: RawTeamMember[];
  /**
   * Must keep its identity between renders: a new function starts the loading again and resets
   * search and selection.
   */
  memberLoader?(): Promise<RawTeamMember[]>;
  /**
   * Decides what is listed. An account from `value` that fails this test isn't shown as a card but
   * stays selected.
   */
  isMemberSelectable?(member: RawTeamMember): boolean;
  onClose(): void;
  /** The dialog awaits this; the caller closes the dialog. */
  onConfirm(members: TeamMember[]): Promise<unknown>;
}

/** Picks sign-in accounts of the team. */
export function MemberAccountPicker({ open, ...props }: MemberAccountPickerProps) {
  // Mounted while `open` holds, so each opening loads the accounts afresh and forgets an
  // unconfirmed selection.
  return open && <Picker {...props} />;
}

/**
 * Defined outside the component so that the default loader is the same function on each render, as
 * the loading effect requires.
 */
const listMembers = async () => (await enterpriseApi.listMembers()).members ?? [];

function Picker({
  title = '选择团队成员账号',
  multiple = true,
  secondaryInfo = 'account',
  selectionHint,
  value = [],
  memberLoader = listMembers,
  isMemberSelectable = () => true,
  onClose,
  onConfirm,
}: Omit<MemberAccountPickerProps, 'open'>) {
  const { members, chosen, setChosen, search, setSearch, loading, failed, reload } = usePickerState(value, memberLoader);
  const { busy: saving, confirm } = useConfirmation('保存所选账号失败');

  // The search and the selectability test apply to this list alone.
  const listed = filterActiveMembers(members, search).filter(isMemberSelectable);
  // Taken from all members, not from `listed`, so a chosen account that the search hides is still
  // counted and confirmed.
  const pending = pickMembersInOrder(members, chosen) as TeamMember[];
  // Blocked during saving, since `pending` has already been handed over and a later click would
  // show a selection that differs from the one being saved.
  const toggle = (id: string) => !saving && setChosen(old => toggleChoice(old, id, multiple));

  return (
    <OverlayFrame
      title={title}
      subtitle={selectionHint ?? (multiple ? '支持多选，同一账号只能关联一个员工档案' : '请选择一个团队成员账号')}
      icon={<MembersIcon />}
      closeLabel="关闭账号选择"
      width="large"
      height={680}
      fullScreenBelow="md"
      flush
      busy={saving}
      onClose={onClose}
      footer={close => (
        <>
          <Typography sx={{ flex: 1 }} color="textSecondary">
            已选择 {pending.length} 个账号
          </Typography>
          <DialogButtons
            startIcon={saving ? <Spinner placement="inline" color="inherit" /> : <CheckIcon />}
            busy={saving}
            onCancel={close}
            onConfirm={() => confirm(() => onConfirm(pending))}
          >
            确认选择
          </DialogButtons>
        </>
      )}
    >
      <Box sx={{ flex: 1, minWidth: 0, display: 'flex', flexDirection: 'column', px: { xs: 2, sm: 3 }, pt: 2 }}>
        <PickerSearch
          autoFocus
          placeholder={secondaryInfo === 'department' ? '搜索成员姓名、手机号或部门' : '搜索成员姓名、手机号或账号 ID'}
          value={search}
          onChange={setSearch}
        />
        {loading ? (
          <RegionalLoading minHeight={280} />
        ) : listed.length ? (
          <VirtualRows
            role="group"
            aria-label="账号"
            items={listed}
            keyOf={member => member.userId}
            rowHeight={60}
            gap={8}
            sx={{ mt: 1.5 }}
          >
            {(member, isFirst) => (
              <AccountCard
                member={member}
                first={isFirst}
                picked={chosen.includes(member.userId)}
                multiple={multiple}
                secondary={memberSecondaryText(member, secondaryInfo)}
                onToggle={() => toggle(member.userId)}
              />
            )}
          </VirtualRows>
        ) : failed ? (
          <LoadFailure onReload={reload} />
        ) : (
          <Box sx={{ py: 8, textAlign: 'center' }}>
            <Typography sx={{ fontWeight: 600 }}>没有找到可用账号</Typography>
            <Typography color="textSecondary">请更换搜索条件，或先在团队成员中添加账号。</Typography>
          </Box>
        )}
      </Box>
      <ChosenAccounts members={pending} secondaryInfo={secondaryInfo} disabled={saving} onRemove={toggle} />
    </OverlayFrame>
  );
}

/** Loads the accounts and holds the selection and the search; it starts again when `value` names other accounts. */
function usePickerState(value: RawTeamMember[], memberLoader: () => Promise<RawTeamMember[]>) {
  // Starts with the given accounts, so their names can be shown before the loader has answered.
  const [members, setMembers] = useState<RawTeamMember[]>(value);
  const [chosen, setChosen] = useState<string[]>([]);
  const [search, setSearch] = useState('');
  const [loading, setLoading] = useState(true);
  const [failed, setFailed] = useState(false);
  const [attempt, setAttempt] = useState(0);
  // Joined text compares by contents, so a caller may pass a new array on each render. Accounts u1
  // and u2 give the same text each time, and the effect below rests.
  const valueIds = uniqueIds(value.map(member => member.userId)).join('\n');

  // Depends on the accounts in `value`, not on the array's identity.
  useEffect(() => {
    // Turned off by the cleanup, so an answer for an earlier `value` or loader is ignored, as is
    // one that arrives after closing.
    let current = true;
    setSearch('');
    setMembers(value);
    // The check is needed because splitting an empty string yields one empty id rather than an
    // empty list.
    setChosen(valueIds ? valueIds.split('\n') : []);
    setLoading(true);
    setFailed(false);
    const load = async () => {
      try {
        const loaded = (await memberLoader()).map(normalizeTeamMember);
        // Used to append only those given accounts that the loader didn't return. With u1 and u3
        // loaded and u1 and u2 given, the result is u1, u3, u2: the loaded version of u1 wins and
        // u2 remains available.
        const ids = new Set(loaded.map(member => member.userId));
        // Accounts chosen earlier stay, even if the server no longer lists them.
        if (current) setMembers([...loaded, ...value.filter(member => !ids.has(member.userId))]);
      } catch (failure) {
        if (!current) return;
        // The given accounts stay in `members`, so the failure notice takes the list's place only
        // when none of them can be listed.
        setFailed(true);
        toast.error(sentenceOf(failure, '团队成员加载失败'));
      } finally {
        // A run that was replaced must not end the loading state of its successor.
        if (current) setLoading(false);
      }
    };
    void load();
    return () => {
      current = false;
    };
  }, [valueIds, memberLoader, attempt]);

  // Retrying goes through the whole effect, so the search and the selection go back to their
  // starting values as well.
  return { members, chosen, setChosen, search, setSearch, loading, failed, reload: () => setAttempt(attempt + 1) };
}

interface ChosenAccountsProps {
  members: TeamMember[];
  secondaryInfo: 'account' | 'department';
  disabled: boolean;
  onRemove(userId: string): void;
}

/**
 * Hidden below the `md` breakpoint, where the count in the footer still tells how many accounts
 * are chosen.
 */
function ChosenAccounts({ members, secondaryInfo, disabled, onRemove }: ChosenAccountsProps) {
  return (
    <Box
      sx={{
        display: { xs: 'none', md: 'block' },
        width: 270,
        flexShrink: 0,
        overflowY: 'auto',
        p: 2,
        borderLeft: `1px solid ${uiColors.border}`,
        backgroundColor: cleanTokens.color.surfaceSubtle,
      }}
    >
      <Typography sx={{ fontWeight: 600, mb: 1 }}>已选择 {members.length} 个账号</Typography>
      {members.map(member => (
        <ChosenRow
          key={member.userId}
          name={member.displayName}
          text={memberSecondaryText(member, secondaryInfo)}
          avatar={<MemberAvatar name={member.displayName} url={member.avatarUrl} size={28} />}
          disabled={disabled}
          onRemove={() => onRemove(member.userId)}
        />
      ))}
      {!members.length && <Typography color="textSecondary">暂未选择账号</Typography>}
    </Box>
  );
}

/**
 * The role follows the mode: checkboxes for several accounts, radio buttons for one. The label
 * speaks of taking out a picked account only in multiple mode.
 */
function AccountCard({
  member,
  first,
  picked,
  multiple,
  secondary,
  onToggle,
}: {
  member: RawTeamMember;
  first: boolean;
  picked: boolean;
  multiple: boolean;
  secondary: string;
  onToggle(): void;
}) {
  // An unprocessed account may lack a name, and without the fallback the label would read
  // "undefined".
  const name = member.displayName ?? '';
  return (
    <Box
      role={multiple ? 'checkbox' : 'radio'}
      aria-checked={picked}
      aria-label={`${multiple && picked ? '取消选择' : '选择'}${name}`}
      {...listEntry(first)}
      onClick={onToggle}
      onKeyDown={activateOnEnterOrSpace}
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1.25,
        flexShrink: 0,
        px: 1,
        py: 1,
        cursor: 'pointer',
        border: `1px solid ${picked ? 'var(--qwui-action)' : uiColors.border}`,
        borderRadius: `${radii.panel}px`,
        backgroundColor: picked ? cleanTokens.color.brandSoft : cleanTokens.color.surface,
        '&:focus-visible': { outlineOffset: -2 },
      }}
    >
      <PickMark picked={picked} single={!multiple} />
      <MemberAvatar name={name} url={member.avatarUrl} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ display: 'flex', gap: 1, alignItems: 'baseline' }}>
          <Typography noWrap sx={{ fontWeight: 600 }}>
            {name}
          </Typography>
          {member.miniProgramBound && (
            <Typography variant="caption" color="success" sx={{ whiteSpace: 'nowrap' }}>
              已绑定小程序
            </Typography>
          )}
        </Box>
        <Typography variant="caption" color="textSecondary" component="div" noWrap title={secondary}>
          {secondary}
        </Typography>
      </Box>
      <Typography variant="caption" color="textSecondary" sx={{ whiteSpace: 'nowrap' }}>
        {member.role && teamRoleLabel(member)}
      </Typography>
    </Box>
  );
}
