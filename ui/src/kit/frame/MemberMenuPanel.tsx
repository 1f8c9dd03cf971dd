/*
 * Shows the members that may use an application and lets a manager add, edit and remove them. One
 * load supplies the rows, the menu labels and the set of listed users. The dialog works on a copy
 * of a member's fields and calls the load again to read the stored version. Saving and removing go
 * through the callbacks of the application, under the same name as the list. A texts object, made
 * of defaults and overrides, reaches the list, the confirmation and the dialog.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Checkbox from '@mui/material/Checkbox';
import FormControlLabel from '@mui/material/FormControlLabel';
import { useState } from 'react';
import { findInList, useLedger, useSave } from '../data';
import { ToneChip } from '../format';
import { fontSizes, PersonnelPanel, toast, uiColors } from '../layout';
import { FormDialog } from '../overlay/FormDialog';
import { MemberAccountPicker } from '../people';
import { RecordList } from '../table/RecordList';

/**
 * `id` finds the entry again in a freshly loaded list; `userId` is the account, by which a second
 * entry for the same person is refused.
 */
export interface MenuMember {
  id: string;
  userId: string;
  displayName: string;
  menuKeys: string[];
}
/**
 * Options with an equal `group` appear under one heading, even if others stand between them in the
 * list. Those without a group are put together without a heading.
 */
export interface MenuOption {
  key: string;
  label: string;
  hint?: string;
  group?: string;
}

/**
 * The keys of this object are also the keys that `MemberMenuTexts` accepts, so a new text here can
 * be overridden without further changes.
 */
const usualTexts = {
  title: '使用成员',
  note: '团队负责人和管理员默认拥有全部权限，无需在此添加。',
  add: '添加使用成员',
  empty: '还没有添加使用成员',
  emptyHint: '添加成员并选择其可以使用的菜单。',
  loadFailed: '账号权限加载失败',
  /** The chip of a member without a menu. */
  noMenus: '未配置任何菜单',
  editTitle: '设置菜单权限',
  addTitle: '添加使用成员',
  dialogNote: '',
  menusNote: '',
  submit: '确定',
  pickMember: '请先选择成员',
  tickMenu: '请至少勾选一个菜单权限',
  alreadyListed: '该成员已在使用成员列表中，请直接在列表里设置权限',
  edited: '权限已更新',
  added: '成员已添加',
  saveFailed: '保存失败',
  removeTitle: '移除使用成员',
  /** `{name}` stands for the member. */
  removeQuestion: '确定移除“{name}”的使用权限吗？',
  removed: '已移除',
  removeFailed: '移除失败',
};
/** Texts that an application overrides; the others use the defaults. */
export type MemberMenuTexts = Partial<Record<keyof typeof usualTexts, string>>;

interface MemberMenuPanelProps {
  /**
   * Shared by the list, the removal and the dialog's save.
   */
  name: string;
  /**
   * Also called by the dialog for the stored version of a member, so it must fetch current data at
   * each call instead of returning a first result again.
   */
  load(): Promise<{ members: MenuMember[]; menus: MenuOption[] }>;
  /**
   * Gets no `id`, whether a member is added or edited: the callback has to find an existing entry
   * by `userId`.
   */
  save(member: Omit<MenuMember, 'id'>): Promise<unknown>;
  remove(member: MenuMember): Promise<unknown>;
  texts: MemberMenuTexts;
  /** A new member begins with every menu. */
  startTicked?: boolean;
  /**
   * Lets a member be saved without a menu; the chip for such a member then has the tone `accent`
   * instead of `warning`.
   */
  mayBeEmpty?: boolean;
  /** The severity of the message that a picked member is already listed. */
  refusal?: 'warning' | 'error';
  /** A failed removal is also shown in its confirmation, besides the toast. */
  failureInQuestion?: boolean;
  /** Inside a page that has its own panel around it. */
  embedded?: boolean;
}

/**
 * An empty display name falls back to the user id, so a row, a question and the dialog have
 * something to show.
 */
const nameOf = (member: Pick<MenuMember, 'displayName' | 'userId'>) => member.displayName || member.userId;

