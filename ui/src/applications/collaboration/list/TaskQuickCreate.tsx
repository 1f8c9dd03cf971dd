/*
 * Turns one typed line into a task with a title, an assignee and collaborators. useEntry owns the
 * text and derives the members and the title from it on each render, while the component handles
 * the keys, the mention popup and the chips. Members come from two sources: picks in the popup and
 * full names typed after "@". Creating empties the field at once and saves in the background, so
 * several lines can be entered in a row.
 */
import { type KeyboardEvent, useMemo, useRef, useState } from 'react';
import { AddIcon, Box, Button, brandColor, Chip, isComposing, MemberAvatar, TextField, useUnsavedEdits } from '../../../kit';
import { defaultTaskSchedule, toInstant } from '../editor/taskForm';
import { card, row } from '../look';
import { useTeam } from '../team';
import { type OnTaskSaved, useSaveTask } from '../useSaveTask';
import { type Candidate, MentionList, mentionListId, mentionOptionId, useMentionCandidates } from './MentionList';
import { completeMention, membersMatching, membersNamedIn, mentionQueryOf, titleWithoutMentions } from './mentions';

interface Entry {
  text: string;
  /**
   * Members picked from the list, in the order of picking.
   */
  selected: Candidate[];
  /** Includes names whose chip was removed, since their mentions stay in the text. */
  pickedNames: string[];
}
const emptyEntry: Entry = { text: '', selected: [], pickedNames: [] };

/** The line being typed. A line whose save failed is restored as soon as the field is empty. */
function useEntry(defaultGroupIds: string[], onSaved: OnTaskSaved) {
  const { currentUserId, people } = useTeam();
  const [entry, setEntry] = useState(emptyEntry);
  const [unsaved, setUnsaved] = useState<Entry[]>([]);
  // Runs during render, so the restored line appears without an empty frame. The oldest failed
  // line comes first; with two failures, the second waits until the first has been sent or erased.
  if (!entry.text && unsaved.length > 0) {
    setEntry(unsaved[0]);
    setUnsaved(unsaved.slice(1));
  }
  const save = useSaveTask(onSaved, ({ fields }) => fields.title ?? '');
  // Renames userId to id, so that typed members have the same shape as picked ones.
  const typed = useMemo(
    () => membersNamedIn(entry.text, people.values()).map(({ userId, ...member }) => ({ ...member, id: userId })),
    [entry.text, people],
  );
  // A picked member's name is also in the text, so typed would contain that member again;
  // pickedNames prevents the duplicate. It also keeps a member out after the chip was removed: the
  // name is still typed but no longer counts.
  const assigned = [...entry.selected, ...typed.filter(({ displayName }) => !entry.pickedNames.includes(displayName))];
  // Picked names are stripped too, so a mention whose chip was removed does not end up in the
  // title.
  const title = titleWithoutMentions(entry.text, [...entry.pickedNames, ...typed.map(({ displayName }) => displayName)]);

  async function create() {
    // A line made up of mentions alone has no title and creates nothing.
    if (!title) return;
    // The first member becomes the assignee and the others collaborators: for members a, b and c,
    // a is assigned and b and c collaborate.
    const [assignee, ...collaborators] = assigned.map(member => member.id);
    const { startDate, startTime, dueDate, dueTime } = defaultTaskSchedule(Date.now());
    const schedule = { taskType: 'fixed_time' as const, startAt: toInstant(startDate, startTime), dueAt: toInstant(dueDate, dueTime) };
    // With nobody mentioned the task goes to the current user, or to no one while that id is
    // empty.
    const people = { assigneeUserId: assignee ?? (currentUserId || null), collaboratorUserIds: collaborators };
    // Cleared before the wait so that typing can go on. The local entry still holds the submitted
    // line for the failure case below.
    setEntry(emptyEntry);
    const outcome = await save.run({ fields: { title, ...people, groupIds: defaultGroupIds, ...schedule } });
    // Appends to the latest queue, because another save may have failed while this one was
    // running.
    if (!outcome.ok) setUnsaved(now => [...now, entry]);
  }

  return { ...entry, assigned, title, create, change: (changes: Partial<Entry>) => setEntry(now => ({ ...now, ...changes })) };
}

