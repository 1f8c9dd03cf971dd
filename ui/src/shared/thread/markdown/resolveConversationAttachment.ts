import { useEffect, useState } from 'react';
import { qiwu } from '../../../host/desktop';
import { downloadFile, reportUiError, resolveTodoAssetUrl, toast, useCachedUrls } from '../../../kit';
import { classifyMessageLink, type MessageLinkKind } from './messageLinks';

interface AttachmentResolution {
  kind: MessageLinkKind;
  remoteUrl: string;
  displayUrl?: string;
  available: boolean;
  /** The text of the attachment's button. */
  label: string;
  activate(): void;
}

const report = (error: unknown, operation: string) =>
  reportUiError(error, { kind: 'resource', feature: 'conversation-attachment', operation });

/** The address from which a network attachment is loaded. */
export const toRemoteUrl = (url: string) => (url.startsWith('//') ? `https:${url}` : resolveTodoAssetUrl(url));

/**
 * Where a file named in a message is, and what its button does. A local file is only ever shown in its folder, never opened. A remote one
 * is requested only when it is shown as a picture, or when the user downloads it.
 */
function useConversationAttachment(
  url: string,
  fileName: string,
  projectRoot?: string,
  deviceId?: string,
  isPicture = false,
): AttachmentResolution {
  const kind = classifyMessageLink(url);
  const remoteUrl = kind === 'network' ? toRemoteUrl(url) : '';
  const cachedUrls = useCachedUrls([isPicture ? remoteUrl : '']);
  const key = JSON.stringify([url, projectRoot, deviceId]);
  const [located, setLocated] = useState<{ key: string; previewUrl?: string }>();

  useEffect(() => {
    if (kind !== 'local' || !qiwu) return;
    let cancelled = false;
    qiwu.conversationLocalResource({ url, projectRoot, deviceId }).then(
      file => !cancelled && setLocated({ key, previewUrl: file.available ? file.previewUrl : undefined }),
      error => {
        report(error, 'locate-file');
        if (!cancelled) setLocated({ key });
      },
    );
    return () => {
      cancelled = true;
    };
  }, [kind, key, url, projectRoot, deviceId]);

  async function reveal() {
    try {
      if ((await qiwu!.conversationLocalResource({ url, projectRoot, deviceId, reveal: true })).available) return;
      setLocated({ key });
      toast.info('不支持打开：文件不在当前设备上');
    } catch (error) {
      report(error, 'reveal-file');
      toast.error('定位文件失败，请重试');
    }
  }

  if (kind === 'network') {
    const displayUrl = cachedUrls[remoteUrl] ?? remoteUrl;
    return { kind, remoteUrl, displayUrl, available: true, label: '下载', activate: () => void downloadFile(displayUrl, fileName) };
  }
  const answer = located?.key === key ? located : undefined;
  if (answer?.previewUrl) return { kind, remoteUrl, displayUrl: answer.previewUrl, available: true, label: '打开文件夹', activate: reveal };
  const checking = kind === 'local' && qiwu && !answer;
  return { kind, remoteUrl, available: false, label: checking ? '检查文件…' : '不支持打开', activate() {} };
}

/** A hook. */
export const resolveConversationAttachment = useConversationAttachment;
