import type { Qiwu } from '../../../common/bridge/index';
import { element } from './elements';

/** Shows which system permissions are missing, and rechecks until none is. */
export function createPermissionNotice(qiwu: Qiwu, mayUseComputer: () => boolean) {
  let timer: ReturnType<typeof setInterval> | undefined;

  function button(text: string, press: () => unknown) {
    const created = document.createElement('button');
    created.type = 'button';
    created.textContent = text;
    created.onclick = press;
    return created;
  }
  function line(text: string) {
    const created = document.createElement('p');
    created.textContent = text;
    return created;
  }
  function show(parts: HTMLElement[]) {
    element('permissions').replaceChildren(...parts);
    element('permissions').hidden = parts.length === 0;
  }
  function rest() {
    show([]);
    clearInterval(timer);
    timer = undefined;
  }

  return async function check() {
    if (!mayUseComputer()) return rest();
    const permissions = await qiwu.getPermissions().catch(() => undefined);
    if (!permissions) return; // keep the current display
    const { platform, accessibility, screenRecording } = permissions;
    const missing = [
      !accessibility && button('① 去授权「辅助功能」（鼠标键盘操作需要）›', () => qiwu.openPermission('accessibility')),
      screenRecording !== 'granted' && button('① 去授权「屏幕录制」（截图功能需要）›', () => qiwu.openPermission('screen')),
    ].filter(part => part !== false);
    if (platform !== 'darwin' || missing.length === 0) return rest();
    show([
      line('⚠️ 有系统权限未授权，相关操作会失败或卡住：'),
      ...missing,
      button('② 授权好了？点此重启生效 ↻', () => qiwu.restartApp()),
      line('macOS 权限需重启应用才会被读取——授权后请点上面「重启生效」。'),
    ]);
    timer ??= setInterval(check, 3_000);
  };
}
