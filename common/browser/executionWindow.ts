import { invoke, listen, pass, send } from '../bridge/contract';
import { topLevelBridge } from '../bridge/topLevel';

export type RunStatus =
  'preparing' | 'running' | 'pausing' | 'paused' | 'stopping' | 'success' | 'failed' | 'partial' | 'stopped' | 'needs_confirmation';

/** What the toolbar above a task's pages shows. */
export interface ExecutionState {
  taskId: string;
  skillName: string;
  status: RunStatus;
  running: boolean;
  stepText: string;
  index: number;
  total: number;
  canEdit: boolean;
  /** The web agent of a browser task can't be paused, and a debugged run has its own pause. */
  canPause: boolean;
  isDebugging: boolean;
  /** What a finished run has saved on this computer. */
  files: { name: string; path: string }[];
  tabs: { id: string; title: string; favicon: string; loading: boolean; active: boolean }[];
}

const options = { from: ['execution'] } as const;
const command = (channel: string) => invoke(`execution-window:${channel}`, options);

export const executionWindowBridge = {
  getState: command('state').returns<ExecutionState | null>(),
  pause: command('pause').returns<boolean>(),
  resume: command('resume').returns<boolean>(),
  stop: command('stop').returns<boolean>(),
  /** Sends the skill and its result to the AI in the main window. */
  edit: command('edit').returns<void>(),
  activateTab: invoke('execution-window:activateTab', pass<string>(), options).returns<void>(),
  closeTab: invoke('execution-window:closeTab', pass<string>(), options).returns<void>(),

  debugInspect: command('debugInspect').returns<unknown>(),
  debugStep: command('debugStep').returns<unknown>(),
  debugContinue: command('debugContinue').returns<unknown>(),
  debugSetVariables: invoke('execution-window:debugSetVariables', pass<Record<string, unknown>>(), options).returns<unknown>(),

  openLocalFile: topLevelBridge.openLocalFile,
  revealLocalFile: topLevelBridge.revealLocalFile,
  copyLocalArtifacts: topLevelBridge.copyLocalArtifacts,

  /** The pages begin below the toolbar. */
  setHeight: send('execution-window:height', (height: number) => [height], ['execution']),
  onState: listen<ExecutionState>('execution-window:state'),
};
