/*
 * Connects the draft store, the attachments and the suggestion lists to the text box of a chat.
 * Typing is written to the draft and followed by useComposerSuggestions, which opens the "/"
 * picker or, in a group, the "@" list. A pick goes through writeIntoComposer, which replaces the
 * draft's text and then sets the caret. Keys reach the open list first, and only those it leaves
 * can send the message.
 */
import { type KeyboardEvent, memo, type ReactNode, type RefObject, useEffect, useRef, useSyncExternalStore } from 'react';
import { Box, chooseFiles, filesFromTransfer, IconButton, isComposing, Spinner, Tooltip, useFileDrag } from '../../../kit';
import { AttachIcon, ConversationComposer, PendingAttachmentStrip, useComposition } from '../../thread';
import { AutomationIcon } from '../icons';
import type { Chat } from '../store/chatState';
import { skillToken } from '../store/clientContext';
import { newDraftKey } from '../store/drafts';
import { stopReply } from '../store/replies';
import { assistantAlias, sendChatMessage } from '../store/sending';
import { useChatState } from '../useChat';
import { addAttachments, maxAttachments } from './addAttachments';
import { AutomationPicker, type Mentionable, MentionList } from './suggestionLists';
import { containsQuery, insertToken, mentionTrigger, slashTrigger } from './textTriggers';
import { useAutomations, useSuggestions } from './useSuggestions';

type InputRef = RefObject<HTMLTextAreaElement | null>;

interface ChatComposerProps {
  chat: Chat;
  inputRef: InputRef;
  hero: boolean;
  /** The thread has nothing to show yet. */
  short: boolean;
}

const maxAutomations = 30;
const maxMentions = 8;
const searchFocusMs = 30;

/** Replaces the draft's text and, once the box shows it, selects a part of it. */
export function writeIntoComposer(chat: Chat, input: InputRef, text: string, [start, end]: [number, number]): void {
  // A chat that has no session yet keeps its draft under newDraftKey.
  chat.drafts.replaceText(chat.get().viewedId || newDraftKey, text);
  // Waits a frame because a selection set now would apply to the old text. If the box is gone by
  // then, nothing happens.
  requestAnimationFrame(() => {
    input.current?.focus({ preventScroll: true });
    input.current?.setSelectionRange(start, end);
  });
}

/** The composer of a chat, with its draft, attachments, automations and mentions. */
export const ChatComposer = memo(function ChatComposer({ chat, inputRef, hero, short }: ChatComposerProps) {
  const { drafts } = chat;
  const sessionId = useChatState(chat, state => state.viewedId);
  const isGroup = useChatState(chat, () => chat.sessionOf(sessionId)?.isGroup === true);
  const stopping = useChatState(chat, state => state.stopping[sessionId] === true);
  const running = useChatState(chat, state => state.live[sessionId] !== undefined);
  // React calls both functions without a receiver, and get must return the same snapshot until
  // something changes, or the component would render without end.
  const { revision, pickedSkills } = useSyncExternalStore(drafts.subscribe, drafts.get);
  const draftKey = sessionId || newDraftKey;
  const { text, attachments } = drafts.of(draftKey);

  const box = useRef<HTMLDivElement>(null);
  const uploading = drafts.uploadingFor(draftKey) > 0;
  // Bound to the draft of this render: files chosen in a dialog go to the draft it was opened
  // from, even if another session is viewed by then.
  const addFiles = (files: File[]) => addAttachments(chat, draftKey, files);
  const dragging = useFileDrag(box, 'box', true, addFiles);
  // The arrow puts off reading send, which is declared further down, until the function is called.
  // The key joins draft and revision, so a change of either closes the lists.
  const suggestions = useComposerSuggestions(chat, inputRef, `${draftKey}:${revision}`, isGroup, () => send(inputRef.current!.value));

  // Without the files that are still being uploaded, the message would be answered without them.
  const send = (typed: string) => void (uploading || sendChatMessage(chat, { text: typed, attachments, skills: pickedSkills }));
  // The lists come first, so that Enter can pick an entry instead of sending. Enter with Shift is
  // left to the box as a line break, and Enter during composition belongs to the input method.
  function onKeyDown(event: KeyboardEvent<HTMLTextAreaElement>) {
    if (suggestions.handleKey(event)) return;
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return;
    event.preventDefault();
    send(event.currentTarget.value);
  }

  const ownPlaceholder = hero ? '问梧宝任何问题，或添加图片 / 文件…' : '给梧宝发消息，Enter 发送，Shift+Enter 换行';
  return (
    <Box ref={box} sx={{ position: 'relative' }} {...useComposition(drafts)}>
      {suggestions.list}
      <PendingAttachmentStrip
        attachments={attachments}
        onRemove={index => drafts.change(draftKey, { attachments: attachments.toSpliced(index, 1) })}
      />
      <ConversationComposer
        {...{ inputRef, hero, running, stopping, dragging, onKeyDown }}
        valueKey={draftKey}
        valueRevision={revision}
        value={text}
        minRows={short ? 2 : 3}
        placeholder={isGroup ? '发消息，@AI 才会回复；Enter 发送，Shift+Enter 换行' : ownPlaceholder}
        sendDisabled={uploading || (!text.trim() && attachments.length === 0)}
        onValueChangeImmediate={typed => drafts.change(draftKey, { text: typed })}
        onChange={suggestions.followText}
        onSend={send}
        onStop={() => void stopReply(chat)}
        onPaste={event => {
          const files = filesFromTransfer(event.clipboardData);
          // Only a paste with files is stopped; plain text still goes into the box, and
          // addAttachments returns at once for an empty list.
          if (files.length > 0) event.preventDefault();
          void addFiles(files);
        }}
        leadingActions={
          <>
            <Action
              hint="上传附件（图片 / 文件，也可直接粘贴）"
              disabled={uploading || attachments.length >= maxAttachments}
              onClick={() => chooseFiles({ multiple: true }).then(addFiles)}
            >
              {uploading ? <Spinner aria-hidden /> : <AttachIcon fontSize="small" />}
            </Action>
            <Action hint="使用自动化（也可在输入框输入 / 呼出）" data-assistant-automation-toggle="" onClick={suggestions.togglePicker}>
              <AutomationIcon fontSize="small" />
            </Action>
          </>
        }
      />
    </Box>
  );
});

