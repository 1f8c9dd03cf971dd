export { BUILTIN_SKILLS } from './builtinSkills';
export { type PythonLaunch, portablePythonLaunch, type SidecarPlace } from './bundledPythonRuntime';
export { createEngine, type Engine, type EngineDeps } from './engine';
export { readableFileError } from './fileErrors';
export { type GitLaunch, gitEnvironment, gitLaunch } from './gitToolchain';
export { expandHome } from './homeFolder';
export { bundledNodeEnvironment, resolveNpmLaunch, runtimeFiles } from './nodeToolchain';
export { publicText } from './publicText';
export type * from './types';
