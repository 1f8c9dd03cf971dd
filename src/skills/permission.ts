import type { OpenDialogOptions } from 'electron';
import { type ComputerAccess, type SavingStep, savePlace } from '../../common/skill/computerAccess';
import { perRun } from './perRun';
import type { SkillRun } from './skillRun';
import { variableValue } from './variables';

// What a step may do on the user's computer: run a program, and take or put files. Each is asked about here with its final value, where it is done.

/** Files that the run has downloaded, and files and folders that the user has chosen in its dialogs. */
const ownPlaces = perRun(() => new Set<string>());

/** The run may use these files again. */
export const noteOwnFiles = (run: SkillRun, paths: string[]) => paths.forEach(path => void ownPlaces(run).add(path));

/** Throws a user-facing error unless the user lets the flow run this program, or use this file or folder. */
export const permit = (run: SkillRun, access: ComputerAccess) =>
  run.services.trustedAccess.permit(run.skill, access, [run.outputDirectory, ...ownPlaces(run)]);

interface DestinationTexts {
  /** The dialog's title. */
  title: string;
  cancelled: string;
}

/** The folder into which a step puts its files; empty if its own setting is. Throws if the user chooses none. */
export async function destinationFolder(run: SkillRun, step: SavingStep, texts: DestinationTexts): Promise<string> {
  const { mode, named, parameter } = savePlace(step);
  if (mode === 'own') return run.outputDirectory;
  const folder = String((parameter ? variableValue(parameter, run.vars) : named) ?? '').trim();
  if (folder) permit(run, { kind: 'save', text: folder });
  if (folder || mode === 'fixed') return folder;
  const [chosen] = await choosePaths(run, { title: texts.title, properties: ['openDirectory', 'createDirectory'] });
  if (!chosen) throw new Error(texts.cancelled);
  return chosen;
}

/** Lets the user choose files or a folder for this run; an empty list if they cancel. */
export async function choosePaths(run: SkillRun, options: OpenDialogOptions): Promise<string[]> {
  const paths = await run.withRunAbort(run.services.steps.choosePaths(run.browser, options));
  noteOwnFiles(run, paths);
  return paths;
}