/**
 * The span gives the tooltip an element that still gets pointer events when the button is
 * disabled. Other props, such as the data attribute that the picker's onClickAway looks for, pass
 * on to the button.
 */
function Action({ hint, ...button }: { hint: string; disabled?: boolean; onClick(): void; children: ReactNode }) {
  return (
    <Tooltip title={hint} describeChild>
      <span>
        <IconButton size="small" aria-label={hint} {...button} />
      </span>
    </Tooltip>
  );
}

/** The "/" picker and the "@" list. Both close when `draftVersion` says that the text was replaced. */
function useComposerSuggestions(chat: Chat, input: InputRef, draftVersion: string, isGroup: boolean, send: () => void) {
  const assistant = useChatState(chat, state => state.assistant);
  const members = useChatState(chat, state => state.members);
  const loadingMembers = useChatState(chat, state => state.loadingMembers);
  const automations = useAutomations();
  const search = useRef<HTMLInputElement>(null);

  // Reads the text and caret from the box at the moment of the pick. With a start, the typed
  // trigger from there to the caret is replaced; without one, the token is inserted at the caret.
  function insert(token: string, start?: number) {
    const { text, caret } = insertToken(input.current!.value, input.current!.selectionStart, token, start);
    writeIntoComposer(chat, input, text, [caret, caret]);
  }
  const picker = useSuggestions(
    query =>
      automations.skills.filter(skill => containsQuery(query, skill.name, skill.description, skill.siteOrigin)).slice(0, maxAutomations),
    ({ id, name }, start) => {
      // The token in the text carries only the name, so the id is kept with the drafts and sent
      // along as pickedSkills.
      chat.drafts.pickSkill({ id, name });
      insert(skillToken(name), start);
    },
    automations.loading,
  );
  // The assistant comes first, so the cut to maxMentions cannot drop it when it matches.
  const people: Mentionable[] = [
    { ...assistant, isAssistant: true },
    ...members.map(({ displayName, avatarUrl }) => ({ name: displayName, avatarUrl })),
  ];
  const mentions = useSuggestions(
    query =>
      people.filter(({ name, isAssistant }) => containsQuery(query, name, isAssistant ? assistantAlias : undefined)).slice(0, maxMentions),
    ({ name }, start) => insert(`@${name}`, start),
    loadingMembers,
    send,
  );
  // An opening without a start came from the button. The test is against undefined because 0 is a
  // valid start, that of a "/" at the very beginning.
  const isSearching = picker.opening !== undefined && picker.opening.start === undefined;

  // Replacing the text closes the lists.
  useEffect(() => {
    picker.show(undefined);
    mentions.show(undefined);
  }, [draftVersion]);

  return {
    // While the picker's own field is in use, its keys arrive through onSearchKeyDown, so keys
    // typed in the box must not move the picker as well.
    handleKey: (event: KeyboardEvent) => (!isSearching && picker.handleKey(event)) || mentions.handleKey(event),

    followText(text: string, caret: number) {
      const slash = slashTrigger(text, caret);
      // Loads when the picker opens, not again for each character of the query.
      if (slash && !picker.opening) void automations.load();
      // Without a slash this closes a picker opened by typing, but leaves alone one opened by the
      // button. A typed slash takes over in both cases.
      if (slash || !isSearching) picker.show(slash);
      mentions.show(isGroup ? mentionTrigger(text, caret) : undefined);
    },

    togglePicker() {
      picker.show(picker.opening ? undefined : { query: '' });
      // Still the value from before the call above: if the picker was open, it is being closed,
      // and there is nothing to load or focus.
      if (picker.opening) return;
      void automations.load();
      // The search field exists only after the picker has rendered, hence the delay. If it has
      // closed again, the ref is empty and nothing is focused.
      setTimeout(() => search.current?.focus({ preventScroll: true }), searchFocusMs);
    },

    list: picker.opening ? (
      <AutomationPicker
        showSearch={isSearching}
        searchRef={search}
        query={picker.opening.query}
        loading={automations.loading}
        candidates={picker.candidates}
        totalCount={automations.skills.length}
        index={picker.index}
        onQueryChange={query => picker.show({ query })}
        onSearchKeyDown={picker.handleKey}
        onPick={picker.pick}
        // The button closes the picker by its own click.
        onClickAway={({ target }) => (target as Element).closest('[data-assistant-automation-toggle]') || picker.show(undefined)}
      />
    ) : (
      <MentionList candidates={mentions.candidates} index={mentions.index} onHighlight={mentions.setHighlight} onPick={mentions.pick} />
    ),
  };
}
