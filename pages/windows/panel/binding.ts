/*
 * Leads the user through binding: it requests a code, shows it and asks every two seconds whether
 * it was used. A single timer variable is shared by all steps, and starting again stops the
 * previous poll, so one code at most is followed. Success calls `onBound` after a short pause that
 * leaves the message readable.
 */
import type { Qiwu } from '../../../common/bridge/index';
import { element, reasonOf, showError, showView } from './elements';

/** Shows a code to scan and polls it until it is used or expires. */
export function createBinding(qiwu: Qiwu, onBound: () => void) {
  let poll: ReturnType<typeof setInterval> | undefined;
  const showStatus = (text: string) => {
    element('bindingState').textContent = text;
  };
  const stop = () => {
    clearInterval(poll);
    poll = undefined;
  };

  function follow(bindingId: string) {
    stop();
    const own = setInterval(async () => {
      const { status } = await qiwu.pollBinding(bindingId).catch(() => ({ status: 'unknown' })); // the next tick retries
      // An answer may arrive after `stop` or after a newer code was requested. The timer then
      // differs from `own`, and the late answer is ignored.
      if (poll !== own || (status !== 'confirmed' && status !== 'expired')) return;
      stop();
      if (status === 'expired') return showStatus('二维码已过期，请刷新');
      showStatus('绑定成功');
      setTimeout(onBound, 400);
    }, 2_000);
    poll = own;
  }

  async function start() {
    const [code, spinner] = [element<HTMLImageElement>('code'), element('codeSpinner')];
    stop();
    showError('');
    showView('binding');
    code.hidden = true;
    code.removeAttribute('src');
    spinner.hidden = false;
    showStatus('二维码生成中…');
    try {
      const { binding, miniProgramCode } = await qiwu.startBinding();
      if (miniProgramCode?.imageDataUrl) {
        code.src = miniProgramCode.imageDataUrl;
        code.hidden = false;
        showStatus('等待扫码…');
      } else showStatus(`二维码生成失败，绑定码：${binding.id}`);
      // Polling starts even without an image, since the id shown as text can still be used.
      follow(binding.id ?? '');
    } catch (error) {
      const reason = reasonOf(error);
      // Connection failures get a hint about the server address; other reasons are shown as they
      // are.
      showError(/fetch|ECONNREFUSED|network/i.test(reason) ? '连不上服务器，请检查 env 里的 SERVER_BASE_URL' : reason);
      showStatus('生成失败');
    } finally {
      spinner.hidden = true;
    }
  }

  return { start, stop };
}
