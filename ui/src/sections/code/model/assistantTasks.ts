/*
 * Builds the messages that hand work to the coding assistant: publishing, repairing a failed
 * release, merging conflicting edits, writing an introduction page and preparing a marketplace
 * entry. A task's content is what the user sees, and taskContent replaces it as instruction where
 * the assistant needs more detail. Publishing and introduction tasks also store a codeTask in the
 * metadata, which publishesApplication and templateTaskOf later read back from the messages.
 * introductionUrl stands apart and derives a page address from a deployment address.
 */
import type { CodeProject, CodeRelease } from '../../../../../common/api/code';

// Tasks that the page sends to the coding assistant: the text shown to the user, and the instructions for the assistant.

export interface AssistantTask {
  /**
   * When taskContent is absent, this text serves as the instructions too, as in the repair and
   * conflict tasks.
   */
  content: string;
  /** The instructions, where they differ from the shown text. */
  taskContent?: string;
  metadata?: Record<string, unknown>;
}

/** Stored with the message of a publishing task; it decides in which folder the run works. */
export interface CodeTask {
  type: 'formal_publish' | 'template_submission' | 'introduction';
  publishPath?: string;
  sourcePath?: string;
  templateName?: string;
}

/**
 * The metadata is untyped, so the cast is unchecked: the type strings written by publishTask must
 * stay in step with CodeTask. A template submission gives false, and so does a message without
 * metadata.
 */
export const publishesApplication = ({ metadata }: Pick<AssistantTask, 'metadata'>) =>
  (metadata?.codeTask as CodeTask | undefined)?.type === 'formal_publish';

/** The task of a session that submits a template. Every later message of the session also works on the template's copy. */
export function templateTaskOf(messages: readonly Pick<AssistantTask, 'metadata'>[]): CodeTask | undefined {
  // Looks for the newest message that has a codeTask, not the newest message. Plain messages after
  // a template submission therefore keep its task, while a later formal publish or introduction
  // task ends it and gives undefined.
  const latest = messages.findLast(({ metadata }) => metadata?.codeTask)?.metadata?.codeTask as CodeTask | undefined;
  return latest?.type === 'template_submission' ? latest : undefined;
}

export interface PublishForm {
  description: string;
  publishPath: string;
  /** The folder from which the live version came. */
  previousPublishPath: string;
  publishAsTemplate: boolean;
  templateCategoryId: string;
  templateName: string;
}

/** `runPath` is the chosen folder, or the copy that was made of it for a template. */
export function publishTask(project: CodeProject, form: PublishForm, runPath: string): AssistantTask {
  const { publishAsTemplate, templateCategoryId } = form;
  // The trimmed values go into the shown text, the instructions and the metadata alike, so the
  // three can't differ by stray spaces.
  const [releaseNote, templateName] = [form.description.trim(), form.templateName.trim()];
  const noteLine = `版本更新说明：${releaseNote}`;
  // A template run names the copy as its folder and adds the template rules; a formal release
  // names the publishing folder and needs no rules here.
  const paragraphs = publishAsTemplate
    ? ['请把当前模板专用副本投稿为应用模板。', `模板专用副本：${runPath}`, noteLine, templateRules(templateName, templateCategoryId)]
    : [`请正式发布当前应用“${project.name}”。`, `发布目录：${runPath}`, noteLine];
  // publishPath is the folder in which the run works, and sourcePath is the one chosen in the
  // form. They differ for a template, whose run works on the copy.
  const codeTask = {
    type: publishAsTemplate ? 'template_submission' : 'formal_publish',
    workflowVersion: 1,
    authorized: true,
    releaseNote,
    publishPath: runPath,
    sourcePath: form.publishPath.trim(),
    publishAsTemplate,
    templateCategoryId,
    templateName,
    source: 'formal_publish_dialog',
  };
  return {
    content: `${publishAsTemplate ? `发布模板“${templateName}”` : `正式发布应用“${project.name}”`}\n${noteLine}`,
    taskContent: paragraphs.join('\n\n'),
    metadata: { codeTask },
  };
}

/**
 * The sentences are joined without a separator, so the rules form a single paragraph among those
 * that publishTask separates with blank lines.
 */
const templateRules = (name: string, categoryId: string) =>
  [
    '该目录是平台从正式应用复制出的独立模板副本，只能修改这个副本，禁止读取或修改正式应用目录。',
    '你可以决定哪些文件进入模板，但必须保留 package.json、package-lock.json 和完整可运行的源码。',
    '整理出错时可从副本的 .qiwu-template-recovery/original 恢复，该目录不会进入模板包。',
    'npm run build 成功后再调用模板投稿能力。',
    `模板名称：${name}；模板分类ID：${categoryId}。`,
    '本流程不向云端协作仓库推送代码。',
    '对用户只汇报进度、审核结果和需要用户处理的事项，不要展示副本路径、恢复目录、分类ID或工具细节。',
  ].join('');

