/*
 * Places the two kinds of feedback side by side: buttons that raise a short toast in each of four
 * severities, and alerts that stay on the page.
 */
import { Button, NoticeAlert, PageContainer, PageHeader, Stack, toast } from '..';

/**
 * Each severity yields two alerts, one with the default colours and one with `semantic`, eight in
 * all. The key suffix keeps the two siblings of a severity apart.
 */
export default function Notices() {
  return (
    <PageContainer>
      <PageHeader title="提示" description="短的结果用 toast，留在页面上的说明用 NoticeAlert" />
      <Stack direction="row" spacing={1} sx={{ mb: 2, flexWrap: 'wrap' }}>
        <Button onClick={() => toast.success('已保存')}>成功</Button>
        <Button onClick={() => toast.info('已复制')}>说明</Button>
        <Button onClick={() => toast.warning('文件太大，已跳过')}>提醒</Button>
        <Button onClick={() => toast.error('网络连接已断开，请检查网络后重试。本次修改没有保存。')}>失败</Button>
      </Stack>
      <Stack spacing={1}>
        {(['success', 'info', 'warning', 'error'] as const).flatMap(severity => [
          <NoticeAlert key={severity} severity={severity}>
            合同台账已读取，共 128 份
          </NoticeAlert>,
          <NoticeAlert key={`${severity}-semantic`} severity={severity} colorMode="semantic">
            合同台账已读取，共 128 份
          </NoticeAlert>,
        ])}
      </Stack>
    </PageContainer>
  );
}
