import type { Qiwu, SecurityPatch, SecurityRecord } from '../../../common/bridge/index';
import { element, reasonOf, showError } from './elements';
import { createPermissionNotice } from './permissions';

/** The folders and switches that limit the AI. It always shows the settings in effect. */
export function createSecuritySection(qiwu: Qiwu) {
  let current: SecurityRecord | undefined;
  let savedTimer: ReturnType<typeof setTimeout> | undefined;
  const checkPermissions = createPermissionNotice(qiwu, () => current?.allowComputerUse === true);
  const openApps = element<HTMLInputElement>('openApps');
  const computerUse = element<HTMLInputElement>('computerUse');

  function show() {
    if (!current) return;
    element('folders').replaceChildren(...folderRows(current.allowedDirs));
    openApps.checked = current.allowOpenApps;
    computerUse.checked = current.allowComputerUse;
    element('openAppsWarning').hidden = !current.allowOpenApps;
  }

  function folderRows(folders: string[]) {
    if (folders.length === 0) {
      const empty = document.createElement('li');
      empty.textContent = '未添加额外文件夹（仅默认隔离目录可用）';
      return [empty];
    }
    return folders.map(folder => {
      const [row, path, remove] = [document.createElement('li'), document.createElement('span'), document.createElement('button')];
      // the left-to-right mark keeps the slashes in place in text that is truncated at its start
      path.textContent = `\u200e${folder}`;
      path.title = folder;
      remove.type = 'button';
      remove.textContent = '✕';
      remove.ariaLabel = '移除';
      remove.onclick = () => save({ allowedDirs: folders.filter(other => other !== folder) });
      row.append(path, remove);
      return row;
    });
  }

  async function save(change: SecurityPatch) {
    try {
      current = await qiwu.setSecurity({ securityUserId: current?.securityUserId, ...change });
      showError(current.warning ?? '');
      element('saved').hidden = current.warning !== undefined;
      clearTimeout(savedTimer);
      savedTimer = setTimeout(() => {
        element('saved').hidden = true;
      }, 1_500);
    } catch (error) {
      showError(reasonOf(error));
    }
    show();
  }

  async function addFolders() {
    // Another user may sign in while the picker is open; the choice belongs to the user who opened it.
    const securityUserId = current?.securityUserId;
    const chosen = await qiwu.pickFolders().catch(error => {
      showError(reasonOf(error));
      return [];
    });
    if (chosen.length === 0) return;
    await save({ allowedDirs: [...new Set([...(current?.allowedDirs ?? []), ...chosen])], securityUserId });
  }

  element('addFolder').onclick = addFolders;
  openApps.onchange = () => {
    element('openAppsWarning').hidden = !openApps.checked;
    void save({ allowOpenApps: openApps.checked });
  };
  computerUse.onchange = async () => {
    await save({ allowComputerUse: computerUse.checked });
    await checkPermissions();
  };
  element('securityHeader').onclick = () => {
    const body = element('securityBody');
    body.hidden = !body.hidden;
    element('securityToggle').textContent = body.hidden ? '▾' : '▴';
    element('securityToggle').ariaExpanded = String(!body.hidden);
  };

  return {
    checkPermissions,
    async load() {
      current = await qiwu.getSecurity().catch(() => current);
      show();
      await checkPermissions();
    },
  };
}
