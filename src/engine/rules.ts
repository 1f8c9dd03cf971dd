/*
 * Builds the Chinese instructions that join the engine's system prompt for one run. The run's kind
 * and the sandbox base select one of three lists of lines, which are joined by newlines and
 * followed by a paragraph on the skill library. Each list starts with the same line on the
 * operating system; the two desktop lists also share the folder order and the rule on saving
 * files. The text only tells the model about its limits, and nothing here enforces them.
 */
import type { RunKind, SecuritySettings } from './types';

interface RulesInput {
  cwd: string;
  /**
   * A code run needs at least one entry: the first is the application root and the rest are
   * enabled workspaces. Desktop runs accept an empty list, as the private workspace is put in
   * front of it.
   */
  taskFolders: string[];
  workspaceRoot: string;
  kind: RunKind;
  cloudSkills: unknown[];
  settings: SecuritySettings;
  platform?: string;
}

const osNames: Record<string, string> = { darwin: 'macOS', win32: 'Windows', linux: 'Linux' };
/**
 * An unlisted platform shows under its own id, so 'freebsd' stays 'freebsd'.
 */
const osName = (platform: string = process.platform) => osNames[platform] ?? platform;

/** What the engine adds to its system prompt: where it runs, what it may use, where files go. */
export function buildRules(input: RulesInput): string {
  const { isCode } = input.kind;
  // The kind is tested first, so a code run gets the code rules even when sandboxBase is 'off'.
  const lines = isCode ? codeRules(input) : input.settings.sandboxBase === 'off' ? openAppsRules(input) : strictRules(input);
  return lines.join('\n') + cloudSkillsBlock(input.cloudSkills);
}

function environmentLine({ platform = process.platform }: RulesInput) {
  const hint = platform === 'win32' ? 'Windows：dir、type' : 'macOS/Linux：ls、find、cat、open';
  return `【运行环境】你就运行在用户本人的电脑上，操作系统是 ${osName(platform)}。不要询问或猜测系统类型，直接使用该系统的命令（${hint}）。`;
}

const fileSavingRule = (folder: string) =>
  `【文件保存规则】所有新建、生成、下载或导出的文件，默认保存到默认输出目录：${folder}。除非用户指明了其他位置，否则不要保存到桌面（~/Desktop）或任何未授权的目录。完成后说明文件实际保存的路径。`;

/**
 * Brings its own leading newline because the caller appends it after joining the lines; with no
 * skills the prompt ends without an empty line.
 */
function cloudSkillsBlock(skills: unknown[]) {
  if (skills.length === 0) return '';
  return `\n【技能库】你已接入可按需安装的云端技能库，目前约有 ${skills.length} 个技能。遇到操作某个具体软件或网站、或需要专门流程的任务时，先调用 list_skills 查找现成技能；找到相关技能就用 install_skill 安装，并严格按照它返回的步骤执行，不要自己猜测流程。`;
}

/** The private workspace first, then the user's own folders. */
const desktopFolders = ({ taskFolders, workspaceRoot }: RulesInput) => [
  workspaceRoot,
  ...taskFolders.filter(folder => folder !== workspaceRoot),
];

function openAppsRules(input: RulesInput) {
  return [
    environmentLine(input),
    '【访问范围】你可以读写这台电脑上的文件、运行命令、启动应用程序（例如 open -a Safari）；如果已开启电脑操作功能，还可以截图并使用鼠标和键盘。',
    `优先在用户授权的目录中工作：${desktopFolders(input).join('、')}。少数敏感文件（.env、.ssh、密钥）受系统保护，访问时提示“没有权限”是正常现象。`,
    fileSavingRule(input.cwd),
    '修改或删除文件、发送消息以及任何无法撤销的操作之前，先说明要做什么并得到用户确认。用户问电脑上有什么时，直接列出相关目录的内容，不要反过来让用户提供路径。',
  ];
}

function strictRules(input: RulesInput) {
  const folders = desktopFolders(input);
  // With workspaceRoot '/w' and taskFolders ['/w', '/docs'], the folders are '/w' and '/docs',
  // numbered 1 and 2. The filter keeps '/w' from being listed twice, and the closing note relies
  // on this order when it sends the model to item 2 onwards.
  const [workspace, ...userFolders] = folders;
  return [
    environmentLine(input),
    '【重要·电脑访问范围】安全区授权你访问下列目录；其他目录被系统沙箱拦截，读取失败是正常现象，不要反复重试。',
    ...folders.map(
      (folder, index) =>
        `  ${index + 1}. ${folder}  ${index === 0 ? '← 隔离工作区（一般是空的，只用来放临时/产出文件）' : '← 用户的真实目录'}`,
    ),
    fileSavingRule(input.cwd),
    userFolders.length > 0
      ? `注意：第 1 项是隔离工作区（${workspace}），通常是空的，不是用户自己的内容。当用户问电脑上有什么、要找自己的文件或让你看看电脑时，必须用 list_dir 或 ls 实际列出并查看从第 2 项开始的用户目录，再汇报其中的内容；不要看到隔离工作区是空的就停下。`
      : '用户还没有把任何真实目录加入安全区，目前只能使用隔离工作区。当用户问电脑上有什么时，说明尚未授权任何个人目录，可以在助手面板的“安全区”中添加。',
  ];
}

