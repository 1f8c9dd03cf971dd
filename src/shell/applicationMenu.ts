import { app, Menu, type MenuItemConstructorOptions } from 'electron';

type Item = MenuItemConstructorOptions;
const line: Item = { type: 'separator' };
const item = (role: Item['role'], label: string): Item => ({ role, label });

/**
 * The runtime's standard menu, translated. macOS always shows it; elsewhere it only provides shortcuts, which also act while a web page has
 * the keyboard. So it has none there that close, quit, reload everything or zoom the product's own pages.
 */
export function setApplicationMenu() {
  const isMac = process.platform === 'darwin';
  const own: Item = {
    label: app.getName(),
    submenu: [
      item('about', `关于${app.getName()}`),
      line,
      item('services', '服务'),
      line,
      item('hide', `隐藏${app.getName()}`),
      item('hideOthers', '隐藏其他'),
      item('unhide', '全部显示'),
      line,
      item('quit', `退出${app.getName()}`),
    ],
  };
  const template: Item[] = [
    ...(isMac ? [own, { label: '文件', submenu: [item('close', '关闭窗口')] }] : []),
    {
      label: '编辑',
      submenu: [
        item('undo', '撤销'),
        item('redo', '重做'),
        line,
        item('cut', '剪切'),
        item('copy', '复制'),
        item('paste', '粘贴'),
        item('delete', '删除'),
        item('selectAll', '全选'),
      ],
    },
    {
      label: '显示',
      submenu: [item('reload', '重新加载'), item('toggleDevTools', '开发者工具'), line, item('togglefullscreen', '全屏')],
    },
    {
      label: '窗口',
      submenu: [item('minimize', '最小化'), ...(isMac ? [item('zoom', '缩放'), item('front', '前置全部窗口')] : [])],
    },
  ];
  Menu.setApplicationMenu(Menu.buildFromTemplate(template));
}
