/*
 * Renders a fixed Markdown answer with a list, a table, a quote and a link, next to a button that
 * copies the Markdown source, not the formatted text.
 */
import { Button, MarkdownMessage, PageContainer, PageHeader, SectionCard, useCopyMark } from '..';

/**
 * The backticks around `20%` are escaped because they would otherwise end the template literal.
 */
const content = `合同可以签署，但有 **两处** 需要先改：

1. 验收标准：写明期限和逾期未验收的后果
2. 违约金：约定上限，例如合同金额的 \`20%\`

| 条款 | 风险 | 建议 |
| --- | --- | --- |
| 验收 | 高 | 补充 |
| 保密 | 低 | 加入双方对等的义务 |

> 依据见 [民法典](https://www.example.com/law) 第五百一十条。`;

export default function Markdown() {
  const { copied, copy } = useCopyMark();
  return (
    <PageContainer>
      <PageHeader title="Markdown 文本" description="AI 的回答按标记排版，其中的 HTML 不会生效" />
      <SectionCard
        title="审查意见"
        extra={
          <Button variant="text" onClick={() => void copy('all', content)}>
            {copied ? '已复制' : '复制'}
          </Button>
        }
      >
        <MarkdownMessage content={content} />
      </SectionCard>
    </PageContainer>
  );
}