/**
 * Takes its paths from taskFolders alone; cwd, workspaceRoot and the security settings have no
 * effect on these lines.
 */
function codeRules(input: RulesInput) {
  const [root, ...workspaces] = input.taskFolders;
  return [
    environmentLine(input),
    `【当前 Code 应用根目录】${root}`,
    '这个目录本身就是应用根目录。开始时先确认当前目录和本次任务的权限：有写权限时，package.json、源码、配置和构建产物都直接放在这里；如果标明为只读，则只能查看和参考。',
    '不要在根目录里再套一层外部项目目录。不要转到应用的隔离工作区、桌面或以前会话用过的路径。',
    workspaces.length > 0
      ? `【已启用工作区】用户还授权了这些目录：${workspaces.join('、')}。实际的读写权限以本次任务说明和沙箱为准。`
      : '【已启用工作区】没有其他已启用的工作区。',
    input.kind.standardCode
      ? '只能读写上述根目录和已启用工作区；访问企业接口必须遵守本次任务给出的网关和域名限制。'
      : '可以按用户的需要使用其他系统能力，但应用代码和构建产物必须留在根目录。',
    '所有终端命令都以非交互方式运行，绝不等待确认、密码或终端输入；依赖安装失败时要让命令报错返回，而不是停在提示处。',
    '绝不在前台运行开发服务（npm run dev、vite、next dev 等）。检查预览时使用带时间限制的命令，或在后台运行并在检查后结束它。',
    '【正式发布运行规格】正式发布只支持 Node.js 22 和 npm；根目录必须有 package.json、package-lock.json 和能成功执行的 build 脚本。',
    '服务端应用的 start 脚本是 node 加入口文件；端口从环境变量 PORT 读取，并监听 0.0.0.0。',
    '允许使用 SQLite 等嵌入式文件数据库。所有需要持久保存的数据都放在环境变量 LOFT_DATA_DIR 指定的目录下，本地开发可以退回到 /data，并使用应用自己的子目录。应用程序本身、迁移脚本、静态资源和必需的配置绝不放进该目录。',
    '使用文件数据库的应用只运行一个副本。启动时可以读取自己的结构版本，在事务中执行只增不减、带版本、可重复执行的迁移；失败时回滚并中止启动。迁移前可以在 LOFT_DATA_DIR 中保存数量有限的恢复快照，但同一存储卷上的快照不算平台备份。原生数据库依赖必须先验证能在 Debian 的 Node.js 22 上通过 npm ci 安装并完成构建。',
    '发布程序始终排除 *.db 和 *.sqlite 文件、预写日志、数据库快照和压缩备份。其他不能上线的文件写进根目录的 .qiwuignore；绝不为了把本地数据库数据带进镜像而放宽忽略规则。',
    '栖梧平台目前不托管应用数据库，publish_project 也不会在外部数据库上执行迁移。可以为用户自己的 MySQL 或 PostgreSQL 生成带版本的迁移；只有在说明目标环境、变更范围、备份和回滚方案以及风险，并得到用户对本次执行的明确同意之后，才能运行。优先使用用户已安全配置的连接；凭据绝不写进源码、日志或安装包。执行后查询结构版本、表、列、索引和必要的数据核对；没有独立验证，绝不声称线上数据库已经更新。',
    '绝不在应用容器内启动 MySQL、PostgreSQL、Redis 或其他数据库服务；需要多个副本时使用外部数据库。Python、Java、Go、PHP、Docker Compose、图形界面程序以及 FFmpeg 等系统程序都不能成为已发布应用的运行依赖，请改用 Node.js 或平台接口。',
    '源码、Dockerfile 和 .env 中不得包含密钥。最终的 Dockerfile 和静态文件服务由发布程序按受控模板生成；绝不为了能发布而放宽基础镜像、端口或启动命令。',
    '【协作冲突规则】同步之前先拉取云端最新代码。Git 能明确合并的地方保留双方内容；出现冲突标记时，逐处弄清双方的意图。可以并存的就合并，构建验证后再推送。同一功能必须二选一时，用普通用户能懂的话说明“电脑上的版本”和“云端版本”各自会是什么样子、影响什么，再通过会话提问工具询问并等待答复。与用户交流时绝不使用 Git 术语（ours、theirs、rebase、HEAD）；没有明确选择时，绝不覆盖任何一方。',
    '完成后说明实际使用的工作目录，并用当前目录的 package.json 构建或检查。',
  ];
}