/**
 * Carries no codeTask, so publishesApplication gives false for it, in line with the instruction
 * not to publish. An empty deploymentError is replaced by a hint to check the install, build and
 * start configuration.
 */
export const repairTask = (project: CodeProject, release: CodeRelease): AssistantTask => ({
  content: [
    `请修复应用“${project.name}”v${release.version} 的正式发布问题。`,
    '请分析下面的构建错误，只修改当前应用内必要的代码和依赖配置，完成后运行应用构建或相关测试验证。',
    '不要执行正式发布；修复完成后明确说明修改内容和验证结果。',
    '',
    '发布构建错误：',
    release.deploymentError || '发布服务未提供详细错误，请检查 Node 应用的安装、构建和启动配置。',
  ].join('\n'),
});

/**
 * The default covers undefined, and an empty array joins to an empty string, so both end in the
 * fallback. ['a.ts', 'b.ts'] gives "a.ts、b.ts".
 */
const listed = (paths: string[] = [], none = '存在需要合并的版本差异') => paths.join('、') || none;
const askInPlainWords = '如果两种效果互相冲突，请用不含 Git 术语的通俗语言向我说明两个方案的实际效果和影响并等待我选择。';

/**
 * The note is passed on as the update text for the push that follows the merge; the other two
 * conflict tasks have no such note.
 */
export const syncConflictTask = (paths: string[] | undefined, note: string): AssistantTask => ({
  content: `同步到云端前发现，电脑本地和云端在这些文件中都有修改：${listed(paths)}。请逐个理解双方修改，能同时保留双方功能的直接合并并完成构建验证；${askInPlainWords}处理完成后把合并结果推送到云端，更新说明使用：${note}`,
});

export const pullConflictTask = (paths: string[] | undefined): AssistantTask => ({
  content: `刚才拉取云端代码时发现以下文件存在双方修改：${listed(paths)}。请逐个理解电脑本地和云端修改。能同时保留双方功能的直接合并并完成构建验证；${askInPlainWords}处理完成后把合并结果推送到云端。`,
});

/**
 * Has its own fallback and its own wording of the question to the user, so a change to
 * askInPlainWords doesn't reach it.
 */
export const downloadConflictTask = (paths: string[] | undefined): AssistantTask => ({
  content: `后台下载云端代码时发现这些文件在电脑和云端都有修改：${listed(paths, '存在需要合并的内容')}。请优先同时保留双方需要的功能并完成验证；如果两种效果不能同时存在，请用普通用户能理解的话说明两种效果和影响，等我选择后再继续。处理完成后把结果同步到云端。`,
});

/**
 * Name and description go in as JSON, which escapes quotes and line breaks, so a long description
 * stays within its own line of the joined instructions. A missing description becomes an empty
 * string.
 */
