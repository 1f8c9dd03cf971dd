/*
 * Keeps the share link of the current task at hand for a copy button. An effect requests it
 * whenever the task changes, and the returned function copies it or, if it isn't there yet, asks
 * once more.
 */
import { useEffect, useRef } from 'react';
import { collaborationApi } from '../../../api';
import { copyText, toast } from '../../../kit';

/** Fetches a task's link in advance, so that copying needs no wait. Returns the function that copies it. */
export function useShareLink(taskId: string): () => Promise<void> {
  // A ref, because the link is read only on a click and its arrival needs no render.
  const url = useRef('');

  useEffect(() => {
    let shown = true;
    // Drops the previous task's link at once, so a click before the answer can't copy it.
    url.current = '';
    console.info('[task-share-link] 请求任务分享链接，任务 ID：', taskId);
    collaborationApi.shareLink(taskId).then(
      answer => {
        console.info('[task-share-link] 分享链接接口返回，任务 ID：', answer.taskId, 'URL：', answer.url);
        // An answer that arrives after a task change or unmount is ignored; it belongs to the
        // earlier task.
        if (shown) url.current = answer.url;
      },
      error => console.warn('[task-share-link] 分享链接接口失败，任务 ID：', taskId, error),
    );
    return () => {
      shown = false;
    };
  }, [taskId]);

  return async function copyTaskShareLink() {
    console.info('[task-share-link] 用户点击复制任务链接，任务 ID：', taskId, 'URL：', url.current);
    try {
      // Requests only while the link is empty. If this fails too, it stays empty and the error
      // toast below is shown.
      url.current ||= (await collaborationApi.shareLink(taskId)).url;
    } catch (error) {
      console.warn('[task-share-link] 复制前重新获取分享链接失败，任务 ID：', taskId, error);
    }
    if (url.current) await copyText(url.current, '任务链接已复制');
    else toast.error('任务链接生成失败，请稍后重试');
  };
}
