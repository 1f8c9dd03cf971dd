import type { Ipc } from '../ipc';
import { createComputerUseBridge, type DesktopFacilities } from './computerUse/computerUseBridge';
import { createInput } from './computerUse/input';
import { createSkillLibrary } from './library/skillLibrary';
import { registerSkillLibrary } from './library/skillLibraryIpc';
import { marketplacePreparation } from './marketplacePreparation';
import { type CaptureTarget, createMediaCaptureBridge } from './media/mediaCaptureBridge';

interface Options {
  ipc: Pick<Ipc, 'handle'>;
  userDataDir: string;
  /** Who uses this computer. */
  userId(): string | undefined;
  desktop: DesktopFacilities;
  apiBase(): string;
  /** Empty while the computer is not bound. */
  getDeviceToken(): string;
  /** Lets the user choose a packed skill; empty when they cancel. */
  pickZip(): Promise<string>;
  /** Whether a folder belongs to a code task that is running. */
  isTaskFolder(folder: string): boolean;
  /** The page of a project's preview that shows an address or path. */
  captureTargetForProject(folder: string, url: string, path: string): CaptureTarget | undefined;
  reportFailure(failure: unknown, kind: string): void;
  log(level: 'warn' | 'error', message: string): void;
}

/** The engine's tools: the skill library, and the bridges through which tool servers access the screen and pages. */
export function createTools(options: Options) {
  const { ipc, userDataDir, apiBase, getDeviceToken, pickZip, reportFailure, log } = options;
  const skillLibrary = createSkillLibrary({ userDataDir, userId: options.userId, log });
  registerSkillLibrary({ ipc, library: skillLibrary, apiBase, getDeviceToken, pickZip, log });
  const computerUseBridge = createComputerUseBridge({ ...options.desktop, reportFailure });
  const mediaCaptureBridge = createMediaCaptureBridge({
    userDataDir,
    isAllowedDir: options.isTaskFolder,
    getCaptureTarget: options.captureTargetForProject,
    reportFailure,
  });
  return {
    skillLibrary,
    marketplacePreparation,
    computerUseBridge,
    mediaCaptureBridge,
    bridges: { computerUse: computerUseBridge.admitRun, mediaCapture: mediaCaptureBridge.admitRun },
    input: createInput(computerUseBridge),
  };
}
