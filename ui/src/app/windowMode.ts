type WindowMode = 'tray' | 'browser-workflow-editor' | 'main';

/** Every window loads the same page; the URL hash selects what it shows. */
export function windowModeOf(hash: string): WindowMode {
  const [route] = hash.replace(/^#\/?/, '').split('?');
  return route === 'tray' || route === 'browser-workflow-editor' ? route : 'main';
}
