/*
 * Pairs a rich text field with its raw value, then shows two styles of single choice. Each edit
 * replaces `body`, and the block below prints that HTML as plain text, so the effect of formatting
 * or of an inserted variable can be read directly.
 */
import { useState } from 'react';
import { Box, PageContainer, PageHeader, PickCard, RadioChip, RadioGroup, RichTextField, Typography } from '..';

/**
 * `value` is the name that stands between the double braces in the text, as in
 * `{{candidateName}}`; the label is for the reader.
 */
const variables = [
  { value: 'candidateName', label: '候选人姓名' },
  { value: 'positionName', label: '岗位' },
  { value: 'entryDate', label: '入职日期' },
];

export default function RichText() {
  const [body, setBody] = useState(
    '<p>您好，{{candidateName}}：</p><p>很高兴通知您，您已通过<b>全部面试</b>。请在三日内<a href="https://example.com">确认入职</a>。</p>',
  );
  // Must equal the value of one of the chips, or none would appear selected.
  const [look, setLook] = useState('short');
  // Holds the key of the chosen card. Comparing it with each key leaves exactly one card chosen,
  // as the surrounding `radiogroup` role promises.
  const [card, setCard] = useState('a');
  return (
    <PageContainer sx={{ gap: 2 }}>
      <PageHeader title="正文和单选" />
      <RichTextField
        label="模板内容"
        value={body}
        onChange={setBody}
        blockFormats
        variables={variables}
        placeholder="请输入模板内容…"
        minHeight={200}
      />
      <Typography variant="caption" component="pre" sx={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>
        {body}
      </Typography>
      <RadioGroup row value={look} onChange={(_, next) => setLook(next)} sx={{ gap: 1 }}>
        <RadioChip value="short" label="精简" />
        <RadioChip value="long" label="详细" />
        <RadioChip value="none" label="不可用" disabled />
      </RadioGroup>
      <Box role="radiogroup" aria-label="模型" sx={{ display: 'flex', gap: 1.5 }}>
        {['a', 'b'].map(key => (
          <PickCard key={key} role="radio" chosen={card === key} onPick={() => setCard(key)}>
            <Typography sx={{ fontWeight: 600 }}>方案 {key.toUpperCase()}</Typography>
            <Typography variant="caption">整张卡片都可以点击</Typography>
          </PickCard>
        ))}
      </Box>
    </PageContainer>
  );
}
