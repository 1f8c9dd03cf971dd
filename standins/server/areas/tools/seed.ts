/**
 * Defines what a cloud skill consists of and the two offered at the start, one for weekly reports
 * and one for lists of invoices. An entry and its `SKILL.md` use the same description constant, so
 * the listing and the package agree.
 */
export interface CloudSkill {
  name: string;
  version: string;
  description: string;
  /** The package's files by path. */
  files: Record<string, string>;
}

/**
 * Trimming removes the line breaks around the template texts. Name and description go into the
 * front matter unquoted, so they must stay on one line.
 */
const skillMd = (name: string, description: string, body: string) =>
  `---\nname: ${name}\ndescription: ${description}\n---\n\n${body.trim()}\n`;

const weekly = '整理一周工作并写成周报时使用，例如“写一份周报”。';
const invoices = '核对一批发票或整理报销材料时使用，例如“把这些发票做成清单”。';

/** The skills that the platform offers at the start. */
export const cloudSkills: CloudSkill[] = [
  {
    name: 'weekly-report',
    version: '1.2.0',
    description: weekly,
    files: {
      'SKILL.md': skillMd(
        'weekly-report',
        weekly,
        `
# 写周报

1. 读取本技能目录中的 template.md，按它的结构写，不增减标题。
2. 内容只来自用户给出的材料；缺少的部分写“本周没有”，不编造。
3. 每条以动词开头，写明结果和数字，不超过 40 个字。
4. 保存为工作目录中的 周报.md，并告诉用户文件的位置。
`,
      ),
      'template.md': '# 本周周报\n\n## 完成的工作\n\n## 遇到的问题\n\n## 下周计划\n',
    },
  },
  {
    name: 'invoice-list',
    version: '1.0.1',
    description: invoices,
    files: {
      'SKILL.md': skillMd(
        'invoice-list',
        invoices,
        `
# 整理发票

1. 逐张读取发票，记录：开票日期、销售方、项目、不含税金额、税额、价税合计、发票号码。
2. 检查价税合计是否等于不含税金额加税额，发票号码是否重复。
3. 写成 发票清单.csv，按开票日期排序，最后一行是合计。
4. 在回复中列出有疑问的发票和原因；看不清的字段写“无法确认”，不要猜。
`,
      ),
    },
  },
];
