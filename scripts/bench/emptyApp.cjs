// A minimal application, to measure the cost of the runtime itself.
const { app, BrowserWindow } = require('electron');

app.whenReady().then(async () => {
  await new BrowserWindow().loadURL('data:text/html,<title>empty</title>');
  console.log('[info] 界面已就绪');
});
