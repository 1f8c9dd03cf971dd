/*
 * Turns a user's wishes into a video script through a stored conversation with streamed replies.
 * Creating a conversation only saves the first user message; opening its stream produces the
 * script, saves it as the final prompt and ends with a done event. A later message arrives with a
 * new stream, and all user messages so far go into the next script. The routes share a set of the
 * conversations being answered, which lookups report and which makes a second stream be refused.
 */
import { setTimeout as pause } from 'node:timers/promises';
import {
  creationStreams,
  type VideoConversationEvent,
  type VideoCreationConversation,
  type VideoScriptMessage,
  videoTable,
} from '../../../../common/api/creation';
import { type Caller, company } from '../../company';
import { Refusal, type ServerKit } from '../../kit';
import { askModel } from '../../model';
import { teamRecords } from '../../teamRecords';
import { checkedConfiguration, wishOf } from './videoCatalogue';

type StoredConversation = VideoCreationConversation & { userId: string; messages: VideoScriptMessage[] };

const scriptTask =
  '你是短视频编导。按用户的要求写一份视频脚本：先写一行“## 视频概述”和概述，再写一行“## 视频分镜”，每个镜头以单独一行“镜头1 · 0-3秒”开头。只输出脚本。';

const shots = ['远景交代环境，光线柔和，镜头缓慢推进。', '中景对准主体，完整呈现主要动作。', '特写细节，画面定格并浮现品牌标志。'];

/**
 * Writes a script without a model: the first wish becomes the overview and later ones are listed
 * as adjustments. Shots share their rounded boundaries, so they leave no gaps: 5 seconds split at
 * 0, 2, 3 and 5.
 */
function scriptByRules([wish, ...changes]: string[], seconds: number): string {
  const second = (index: number) => Math.round((seconds * index) / shots.length);
  const storyboard = shots.flatMap((shot, index) => [`镜头${index + 1} · ${second(index)}-${second(index + 1)}秒`, shot]);
  return ['## 视频概述', wish, ...changes.map(change => `已调整：${change}`), '## 视频分镜', ...storyboard].join('\n\n');
}

const message = (role: VideoScriptMessage['role'], content: string): VideoScriptMessage => ({
  id: crypto.randomUUID(),
  role,
  content,
  createdAt: new Date().toISOString(),
});

/**
 * Drops the owner's id and the message list, so neither appears inside the conversation object
 * that the routes return.
 */
const withoutMessages = ({ userId: _userId, messages: _messages, ...conversation }: StoredConversation) => conversation;

/** Serves the script conversations, which are free of charge. */
export function serveScripts(kit: ServerKit) {
  const people = company(kit);
  const conversations = teamRecords<StoredConversation>(kit, 'video-conversations', '创作会话');
  // Held in memory only, unlike the conversation's status, so it describes replies running in this
  // process.
  const replying = new Set<string>();

  // Looks within the caller's team, then insists on the owner. Unlike video tasks, conversations
  // have no exception for managers.
  function findOwn({ team, user }: Caller, id: string): StoredConversation {
    const conversation = conversations.find(team, id);
    if (conversation.userId !== user.id) throw new Refusal(403, '无权查看这个创作会话', 'FORBIDDEN');
    return conversation;
  }

  async function* reply({ team }: Caller, conversation: StoredConversation, content: string): AsyncGenerator<VideoConversationEvent> {
    const { id, durationSeconds = 5, aspectRatio } = conversation;
    replying.add(id);
    try {
      // Empty content adds no message and answers the conversation as it stands. This is how the
      // message saved at creation gets its first reply.
      const messages = content ? [...conversation.messages, message('user', content)] : conversation.messages;
      // The new message is saved and the old script cleared before the model is asked, so a failed
      // reply keeps the user's words but offers no outdated prompt.
      conversations.change(team, id, { messages, status: 'chatting', finalPrompt: '' });
      const wishes = messages.filter(({ role }) => role === 'user').map(entry => entry.content);
      const frame = `视频长 ${durationSeconds} 秒，比例 ${aspectRatio}。`;
      yield { type: 'stage', message: '正在理解创作要求' };
      for (const text of [frame, '\n先定主体和氛围，', '再把时间分给各个镜头。']) yield await pause(150, { type: 'reasoning', text });
      const script = await askModel({
        task: scriptTask,
        text: [frame, ...wishes].join('\n'),
        read: text => text.trim(),
        rules: () => scriptByRules(wishes, durationSeconds),
      });
      // The lookbehind splits after each blank line without removing it, so the joined pieces
      // equal the saved script exactly.
      for (const text of script.split(/(?<=\n\n)/)) yield await pause(40, { type: 'delta', text });
      const assistantMessage = message('assistant', script);
      // Saved before the done event goes out, so a client that reloads the conversation on that
      // event finds the finished script.
      conversations.change(team, id, { messages: [...messages, assistantMessage], status: 'prompt_ready', finalPrompt: script });
      yield { type: 'done', assistantMessage, finalPrompt: script, promptReady: true };
    } catch (error) {
      // A refusal becomes the stream's last event, with its message shown to the user; any other
      // error goes on to whoever reads the stream.
      if (!(error instanceof Refusal)) throw error;
      yield { type: 'error', error: error.message };
    } finally {
      // Also runs when the reader closes the stream midway; otherwise the conversation would keep
      // refusing new replies.
      replying.delete(id);
    }
  }

  kit.serve(videoTable, {
    createVideoCreationConversation(call) {
      const { team, user } = people.caller(call);
      const { model, configuration } = checkedConfiguration(call.body);
      const messages = [message('user', wishOf(call.body))];
      const stored = conversations.add(team, { ...configuration, modelName: model.name, status: 'chatting', userId: user.id, messages });
      return { conversation: withoutMessages(stored) };
    },
    getVideoCreationConversation(call) {
      const stored = findOwn(people.caller(call), call.params.id);
      return { conversation: withoutMessages(stored), messages: stored.messages, replying: replying.has(stored.id) };
    },
  });

  kit.serve(creationStreams, {
    streamVideoConversation(call) {
      const caller = people.caller(call);
      const conversation = findOwn(caller, call.params.id);
      if (replying.has(conversation.id)) throw new Refusal(409, '上一条回复还在生成，请稍后再试', 'REPLYING');
      return reply(caller, conversation, call.body.content?.trim() ?? '');
    },
  });
}
