/*
 * Changes the team in a fixed order: ask about unsaved work, store the pending target, tell the
 * server, then reload. The target has to go through storage because the reload discards everything
 * in memory.
 */
import { useRef, useState } from 'react';
import { authApi, type EnterpriseChoice, type NoticeTarget } from '../../api';
import { forgetEdits, jsonStorage, sentenceOf, toast } from '../../kit';
import { mayLeaveTeam } from '../signIn/accountChange';
import { forgetPlace, pendingTargetKey } from '../useNavigation';

/** Reloads the page with the stored sign-in and opens the chat. */
export function reloadIntoChat(reload = () => location.reload()) {
  forgetPlace();
  forgetEdits();
  reload();
}

/** Switches to another team: reloads the page, then opens the pending target. */
export function useTeamSwitch(currentTeamId: string, reload?: () => void) {
  const [switchingTo, setSwitchingTo] = useState<string>();
  const busy = useRef(false);

  async function switchEnterpriseAndReload({ enterpriseId }: Pick<EnterpriseChoice, 'enterpriseId'>, pendingTarget?: NoticeTarget) {
    // A ref blocks a second call at once, while state would change only with the next render.
    if (busy.current || enterpriseId === currentTeamId) return;
    busy.current = true;
    setSwitchingTo(enterpriseId);
    if (await mayLeaveTeam()) {
      if (pendingTarget) jsonStorage.set(pendingTargetKey, pendingTarget);
      try {
        await authApi.switchEnterprise(enterpriseId);
        // Returns with `busy` still set, so no second switch can start while the page reloads.
        return reloadIntoChat(reload);
      } catch (error) {
        // The team has not changed, so a target left in storage would outlive the switch it was
        // meant for.
        if (pendingTarget) jsonStorage.remove(pendingTargetKey);
        toast.error(sentenceOf(error, '切换企业失败'));
      }
    }
    busy.current = false;
    setSwitchingTo(undefined);
  }
  return { switchingTo, switchEnterpriseAndReload };
}