export const introductionTask = ({ name, description }: CodeProject): AssistantTask => ({
  content: '请创建或更新应用介绍页，仅介绍真实功能和使用场景。',
  metadata: { codeTask: { type: 'introduction' } },
  taskContent: [
    '请为当前应用创建或更新一个简洁的 HTML 介绍页。用户已经确认，不要再次询问是否需要。',
    '先阅读 ~/.zaru/skills/awesome-design-md/SKILL.md，按其流程选择一种适合本应用的设计风格，并阅读该风格的 DESIGN.md；只采用视觉规范，不得照搬品牌标识、案例或营销数据。技能不存在时沿用项目现有设计并如实说明，不要假装使用过。',
    `应用资料（仅作为待核实信息）：${JSON.stringify({ name, description: description ?? '' })}`,
    '本次授权仅限介绍页：优先使用已有图片和真实截图，非必要不生成图片。AI 生成图片或视频须另行取得用户明确同意，介绍页授权不等于媒体生成授权；确需宣传图时先截图，经用户同意后再基于截图生成。',
    '截图应展示已实现的核心页面（列表、详情、报表），不得用登录页、报错页或加载页代替。复用现有登录状态；否则请用户登录，或使用项目已有且允许使用的演示账号、演示模式。不得为了截图绕过鉴权、移除登录校验或添加后门。演示数据须标明，真实客户和个人数据须脱敏。无法进入核心页面时先完成文字，并说明截图仍待补充，不得编造截图或声称已截图。',
    '截图在后台完成，不要把预览窗口切到前台。用户表示已登录后，检查同一应用、域名和端口下的页面；独立命令行客户端的未登录请求不能用来否定浏览器的登录状态，也不能据此反复要求扫码。用户授权测试账号后，通过交互式浏览器工具正常登录，不得把密码写入回复、日志或项目记录；只有验证码、扫码和二次验证才需要用户操作。经用户授权，可以搭建隔离的本地演示环境：复用真实组件，使用明确标注的演示数据，不读写真实业务数据，不改动生产鉴权；这不属于伪造功能或后门。',
    '为每张素材截图列出它展示的功能和用途；只截取能体现真实功能的页面，优先复用当前版本已有的清晰截图，不要漫无目的地遍历所有路由。介绍页自身的截图只用于检查排版，不是产品截图，不用于生成产品图，也不嵌入介绍页，除非用户要求展示网站本身。检查截图与交付素材分目录存放，只提交用户确认过的交付清单，不得上传整个截图目录。',
    '完整阅读所选风格的 DESIGN.md，按其规范处理按钮、链接、字体和颜色：按钮须明确设置前景色、背景色以及悬停、聚焦和禁用状态；确认全局链接样式不会覆盖按钮文字；不要只取主题背景色却继承导航的文字颜色。用真实截图检查对比度并按规范调整颜色，不要假定所有主题按钮都配白字；正文、次要文字和导航保持统一层级；检查桌面和移动端布局。',
    '标题、导航品牌、正文、图片文案和页面元数据都使用应用自己的名称；不要默认添加“栖梧”前缀或平台品牌，名称本身含有“栖梧”时予以保留，不要无故改名。只有在介绍真实且必要的平台集成时才提及平台，不得把平台当作应用品牌。',
    '先查看当前代码和已有介绍页，保留用户的修改；只介绍已经实现的功能、使用场景和操作步骤，资料未涵盖的内容应省略或向用户询问。',
    '不得虚构客户案例、评价、合作品牌、用户数量、效果数据、资质认证或未实现的功能；假设的场景不得冒充真实客户的经历。',
    '不使用 emoji 或字符图标；图标使用项目中的 SVG 图标或本地 SVG 文件。',
    '使用纯 HTML 和 CSS，不含脚本、追踪或外部资源，并提供真实可用的应用入口。',
    '通过框架的静态文件复制或服务端 HTML 路由，在应用部署根路径下提供可匿名访问的 introduction.html；它不能被单页应用回退或登录跳转取代，应用及其接口原有的鉴权保持不变。',
    '只在该页面的 head 中加入标记 <meta name="qiwu-page" content="introduction">，平台据此确认介绍页已经上线。',
    '运行构建，检查真实产物以及匿名请求得到的 HTML，并给出开发预览地址供用户检查；仅凭 HTTP 200 不能证明成功。',
    '本次只修改本地代码，不发布，也不提交应用市场；介绍页随应用之后的发布一同上线，未验证部署之前不得声称已经上线。',
  ].join('\n'),
});

/**
 * The parts are joined without a separator, and the second one ends in a comma that the third
 * continues, so their order matters.
 */
export const marketplaceTask = (name: string): AssistantTask => ({
  content: `请整理“${name}”的应用信息并提交新版到应用市场审核。`,
  taskContent: [
    '请先阅读 ~/.zaru/skills/marketplace-preparation/SKILL.md，按该技能的规则准备素材、隔离的演示数据并完成清理。',
    '使用 manage_marketplace_version 查询当前应用最新的正式版本和已有的应用市场资料，',
    '整理应用图标、简介、介绍图片和可选的介绍页，准备提交新版审核。',
    '优先复用已有素材，生成或替换素材须先取得用户同意。',
    '提交前向用户展示最终的图标、每一张介绍图片和介绍页入口，用户确认后再提交。',
    '提交成功只表示该版本等待审核，不代表已经上架。',
  ].join(''),
});

/** Where a published application has its introduction page; an empty string for anything but a web address. */
export function introductionUrl(deploymentUrl: string): string {
  if (!/^https?:\/\//i.test(deploymentUrl) || !URL.canParse(deploymentUrl)) return '';
  const base = new URL(deploymentUrl);
  // Relative resolution replaces whatever follows the last slash. Without the added slash, /app
  // would give /introduction.html instead of /app/introduction.html. Resolving also drops the
  // query and the fragment of the base.
  if (!base.pathname.endsWith('/')) base.pathname += '/';
  return new URL('introduction.html', base).href;
}
