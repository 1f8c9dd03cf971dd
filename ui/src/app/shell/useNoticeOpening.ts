/*
 * Takes a request to open a notice and ends in either opening its target in the current team or
 * switching teams first. A target that already names a team goes straight on. One without a team
 * is looked up on the server when there is enough to ask with, and the answer is written back to
 * the notice store. A shared counter lets only the latest request act after the wait.
 */
import { useEffect, useRef, useState } from 'react';
import { collaborationApi, type EnterpriseChoice, type NoticeTarget } from '../../api';
import { type DesktopNotice, noticeStore, serverNoticeId } from '../../host/notices/store';
import { sentenceOf, toast } from '../../kit';

/** Called first when the target belongs to another team. */
const noticeTargetAction = (target: NoticeTarget, teamId: string): 'switch' | 'open' =>
  target.enterpriseId && target.enterpriseId !== teamId ? 'switch' : 'open';

const generatedMedia = ['image-generation', 'video-generation'];

interface Options {
  teamId: string;
  /** The target was resolved, so the notification centre can close. */
  onFound(): void;
  onOpen(target: NoticeTarget): void;
  onMarkRead(notice: DesktopNotice): void;
  switchTeam(choice: Pick<EnterpriseChoice, 'enterpriseId'>, pendingTarget: NoticeTarget): void;
}

/** Opens a notice's target. Old notices have no team id, so the server resolves it. */
export function useNoticeOpening({ teamId, onFound, onOpen, onMarkRead, switchTeam }: Options) {
  const [openingId, setOpeningId] = useState<string>();
  const generation = useRef(0);
  useEffect(
    () => () => {
      // Unmounting counts as a newer request, so an answer still on its way neither opens anything
      // nor shows an error.
      generation.current += 1;
    },
    [],
  );

  async function resolveAndOpenNoticeTarget(target: NoticeTarget, notice: DesktopNotice) {
    const mine = ++generation.current;
    // Clears the indicator of an older lookup, whose own cleanup no longer matches the counter and
    // is skipped.
    setOpeningId(undefined);
    let found = target;
    if (!target.enterpriseId) {
      const { section, appKey } = target;
      const notificationId = serverNoticeId(notice.id);
      const targetId = section === 'apps' ? target.taskId : section === 'wubao' ? target.sessionId : undefined;
      const asked = section === 'apps' || section === 'wubao';
      // Without an id there is nothing to ask the server. Only a notice about generated media
      // stops here; others go on with the target as it stands.
      if (!notificationId && !targetId) {
        if (notice.type === 'task' && section === 'apps' && generatedMedia.includes(appKey ?? ''))
          return toast.info('这条历史消息缺少任务信息，无法定位原任务详情');
      } else if (asked) {
        setOpeningId(notice.id);
        try {
          const answer = await collaborationApi.resolveNotificationTarget({
            notificationId,
            section,
            ...(section === 'apps' && { appKey }),
            targetId,
          });
          if (mine !== generation.current) return;
          // Fields from the answer win; the rest of the target is kept.
          found = { ...target, ...answer.target };
          noticeStore.retargetNotice(notice.id, found);
          // A target in another team is not marked as read here.
          if (found.enterpriseId === teamId) onMarkRead({ ...notice, target: found });
        } catch (error) {
          if (mine === generation.current) toast.error(sentenceOf(error, '无法确认消息所属团队'));
          return;
        } finally {
          if (mine === generation.current) setOpeningId(undefined);
        }
      }
    }
    onFound();
    // The id is set here, because 'switch' is returned only for a target with a non-empty team id.
    if (noticeTargetAction(found, teamId) === 'switch') switchTeam({ enterpriseId: found.enterpriseId! }, found);
    else onOpen(found);
  }
  return { openingId, resolveAndOpenNoticeTarget };
}
