import { useRef, useState } from 'react';
import { authApi, type EnterpriseChoice, type NoticeTarget } from '../../api';
import { jsonStorage, sentenceOf, toast } from '../../kit';
import { forgetPlace, pendingTargetKey } from '../useNavigation';

/** Starts the page over with the stored sign-in, at the assistant. */
export function startOver(reload = () => location.reload()) {
  forgetPlace();
  reload();
}

/** Moves the window to another team: the page starts over there, and then opens what was asked for. */
export function useTeamSwitch(currentTeamId: string, reload?: () => void) {
  const [switchingTo, setSwitchingTo] = useState<string>();
  const busy = useRef(false);

  async function switchEnterpriseAndReload({ enterpriseId }: Pick<EnterpriseChoice, 'enterpriseId'>, pendingTarget?: NoticeTarget) {
    if (busy.current || enterpriseId === currentTeamId) return;
    busy.current = true;
    setSwitchingTo(enterpriseId);
    if (pendingTarget) jsonStorage.set(pendingTargetKey, pendingTarget);
    try {
      await authApi.switchEnterprise(enterpriseId);
      startOver(reload);
    } catch (error) {
      if (pendingTarget) jsonStorage.remove(pendingTargetKey);
      toast.error(sentenceOf(error, '切换企业失败'));
      busy.current = false;
      setSwitchingTo(undefined);
    }
  }
  return { switchingTo, switchEnterpriseAndReload };
}
