import { resolve } from 'node:path';
import type { OpenDialogOptions } from 'electron';
import { type ComputerAccess, chosenTexts, type SavingStep, savePlace } from '../../../common/skill/computerAccess';
import { isWithin } from '../../insideFolder';
import { perRun } from '../perRun';
import type { SkillRun } from '../skillRun';
import { variableValue } from '../variables';

// What a step may do on the user's computer: run a program, and take or put files. Each is asked about here with its final value, where it is done.

const madeFiles = perRun(() => new Set<string>());
const chosenPaths = perRun(run => new Set(chosenTexts(run.skill).map(text => resolve(text))));

/** The run has downloaded or written this file, so it may also send it. */
export const noteMadeFile = (run: SkillRun, path: string) => void madeFiles(run).add(resolve(path));

/** Throws a user-facing error unless the user lets the flow run this program, or save into this folder. */
export function permit(run: SkillRun, access: ComputerAccess) {
  const refusal = run.services.trustedAccess.refuse(run.skill, access);
  if (refusal) throw new Error(refusal);
}

/** Why a site may not get these files, or nothing if it may. */
export function refuseFiles(run: SkillRun, files: string[], site: string): string | undefined {
  const foreign = files.filter(file => !madeFiles(run).has(file) && !isWithin(run.outputDirectory, file));
  const access = foreign.map(
    (file): ComputerAccess => (chosenPaths(run).has(file) ? { kind: 'files', text: site } : { kind: 'upload', text: file, site }),
  );
  return access.map(one => run.services.trustedAccess.refuse(run.skill, one)).find(refusal => refusal);
}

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
  const isOwn = isWithin(run.outputDirectory, folder) || chosenPaths(run).has(resolve(folder));
  if (folder && !isOwn) permit(run, { kind: 'save', text: folder });
  if (folder || mode === 'fixed') return folder;
  const [chosen] = await choosePaths(run, { title: texts.title, properties: ['openDirectory', 'createDirectory'] });
  if (!chosen) throw new Error(texts.cancelled);
  return chosen;
}

/** Lets the user choose files to send; an empty list if they cancel. */
export async function chooseFiles(run: SkillRun, options: OpenDialogOptions): Promise<string[]> {
  const files = await choosePaths(run, options);
  for (const file of files) chosenPaths(run).add(resolve(file));
  return files;
}

function choosePaths(run: SkillRun, options: OpenDialogOptions): Promise<string[]> {
  return run.withRunAbort(run.services.steps.choosePaths(run.browser, options));
}
