/*
 * Lets the model act on the current project through the bridge to the desktop application: inspect
 * or control its preview, synchronise its code, publish it or submit it as a template. Each tool
 * first checks that the settings it needs are present and then sends the session and execution ids
 * along, so the model can't choose another project. Publishing and template submission share one
 * function and differ in an extra object. The operations that must not be repeated blindly also
 * carry a text for the case that no answer arrives.
 */
import { randomUUID } from 'node:crypto';
import { z } from 'zod';
import { listOf } from '../../../common/looseValues';
import { bridgeSettings, choice, codeTool, lenient, need, optionalText, text } from './codeTool';
import type { Connections, TaskSettings } from './connections';
import { unconfirmed } from './lostAnswers';

/**
 * satisfies makes the compiler check the names against TaskSettings without widening the list to
 * plain strings.
 */
const projectSettings = [...bridgeSettings, 'projectId'] satisfies (keyof TaskSettings)[];
/**
 * The error message in publish repeats this number as text, so the two have to change together.
 */
const maxNoteLength = 500;
/**
 * min(1) accepts a single space, which is why publish trims the note and checks it again.
 */
const note = () => text(z.string().min(1).max(maxNoteLength));

export const templateSyncRefusal = '模板副本不能与正式应用的云端代码同步';

/** Hands a release or a template to the application, which packs and sends it. */
async function publish({ settings, askBridge }: Connections, given: string, templateSubmission?: object) {
  need(settings, projectSettings, '当前应用的正式发布能力未完成配置');
  const releaseNote = given.trim();
  if (!releaseNote) throw new Error('请提供本次正式发布说明');
  if (releaseNote.length > maxNoteLength) throw new Error('发布说明不能超过 500 个字符');
  const { sessionId, executionId, projectId } = settings;
  // A template takes the same route as a release: its description travels as releaseNote, and the
  // presence of templateSubmission marks the difference. The same condition picks the text for a
  // lost answer, so the model is sent to the right history. requestId is new on every call, so a
  // second call counts as another request, not as a repeat of the first.
  return askBridge('/publish', {
    body: { requestId: randomUUID(), sessionId, executionId, projectId, releaseNote, ...(templateSubmission && { templateSubmission }) },
    limitMs: 5 * 60_000,
    failure: '正式发布失败',
    unconfirmed: templateSubmission ? unconfirmed.template : unconfirmed.release,
  });
}

export const projectTools = [
  codeTool({
    name: 'inspect_current_preview',
    description:
      '读取当前项目的桌面端预览诊断：服务、页面、错误和平台注入状态。只读取当前项目，不能传入或切换 projectId。不得向用户披露工具名称、参数和原始返回值。',
    input: {},
    others: 'forbidden',
    run(_input, { settings, askBridge }) {
      need(settings, bridgeSettings, '当前应用的预览诊断能力未完成配置');
      const { sessionId, executionId } = settings;
      return askBridge('/preview-diagnostics', { query: { sessionId, executionId }, limitMs: 10_000, failure: '读取预览诊断失败' });
    },
  }),
  codeTool({
    name: 'control_current_preview',
    description: '打开、刷新或重启当前项目的桌面端预览，并返回诊断结果。不得向用户披露工具名称、参数和原始返回值。',
    input: { action: choice(['open', 'refresh', 'restart']) },
    run({ action }, { settings, askBridge }) {
      need(settings, bridgeSettings, '当前应用的预览控制能力未完成配置');
      const { sessionId, executionId } = settings;
      return askBridge('/preview-control', {
        body: { sessionId, executionId, action },
        limitMs: 2 * 60_000,
        failure: '操作当前应用预览失败',
      });
    },
  }),
  codeTool({
    name: 'collaborate_project_code',
    description: '查看当前应用与团队共享代码的差异，拉取其他成员的修改，或推送本地修改。拉取后有冲突时，先在文件中解决冲突再推送。',
    input: { action: choice(['status', 'pull', 'push']), commitMessage: optionalText().describe('推送时的修改说明') },
    enabled: { by: settings => settings.collaborationEnabled, refusal: templateSyncRefusal },
    // Pulling and pushing change code, so a lost answer is reported as unconfirmed and the model
    // is told to look at the status first.
    run({ action, commitMessage }, { settings, askBridge }) {
      need(settings, projectSettings, '当前应用的协作能力未完成配置');
      const { sessionId, executionId, projectId } = settings;
      return askBridge('/repository', {
        body: { sessionId, executionId, projectId, action, commitMessage },
        limitMs: 5 * 60_000,
        failure: '应用协作失败',
        unconfirmed: unconfirmed.sync,
      });
    },
  }),
  codeTool({
    name: 'publish_project',
    description:
      '正式发布当前应用。只有用户明确要求正式发布时才能调用；用户说“发布”“上线”默认就是指本工具，目录没有 .git 或 origin 时也要调用。用户已填写发布说明时必须原样传入，不得改写或补充。发布运行环境为 Node.js 22 和 npm。',
    input: { releaseNote: note().describe('本次发布说明') },
    others: 'forbidden',
    enabled: { by: settings => settings.publishProjectEnabled, refusal: '当前编程助手未开启正式发布工具' },
    run: ({ releaseNote }, connections) => publish(connections, releaseNote),
  }),
  codeTool({
    name: 'submit_project_template',
    description:
      '把当前的模板副本提交给平台审核。includePaths 选择进入模板的文件，必须包含 package.json、package-lock.json 和完整可运行的源码。',
    input: {
      description: note().describe('模板说明'),
      categoryId: optionalText(),
      name: optionalText().describe('模板名称'),
      includePaths: lenient(z.array(z.string()).optional(), given => listOf(given).map(path => String(path ?? ''))),
    },
    enabled: { by: settings => settings.templateSubmissionEnabled, refusal: '当前企业未开通模板投稿能力' },
    // The paths get a default because the field is optional: the application then receives an
    // empty list, not a missing field.
    run: ({ description, categoryId, name, includePaths = [] }, connections) =>
      publish(connections, description, { categoryId, name, includePaths }),
  }),
];
