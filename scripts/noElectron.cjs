// Takes Electron's place in modules that plain Node scripts load: its parts exist only inside the application.
module.exports = {};
