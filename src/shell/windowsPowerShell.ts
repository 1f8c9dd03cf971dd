/** PowerShell 7 sets a search path for its own modules, with which the system's PowerShell can't load the ones it needs. */
export const windowsPowerShellEnvironment = (env = process.env): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(env).filter(([name]) => name.toLowerCase() !== 'psmodulepath'));
