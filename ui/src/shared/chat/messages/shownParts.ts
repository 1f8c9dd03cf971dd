import { listOf } from '../../../../../common/looseValues';
import type { AssistantAttachment, AssistantMessage } from '../../../api/chat';
import { type ChatMediaTask, normalizeMediaTask } from '../../media/chatMediaTasks';
import { skillToken } from '../store/clientContext';

/** How a reply's text refers to an image task: `[image-task:<id>]`. */
const imageTaskReference = /\[image-task:([\w-]+)\]/g;

/** A token is inserted with a blank after it. */
const withoutToken = (text: string, token: string) => text.replaceAll(`${token} `, '').replaceAll(token, '');

/** The parts of a message that its row shows: no duplicates, and no text of a failed reply unless that is its final answer. */
export function shownParts({ role, content, attachments = [], metadata = {} }: AssistantMessage): {
  text: string;
  mediaTasks: ChatMediaTask[];
  attachments: AssistantAttachment[];
} {
  const isReply = role === 'assistant';
  const referenced = isReply ? [...content.matchAll(imageTaskReference)].map(([, taskId]) => ({ taskId, source: 'qiwu' })) : [];
  const tasks = [...listOf(metadata.generationTasks), ...listOf(metadata.velinMediaTasks), ...referenced].flatMap(
    entry => normalizeMediaTask(entry) ?? [],
  );
  const mediaTasks = tasks.filter((task, index) => tasks.findIndex(({ taskId }) => taskId === task.taskId) === index);

  const failed = metadata.replyStatus === 'failed' || metadata.replyStatus === 'loop_limit';
  const written = isReply
    ? content.replace(imageTaskReference, '')
    : (metadata.browserSkillCards ?? []).reduce((rest, { skillName }) => withoutToken(rest, skillToken(skillName)), content);
  const text = failed && metadata.failureContentKind !== 'final' ? '' : written.trim();

  const isShownElsewhere = ({ type, url }: AssistantAttachment) =>
    (type === 'image' && mediaTasks.length > 0) || (isReply && Boolean(url) && text.includes(url.split('?')[0]));
  return { text, mediaTasks, attachments: attachments.filter(attachment => !isShownElsewhere(attachment)) };
}
