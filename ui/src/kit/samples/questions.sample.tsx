/*
 * Opens the kit's questions from buttons and prints what each one resolves to. `confirm` and
 * `askText` return promises and may take an operation to run; here the operations are mere waits,
 * one of which ends in an error. Each button hands its promise to `showAnswer`, the one place
 * where the answer is written.
 */
import { useState } from 'react';
import { askText, Button, confirm, PageContainer, PageHeader, Stack, Typography } from '..';

/**
 * Resolves without a value after `ms`, in place of a real request.
 */
const later = (ms: number) => new Promise<void>(done => setTimeout(done, ms));

export default function Questions() {
  const [answer, setAnswer] = useState('');
  // The question is already open when its promise arrives here. The previous answer stays visible
  // until the new one settles, and `String` makes any result printable, so a boolean false appears
  // as the word "false".
  const showAnswer = async (question: Promise<unknown>) => setAnswer(String(await question));
  return (
    <PageContainer>
      <PageHeader title="提问" description="等待操作结束后才关闭；失败时留在原处说明原因" />
      <Stack direction="row" spacing={1} sx={{ flexWrap: 'wrap', rowGap: 1 }}>
        <Button
          variant="outlined"
          onClick={() =>
            showAnswer(
              confirm({ message: '确定删除“2025 年度采购框架合同”吗？删除后无法恢复。', danger: true, confirmText: '删除' }, () =>
                later(900),
              ),
            )
          }
        >
          删除
        </Button>
        <Button
          variant="outlined"
          onClick={() =>
            showAnswer(
              confirm('确定停用“王小明”吗？', async () => {
                // The short wait comes first so that the busy state can be seen before the
                // failure.
                await later(300);
                // Rejects the operation's promise, which is how the question learns that the
                // operation failed; the message is the reason meant for the user.
                throw new Error('该成员还有 3 个待审批的申请，请先转交');
              }),
            )
          }
        >
          会失败的操作
        </Button>
        <Button
          variant="outlined"
          onClick={() =>
            showAnswer(
              confirm({
                title: '开启自动续费',
                message: '开启后每月 1 日从团队余额扣除。\n余额不足时会提前三天提醒团队负责人。',
                confirmText: '我知道了',
                notice: true,
              }),
            )
          }
        >
          说明
        </Button>
        <Button
          variant="outlined"
          onClick={() =>
            showAnswer(
              askText(
                {
                  title: '取消订单',
                  message: '取消后不能恢复，供应商会收到通知。',
                  label: '取消原因',
                  multiline: true,
                  busyText: '取消中…',
                  confirmText: '取消订单',
                },
                () => later(600),
              ),
            )
          }
        >
          填写原因
        </Button>
        <Button
          variant="outlined"
          onClick={() => showAnswer(askText({ title: '插入链接', message: '', label: '链接地址', start: 'https://' }))}
        >
          填写链接
        </Button>
      </Stack>
      <Typography sx={{ mt: 2 }}>回答：{answer}</Typography>
    </PageContainer>
  );
}
