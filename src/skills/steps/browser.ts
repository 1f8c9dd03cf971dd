import { entryOf } from './entry';
import type { PageStepHandler } from './handler';

/** Reloads the page or moves through its history; the next step waits for the result. */
export const browser: PageStepHandler = async (step, _run, page) => {
  const entry = entryOf(step);
  const command = String(step.command || 'refresh');
  const history = page.navigationHistory;
  try {
    if (command === 'refresh') page.reload();
    else if (command === 'back') {
      if (!history.canGoBack()) return entry({ ok: false, error: '当前标签页没有可后退的历史记录' });
      history.goBack();
    } else if (command === 'forward') {
      if (!history.canGoForward()) return entry({ ok: false, error: '当前标签页没有可前进的历史记录' });
      history.goForward();
    } else return entry({ ok: false, error: `不支持的浏览器命令：${command}` });
    return entry({ ok: true, command });
  } catch (error) {
    return entry({ ok: false, error: (error as Error).message });
  }
};
