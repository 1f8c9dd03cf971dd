// What the main window shows if the product UI was not built: binding, connection and security settings.
import type { Qiwu } from '../../../common/bridge/index';
import { createBinding } from './binding';
import { element, showView } from './elements';
import { createSecuritySection } from './security';
import { showBound } from './status';

const { qiwu } = window as unknown as { qiwu: Qiwu };
const security = createSecuritySection(qiwu);
const binding = createBinding(qiwu, refresh);

async function refresh() {
  const status = await qiwu.getStatus().catch(() => undefined);
  if (!status) return showView('binding');
  if (!status.bound) return binding.start();
  binding.stop();
  showBound(status);
  void security.checkPermissions();
}

element('logo').onerror = () => {
  element('logo').hidden = true;
};
element('newCode').onclick = binding.start;
element('rebind').onclick = binding.start;
element('signOut').onclick = async () => {
  await qiwu.unbind().catch(() => {}); // a new binding replaces the old one anyway
  await binding.start();
};
element('stop').onclick = async () => {
  const button = element<HTMLButtonElement>('stop');
  button.disabled = true;
  await qiwu.stopTask().catch(() => {}); // the refreshed status shows whether it still runs
  setTimeout(() => {
    button.disabled = false;
    void refresh();
  }, 300);
};

qiwu.onStatus(status => {
  if (status.bound) showBound(status);
  void security.load();
});
window.addEventListener('focus', () => void security.checkPermissions());
void refresh();
void security.load();
