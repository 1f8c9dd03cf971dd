// The least application: what the runtime itself costs.
const { app, BrowserWindow } = require('electron');

app.whenReady().then(async () => {
  await new BrowserWindow().loadURL('data:text/html,<title>empty</title>');
  console.log('[info] 界面已就绪');
});