/** Creates a task from one line; "@" assigns members. */
export function TaskQuickCreate({ defaultGroupIds, onSaved, onMore }: { defaultGroupIds: string[]; onSaved: OnTaskSaved; onMore(): void }) {
  const { text, selected, assigned, pickedNames, title, create, change } = useEntry(defaultGroupIds, onSaved);
  useUnsavedEdits(title !== '', { staysOpen: true });
  // Set by Escape to hide the popup; typing or focusing the field again lifts it.
  const [dismissed, setDismissed] = useState(false);
  const query = dismissed ? undefined : mentionQueryOf(text);
  const listOpen = query !== undefined;
  const mentions = useMentionCandidates(query, selected);
  const input = useRef<HTMLInputElement>(null);
  const { people, isKnown } = useTeam();

  function type(next: string) {
    change({ text: next });
    setDismissed(false);
  }
  // Records the name along with the member, which is what keeps the completed mention from being
  // counted a second time as typed text.
  function pick(member: Candidate) {
    change({
      text: completeMention(text, member.displayName),
      selected: [...selected, member],
      pickedNames: [...pickedNames, member.displayName],
    });
    input.current?.focus();
  }
  function unassign(member: Candidate) {
    // For a picked member both changes matter. For a typed one the filter finds nothing, and the
    // added name alone removes the chip.
    change({ selected: selected.filter(other => other !== member), pickedNames: [...pickedNames, member.displayName] });
  }
  // Enter takes the highlighted candidate if there is one. With none, and nothing loading, the
  // line is created as it stands.
  function enterMention(typed: string) {
    if (mentions.highlighted) return pick(mentions.highlighted);
    if (!mentions.paging.loading) return void create();
    // Enter is often quicker than the list. An "@" that matches nobody is part of the title.
    const matching = membersMatching(typed, people.values()).filter(({ userId }) => !selected.some(({ id }) => id === userId));
    if (isKnown && matching.length === 0) return void create();
    // One match among the known people is picked without waiting for the search. With several
    // matches, or while the people are not yet known, Enter does nothing and the text stays as it
    // is.
    if (matching.length === 1) pick({ ...matching[0], id: matching[0].userId });
  }
  function press(event: KeyboardEvent) {
    const withList: Record<string, () => void> = {
      ArrowDown: () => mentions.move(1),
      ArrowUp: () => mentions.move(-1),
      Escape: () => setDismissed(true),
      Enter: () => enterMention(query ?? ''),
    };
    // While the popup is open these four keys belong to it; when it is closed, Enter alone is
    // handled. Other keys give no action and reach the field normally.
    const action = listOpen ? withList[event.key] : event.key === 'Enter' && create;
    // During input method composition Enter confirms the characters being composed, so it must not
    // create a task or pick a member.
    if (!action || isComposing(event)) return;
    event.preventDefault();
    action();
  }

  // The real focus stays in the input; aria-activedescendant tells screen readers which option is
  // highlighted.
  const combobox = {
    role: 'combobox',
    'aria-label': '快速创建任务',
    'aria-expanded': listOpen,
    'aria-controls': listOpen ? mentionListId : undefined,
    'aria-activedescendant': mentions.highlighted && mentionOptionId(mentions.highlighted),
    autoComplete: 'off',
  };
  return (
    <Box
      data-task-quick-create=""
      sx={{ ...card, position: 'relative', px: 1.5, py: 0.75, '&:focus-within': { borderColor: brandColor.main } }}
    >
      <Box sx={row}>
        <AddIcon fontSize="small" color="primary" />
        <TextField
          variant="standard"
          fullWidth
          autoFocus
          inputRef={input}
          placeholder="输入任务，使用 @ 指派成员，回车直接创建"
          value={text}
          onChange={event => type(event.target.value)}
          onFocus={() => setDismissed(false)}
          onKeyDown={press}
          slotProps={{ input: { disableUnderline: true }, htmlInput: combobox }}
          // The border of the whole box shows the focus.
          sx={{ '&& input': { py: 0.5 }, '&&& *': { outline: 'none' } }}
        />
        <Button color="inherit" onClick={onMore} sx={{ flexShrink: 0 }}>
          更多设置
        </Button>
        <Button variant="contained" disabled={!title} onClick={create}>
          创建
        </Button>
      </Box>
      {assigned.length > 0 && (
        <Box sx={{ ...row, flexWrap: 'wrap', mt: 0.75, pl: 3.5 }}>
          {assigned.map(member => (
            <Chip
              key={member.id}
              avatar={<MemberAvatar size={20} name={member.displayName} url={member.avatarUrl} />}
              label={`@${member.displayName || '成员'}`}
              onDelete={() => unassign(member)}
            />
          ))}
        </Box>
      )}
      {listOpen && <MentionList mentions={mentions} onPick={pick} />}
    </Box>
  );
}