/** Who may use an application, and which of its menus. */
export function MemberMenuPanel(props: MemberMenuPanelProps) {
  const { name, load, startTicked = false, mayBeEmpty = false, embedded = false } = props;
  // The later spread wins, even with a value of `undefined`: an application keeps a default by
  // leaving the key out.
  const texts = { ...usualTexts, ...props.texts };
  // The menus and the user ids travel as `extra` beside the rows, so labels and the check for
  // duplicates come from the same answer as the list.
  const ledger = useLedger(
    name,
    () =>
      load().then(({ members, menus }) => ({ items: members, extra: { menus, listed: new Set(members.map(member => member.userId)) } })),
    {},
    { local: () => true, pageSize: 50, failureText: texts.loadFailed },
  );
  const [editing, setEditing] = useState<MenuMember | 'new'>();
  // With `failureInQuestion` the failure is left to the caller, which is why `removeMember` then
  // shows the toast itself.
  const remove = useSave(name, props.remove, {
    success: texts.removed,
    failure: texts.removeFailed,
    report: props.failureInQuestion ? 'caller' : undefined,
  });
  // The outcome is returned so that the confirmation which started the removal can tell a failure
  // from a success.
  async function removeMember(member: MenuMember) {
    const outcome = await remove.run(member);
    if (!outcome.ok && props.failureInQuestion) toast.error(outcome.error);
    return outcome;
  }
  // Empty until the first load has arrived.
  const menus = ledger.extra?.menus ?? [];
  // A member may hold a key that no menu option has; its chip then shows the key itself.
  const labelOf = (key: string) => menus.find(menu => menu.key === key)?.label ?? key;

  const content = (
    <>
      <RecordList
        ledger={ledger}
        title={texts.title}
        description={texts.note}
        addText={texts.add}
        onAdd={() => setEditing('new')}
        empty={{ title: texts.empty, description: texts.emptyHint }}
        nameOf={nameOf}
        commands={member => [
          { label: '设置权限', onClick: () => setEditing(member) },
          {
            label: '移除',
            danger: true,
            ask: { title: texts.removeTitle, message: texts.removeQuestion.replace('{name}', nameOf(member)), confirmText: '移除' },
            onClick: () => removeMember(member),
          },
        ]}
      >
        {({ menuKeys }) => (
          <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.5, mt: 0.5 }}>
            {menuKeys.length === 0 && <ToneChip label={texts.noMenus} tone={mayBeEmpty ? 'accent' : 'warning'} />}
            {menuKeys.map(key => (
              <ToneChip key={key} label={labelOf(key)} />
            ))}
          </Box>
        )}
      </RecordList>
      {editing && (
        <MenuDialog
          name={name}
          texts={texts}
          menus={menus}
          member={editing === 'new' ? undefined : editing}
          startTicked={startTicked}
          mayBeEmpty={mayBeEmpty}
          refusal={props.refusal}
          read={async () => (await load()).members}
          isListed={userId => ledger.extra?.listed.has(userId) ?? false}
          save={props.save}
          onClose={() => setEditing(undefined)}
        />
      )}
    </>
  );
  return embedded ? content : <PersonnelPanel>{content}</PersonnelPanel>;
}

/**
 * What the dialog edits and submits: a member without its `id`.
 */
interface MenuForm {
  userId: string;
  displayName: string;
  menuKeys: string[];
}

/**
 * Adds when `member` is absent and edits otherwise. The account can be picked only when adding; an
 * existing member shows a fixed name and only the menus change.
 */
