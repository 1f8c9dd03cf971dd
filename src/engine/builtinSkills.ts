/**
 * Holds the instructions that the AI gets for drawing diagrams, reading images, checking web pages
 * and generating images. Each entry is a complete skill document: `skill` puts a header with name
 * and description in front of a Markdown body. The descriptions say when a skill applies and quote
 * typical requests, while the body gives the steps, limits and prohibitions. The texts name tools
 * and their parameters, such as `understand_image` with at most 6 paths, so they have to change
 * together with those tools.
 */
interface BuiltinSkill {
  name: string;
  /** The whole `SKILL.md`. */
  text: string;
}

/**
 * The name goes both into the field and into the header, so the two can't differ. Name and
 * description are inserted without quotes or escaping and must therefore stay on one line and be
 * valid as plain YAML values. Trimming the body lets the templates start and end with a line
 * break: `skill('a', 'b', '\nc\n')` ends its header with `---`, leaves one empty line, then has
 * `c` and a single line break.
 */
const skill = (name: string, description: string, body: string): BuiltinSkill => ({
  name,
  text: `---\nname: ${name}\ndescription: ${description}\n---\n\n${body.trim()}\n`,
});

/** Skills that every run gets, in addition to the one for marketplace listings. */
export const BUILTIN_SKILLS: BuiltinSkill[] = [
  skill(
    'make-diagram',
    '用户要画流程图、架构图、时序图、甘特图、思维导图、状态图，或柱状图、折线图、饼图时使用，例如“画个流程图”“把这些数据做成图表”。',
    `
# 制作图表

## 1. 选择写法
- 流程、架构、时序、甘特、思维导图、状态图：用 Mermaid。
- 柱状图、折线图、饼图：用 Mermaid 的 xychart-beta 或 pie；数据复杂时用 HTML 加 ECharts。
- 需要精确排版：手写 SVG。

## 2. 写源文件
把图的源码作为文件保存到工作目录，中文标签保持中文。

## 3. 渲染成图片
依次尝试下面的方式，每种只试一次，不要反复重试同一种：
1. 用 npx 运行 Mermaid 命令行渲染器，背景透明，输出 PNG；需要矢量图时输出 SVG。
2. HTML 图表在没有本机无头浏览器时，把可直接打开的 HTML 交给用户，并附一份静态的 Mermaid 版本。
3. SVG 转 PNG 用 rsvg-convert 或 sips（macOS）；都没有就保留 SVG。

## 4. 交付
- 给出图片的完整路径、源文件的路径，以及以后修改时要改哪一行。
- 所有方式都失败时如实说明并给出源码，绝不假装已经生成。
- 图片只能放进本次任务可写的目录（遵守文件保存规则），不要改动用户应用的其他文件。
`,
  ),
  skill(
    'read-image',
    '需要看懂图片时使用：设计稿、界面参考图、报错截图、线框图、图表截图，或自己截取的页面，例如“照这张图做”“看看这个报错截图”。',
    `
# 看懂图片

你无法直接读取图片像素，必须使用工具 understand_image（平台的识图模型）：
- paths：图片路径，相对于应用目录，每次最多 6 张。
- question：可选，想弄清的问题。

## 什么时候用
- 写界面代码之前，先看设计稿。
- 修复错误之前，先读报错截图。
- 用 capture_web_page 截图之后，检查自己的页面。

## 规则
- 图片必须在应用目录内；capture_web_page 返回的截图路径可以直接使用，其他目录外的图片先复制进来。
- 结果中标明“无法确认”的部分不能当作事实。
- 把所有问题放在一次调用里问完。
- 绝不安装 OCR 库或多模态模型。
`,
  ),
  skill(
    'preview-web-page',
    '需要看到网页真实效果时使用：前端改完后自查、与设计稿比对、检查响应式布局或某个组件的样子，例如“看看页面效果”“手机上显示正常吗”。',
    `
# 查看网页效果

截图来自应用里可见的预览窗口，并使用演示数据。先查询已有截图，再打开或复用项目预览；调用 capture_web_page 时通常只传 path，工具会找到真实端口并沿用登录状态。绝不为了截图重启服务；需要登录时使用获准的账号或隔离的演示环境。

## 步骤
1. 启动本地开发服务，记下端口。
2. 调用 capture_web_page：url 为本地地址；viewport 为 pc（1440×900）或 mobile（390×844），也可以用 width 和 height；fullPage 为 true 时截取整页；waitMs 最多 10000。
3. 用 understand_image 检查截图。
4. 修改后再次截图，直到正确为止。

## 规则
- 绝不安装 Puppeteer 或 Playwright，也不下载无头 Chromium。
- 只能截取本地地址（localhost、127.0.0.1）。
- 截图保存在项目之外、每个应用独立的缓存里。先用 list_screenshot_cache 查询（时间、用途、版本），没有或已过期时才重新截图；默认不清理还能复用的缓存。
- 检查响应式布局时，pc 和 mobile 各截一次。
`,
  ),
  skill(
    'generate-image',
    '需要图片素材时使用：插画、页面配图、横幅、背景、图标、占位图、封面，例如“生成一张封面图”“给页面配个插图”。',
    `
# 生成图片

优先使用真实截图和已有素材。只有得到用户明确同意才能生成：用户直接要求就是同意；同意制作介绍页、视频或发布应用，不等于同意生成图片。宣传图要以截图为参考，绝不虚构功能。生成是异步的。

## 1. 提交：generate_image
- userConfirmed：只有用户明确同意后才能为 true。
- prompt：主体、风格、颜色、构图、留白、用途。
- size：1:1、16:9、9:16、4:3 或 3:4，默认 1:1。
- count：1 到 4，默认 1。
- transparent：图标和贴纸用 true。
记下返回的 taskId。

## 2. 取结果：get_image_task
传入 taskId，可选 saveDir（子目录，例如 public/images）。第一次查询前等待约 10 秒。
- pending 或 running：等待 5 到 10 秒再查。不要不停地查询；也不要因为还没有结果就重新提交，那会再次计费。
- completed：图片已下载，返回完整路径。
- failed：把原因告诉用户，不要悄悄重试。

## 3. 使用
把图片放进应用并接入代码，说明它的路径和用途。在对话回复里，用 get_image_task 返回的 images 网址以 Markdown 图片语法展示；本地路径（files）只用在代码里。

## 规则
- 生成会消耗企业的图片额度；图标和简单图形优先用 SVG 或图标库。
- 绝不调用外部图片服务，也不安装本地模型。
`,
  ),
];
