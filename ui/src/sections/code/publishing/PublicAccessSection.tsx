/*
 * Loads a project's public access state, shows it, and lets a manager request or cancel access. A
 * click in `AccessState` goes to `ask`, which checks and confirms, then to `change`, which sends
 * the request and writes the answer into `record`, so the view updates without another load.
 * Failures of loading and refusals made here share one alert with a retry button.
 */
import { useState } from 'react';
import { type CodeAppPublicAccess, enterpriseApi } from '../../../api';
import {
  Box,
  Button,
  confirm,
  IconButton,
  Link,
  LoadingBlock,
  NoticeAlert,
  outsideLink,
  type Question,
  RefreshIcon,
  Tooltip,
  useRecord,
  useSave,
} from '../../../kit';
import { caption, column, heading, row } from '../looks';
import { publicAccessAction } from '../model/releaseStates';
import { withUserMessage } from '../store/failures';

const questions: Record<'submit' | 'cancel', Question> = {
  submit: {
    title: '申请公开访问',
    message:
      '应用对外公开访问须经栖梧AI审核，以防止违法违规内容或功能对外传播。申请公开后，每次发布新版本（含回滚）都需重新审核；审核期间仅限栖梧AI内使用。企业已开启「允许自建应用在浏览器打开」时会自动审核通过并保留记录；平台关闭公开后，需重新申请并经人工审核通过。',
    confirmText: '确认并提交',
    cancelText: '取消公开',
  },
  cancel: {
    title: '取消公开访问',
    message: '取消后，当前应用仅限栖梧AI内使用，待审核申请也会撤回。后续发布不会自动恢复公开。',
    confirmText: '确认取消公开',
    cancelText: '保留公开',
  },
};

/** Shows whether the published application can be opened in an ordinary browser, and lets the user request that. */
export function PublicAccessSection({ projectId }: { projectId: string }) {
  // The wrapper supplies the message for a failed load, which reaches the alert through
  // `record.error`.
  const record = useRecord('code-public-access', projectId, id =>
    withUserMessage('访问范围加载失败', () => enterpriseApi.getCodeAppPublicAccess(id)),
  );
  const change = useSave(
    'code-public-access',
    async (action: 'submit' | 'cancel') => {
      const send = action === 'submit' ? enterpriseApi.submitCodeAppPublicAccess : enterpriseApi.cancelCodeAppPublicAccess;
      // The answer is used only for its `access`, so `canManage` has to be filled in. True is
      // right here because the action button is disabled for everyone else.
      record.set({ canManage: true, access: (await send(projectId)).access });
    },
    { report: 'caller' },
  );
  const [refusal, setRefusal] = useState('');
  const [reloading, setReloading] = useState(false);
  // Covers the first load as well as a refresh started here, so neither the refresh nor the action
  // button can be pressed during either.
  const busy = record.loading || reloading;
  // A refusal raised by `ask` hides a load error until the next reload clears it.
  const error = refusal || record.error;

  async function reload() {
    setRefusal('');
    setReloading(true);
    await record.reload();
    setReloading(false);
  }
  // Requesting access needs a published application, so an unpublished one gets a message and no
  // dialog. Cancelling has no such condition. The request is sent only from the confirm callback.
  function ask(action: 'submit' | 'cancel', { published }: CodeAppPublicAccess) {
    if (action === 'submit' && !published) return setRefusal('请先发布应用');
    void confirm(questions[action], () => change.run(action));
  }
  return (
    <Box component="section" aria-label="访问范围" sx={{ ...column, gap: 0.75 }}>
      <Box sx={{ ...row, gap: 0.5 }}>
        <Box component="h3" sx={heading}>
          访问范围
        </Box>
        <Tooltip title="刷新状态" describeChild>
          <span>
            <IconButton size="small" aria-label="刷新访问范围" disabled={busy} onClick={reload}>
              <RefreshIcon sx={{ fontSize: 16 }} />
            </IconButton>
          </span>
        </Tooltip>
      </Box>
      {error && (
        <NoticeAlert severity="error" colorMode="semantic" action={<Button onClick={reload}>重试</Button>}>
          {error}
        </NoticeAlert>
      )}
      {record.loading && <LoadingBlock height={64} label="正在加载访问范围" />}
      {record.value && <AccessState {...record.value} busy={busy} onAction={ask} />}
    </Box>
  );
}

interface AccessStateProps {
  access: CodeAppPublicAccess;
  canManage: boolean;
  busy: boolean;
  onAction(action: 'submit' | 'cancel', access: CodeAppPublicAccess): void;
}

/**
 * Label, action and part of the disabled state come from `publicAccessAction`; missing rights or a
 * running load disable the button as well. The link appears only while access is allowed, so a
 * deployment URL alone isn't enough.
 */
function AccessState({ access, canManage, busy, onAction }: AccessStateProps) {
  const { label, action, disabled } = publicAccessAction(access);
  const link = access.allowed ? outsideLink(access.deploymentUrl) : undefined;
  // Conditions that don't hold leave false, '' or undefined, and the filter drops them all. The
  // texts double as React keys below, so they should differ from one another.
  const notes = [
    !canManage && '访问范围由应用所有者或管理员修改。',
    progressNote(access),
    access.reason,
    !access.published && '请先发布应用，再申请公开访问。',
  ].filter(note => typeof note === 'string' && note !== '');
  return (
    <>
      <Box sx={{ ...row, justifyContent: 'space-between' }}>
        {access.allowed ? '可在浏览器访问' : '仅限栖梧AI内使用'}
        <Button size="small" variant="outlined" disabled={!canManage || disabled || busy} onClick={() => onAction(action, access)}>
          {label}
        </Button>
      </Box>
      {notes.map(note => (
        <Box key={String(note)} sx={caption}>
          {note}
        </Box>
      ))}
      {link && <Link {...link}>打开应用 ↗</Link>}
    </>
  );
}

/**
 * Returns at most one note, the most immediate first: while a version is being published, a
 * pending review isn't mentioned. The final '' means nothing to say and is filtered out by
 * `AccessState`.
 */
function progressNote({ publishing, review, mode }: CodeAppPublicAccess) {
  if (publishing) return '新版本发布中，暂未开放浏览器访问。';
  if (review?.status === 'pending') return '公开申请审核中';
  return mode === 'blocked' ? '平台已关闭公开，可重新申请审核。' : '';
}