function MenuDialog({
  name,
  texts,
  menus,
  member,
  startTicked,
  mayBeEmpty,
  refusal = 'warning',
  read,
  isListed,
  save,
  onClose,
}: {
  name: string;
  texts: typeof usualTexts;
  menus: MenuOption[];
  member?: MenuMember;
  startTicked: boolean;
  mayBeEmpty: boolean;
  refusal: MemberMenuPanelProps['refusal'];
  read(): Promise<MenuMember[]>;
  /**
   * Answers from the last loaded list, and `false` while there is none.
   */
  isListed(userId: string): boolean;
  save: MemberMenuPanelProps['save'];
  onClose(): void;
}) {
  // The picker is mounted only while this is true, so it begins anew at each opening.
  const [picking, setPicking] = useState(false);
  const { run } = useSave(name, (form: MenuForm) => save(form), {
    success: member ? texts.edited : texts.added,
    failure: texts.saveFailed,
  });
  // In the order of the options. The two buttons above the checklist replace the whole selection,
  // so they also drop held keys without an option; single ticks leave such keys in place.
  const allKeys = menus.map(menu => menu.key);
  // Names the three fields one by one to leave out `id`. The starting values and the stored
  // version both pass through it, so they have the same shape when the form compares or merges
  // them.
  const toForm = ({ userId, displayName, menuKeys }: Omit<MenuMember, 'id'>): MenuForm => ({ userId, displayName, menuKeys });
  return (
    <FormDialog
      title={member ? texts.editTitle : texts.addTitle}
      subtitle={texts.dialogNote}
      width="small"
      submitText={texts.submit}
      start={toForm(member ?? { userId: '', displayName: '', menuKeys: startTicked ? allKeys : [] })}
      stored={member && { read: async () => toForm(await findInList(member.id, async () => ({ items: await read() }))) }}
      problemsOf={form => [
        !form.userId && ['userId', texts.pickMember],
        !mayBeEmpty && form.menuKeys.length === 0 && ['menuKeys', texts.tickMenu],
      ]}
      onSubmit={run}
      onClose={onClose}
    >
      {form => (
        <Box sx={{ display: 'grid', gap: 2 }}>
          <div>
            <Caption>成员</Caption>
            {member ? (
              nameOf(member)
            ) : (
              <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
                <Button variant="outlined" onClick={() => setPicking(true)}>
                  {form.values.userId ? '重新选择' : '选择成员'}
                </Button>
                <Box sx={{ color: form.values.userId ? uiColors.text : uiColors.subtle }}>
                  {form.values.userId ? nameOf(form.values) : '尚未选择'}
                </Box>
              </Box>
            )}
          </div>
          <div>
            <Caption>菜单权限</Caption>
            {texts.menusNote && <Box sx={{ fontSize: fontSizes.caption, color: uiColors.muted }}>{texts.menusNote}</Box>}
            <Box sx={{ display: 'flex', gap: 1, my: 0.5 }}>
              <Button onClick={() => form.set({ menuKeys: allKeys })}>全选</Button>
              <Button color="inherit" onClick={() => form.set({ menuKeys: [] })}>
                清空
              </Button>
            </Box>
            <MenuChecklist menus={menus} ticked={form.values.menuKeys} onChange={menuKeys => form.set({ menuKeys })} />
          </div>
          {picking && (
            <MemberAccountPicker
              open
              title="选择使用成员"
              multiple={false}
              secondaryInfo="department"
              value={form.values.userId ? [form.values] : []}
              onClose={() => setPicking(false)}
              onConfirm={async ([chosen]) => {
                // Confirming without a choice changes neither the form nor `picking`.
                if (!chosen) return;
                // A refused member leaves the form as it was and `picking` set, so that somebody
                // else can be chosen. Without this check, adding a listed user would submit a
                // second entry for the same `userId`.
                if (isListed(chosen.userId)) {
                  // `refusal` is the name of the toast method to call.
                  toast[refusal](texts.alreadyListed);
                  return;
                }
                // The form needs a string; an empty one makes `nameOf` show the user id.
                form.set({ userId: chosen.userId, displayName: chosen.displayName ?? '' });
                setPicking(false);
              }}
            />
          )}
        </Box>
      )}
    </FormDialog>
  );
}

/** Menus by group; a tick adds its key at the end. */
function MenuChecklist({ menus, ticked, onChange }: { menus: MenuOption[]; ticked: string[]; onChange(keys: string[]): void }) {
  // A `Set` keeps the order of first appearance: options with the groups A, B, A give the sections
  // A and B, with both A options in the first.
  return [...new Set(menus.map(menu => menu.group))].map(group => (
    <Box key={group ?? ''} role="group" aria-label={group}>
      {group && <Box sx={{ mt: 1, fontSize: fontSizes.caption, color: uiColors.subtle }}>{group}</Box>}
      {menus
        .filter(menu => menu.group === group)
        .map(({ key, label, hint }) => (
          <FormControlLabel
            key={key}
            sx={{ display: 'flex', mr: 0 }}
            control={
              <Checkbox
                size="small"
                checked={ticked.includes(key)}
                onChange={event => onChange(event.target.checked ? [...ticked, key] : ticked.filter(entry => entry !== key))}
              />
            }
            label={
              <>
                {label}
                {hint && (
                  <Box component="span" sx={{ ml: 1, fontSize: fontSizes.caption, color: uiColors.muted }}>
                    {hint}
                  </Box>
                )}
              </>
            }
          />
        ))}
    </Box>
  ));
}

const Caption = ({ children }: { children: string }) => (
  <Box sx={{ mb: 0.75, fontSize: fontSizes.caption, fontWeight: 600, color: uiColors.muted }}>{children}</Box>
);
