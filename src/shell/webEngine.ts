import { app } from 'electron';
import type { Log } from './log';

/** Settings of the web engine that count only before it starts. */
export function prepareWebEngine(log: Log) {
  const { commandLine } = app;
  // The language of date fields and form messages, and the one in which web sites are asked for.
  commandLine.appendSwitch('lang', 'zh-CN');
  // Linux prefers this variable, which many systems set.
  if (process.platform === 'linux') process.env.LANGUAGE = 'zh_CN';
  // Pages could use this feature to detect an automated browser.
  commandLine.appendSwitch('disable-blink-features', 'AutomationControlled');
  // With this feature on, embedded pages stay white until the window is moved.
  if (process.platform === 'darwin') commandLine.appendSwitch('disable-features', 'MacWebContentsOcclusion');
  // They concern pages of a development server, and would fill the log.
  process.env.ELECTRON_DISABLE_SECURITY_WARNINGS = 'true';

  app.on('session-created', session => session.setSpellCheckerEnabled(false)); // it would fetch an English dictionary
  app.on('web-contents-created', (_event, page) => {
    page.on('preload-error', (_error, path, error) => log('error', `预加载脚本出错：${path} ${error?.stack ?? error}`));
  });
}

/** The extraction sidecar attaches to the built-in browser's pages here; the port is in the file DevToolsActivePort. */
export function openDevToolsPort() {
  app.commandLine.appendSwitch('remote-debugging-port', '0');
  app.commandLine.appendSwitch('remote-debugging-address', '127.0.0.1');
}
