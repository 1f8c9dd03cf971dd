import type { DeviceStatus } from '../../../common/bridge/index';
import { element, showView } from './elements';

/** Shows this computer's owner and its current activity. */
export function showBound(status: DeviceStatus) {
  const name = status.userDisplayName || status.deviceName || '已绑定';
  const avatar = element('avatar');
  if (status.userAvatarUrl) {
    const image = document.createElement('img');
    image.src = status.userAvatarUrl;
    image.alt = '';
    avatar.replaceChildren(image);
  } else avatar.textContent = [...name.trim()][0]?.toUpperCase() ?? '栖';
  element('userName').textContent = name;
  element('enterpriseName').textContent = status.enterpriseName || '—';

  const [state, text] = status.taskRunning
    ? ['running', '正在执行电脑操作…']
    : status.online
      ? ['on', '在线 · 可被 AI 助手调用']
      : ['off', '离线，自动重连中…'];
  element('activity').className = `pill ${state}`;
  element('activityText').textContent = text;
  element('connection').classList.toggle('on', status.online);
  element('capabilities').textContent = describeCapabilities(status.capabilities);
  element('stop').hidden = !status.taskRunning;
  showView('bound');
}

function describeCapabilities(capabilities?: DeviceStatus['capabilities']) {
  if (!capabilities) return '';
  const { screenshot, input } = capabilities;
  return [screenshot ? '截图 ✓' : '截图 ✗（未装 desktopCapturer）', input ? '鼠标键盘 ✓' : '鼠标键盘 ✗（未装 nut-js / 未授权）'].join(
    ' · ',
  );
}
