import { uses } from './actions';
import { scriptStepsOf, stepsOfAllFlows } from './skillPackage';
import type { BrowserSkillSpec, BrowserSkillStep } from './spec';
import { listOf, recordOf, textOf } from './values';

/** Something that a flow does on the user's computer without asking for it: a script that it runs, or a place for files that it names itself. */
export interface ComputerAccess {
  kind: 'script' | 'upload' | 'save';
  /** The code, or the file or folder. */
  text: string;
}

const wholePlaceholder = /^\{\{\s*(\w+)[\w.]*\s*\}\}$/;

/** The variables that the flow's own steps set. The paths of files that it has downloaded itself may be used again. */
function writtenVariables(steps: BrowserSkillStep[]): Set<string> {
  const names = steps.flatMap(({ action, into, collectInto, variable, inputMap, outputMap }) => [
    ...(action === 'download' || action === 'upload' ? [] : [into, collectInto]),
    ...(action === 'extractRecord' ? ['currentRecord', 'collectedRecords'] : []),
    ...(action === 'assign' ? [variable] : []),
    ...(action === 'subflow' ? [...Object.keys(recordOf(inputMap)), ...Object.keys(recordOf(outputMap))] : []),
  ]);
  return new Set(names.filter(name => typeof name === 'string').map(name => name.trim()));
}

/** Where a step takes its files from, or puts them; nothing if the user is asked. */
function placeOf({ action, source, destination, value }: BrowserSkillStep): unknown {
  if (uses(action, 'takes files')) {
    const { mode = value === undefined ? 'fixed' : 'parameter', directory, files, file, parameter, value: own } = recordOf(source);
    if (mode === 'folder') return directory;
    if (mode === 'fixed') return files ?? file ?? value;
    return mode === 'parameter' ? (own ?? value ?? `{{${textOf(parameter) || 'filePath'}}}`) : undefined;
  }
  if (!uses(action, 'saves files')) return undefined;
  const { mode, directory, parameter, value: own } = recordOf(destination);
  if (mode === 'fixed') return directory;
  return mode === 'parameter' ? own || `{{${textOf(parameter) || 'directory'}}}` : undefined;
}

/**
 * The places that a run's value names because the flow's author has: the user has left them as they were, or never saw them. `runtime.defaults`
 * holds the author's values.
 */
function defaultPlaces(name: string, { params, runtime }: BrowserSkillSpec): string[] {
  const { defaults, batchRows } = recordOf(runtime);
  const linesOf = (value: unknown) => [value].flat().flatMap(one => textOf(one).split(/\r?\n/));
  const named = new Set(linesOf(recordOf(defaults)[name]));
  const rows = listOf(batchRows).map(recordOf);
  const given = (rows.length > 0 ? rows : [{}]).map(row => row[name] ?? recordOf(params)[name]);
  return given.flatMap(linesOf).filter(text => named.has(text));
}

/** All that a flow does on the user's computer by its own decision, with the flows embedded in it. The values of a run are the user's decision. */
export function computerAccessOf(spec: BrowserSkillSpec): ComputerAccess[] {
  const steps = stepsOfAllFlows(spec);
  const written = writtenVariables(steps);
  const ownPlaces = (place: string) => {
    const name = wholePlaceholder.exec(place)?.[1];
    return name === undefined || written.has(name) ? [place] : defaultPlaces(name, spec);
  };
  const scripts = scriptStepsOf(spec).map(({ script, code }) => textOf(recordOf(script).code || code));
  const places = steps.flatMap(step => {
    const place = placeOf(step);
    const texts = [place].flat().flatMap(text => ownPlaces(textOf(text).trim()));
    const kind: ComputerAccess['kind'] = uses(step.action, 'takes files') ? 'upload' : 'save';
    return texts.filter(text => text.trim()).map(text => ({ kind, text }));
  });
  const all = [...scripts.filter(code => code.trim()).map((text): ComputerAccess => ({ kind: 'script', text })), ...places];
  return all.filter(({ kind, text }, at) => all.findIndex(other => other.kind === kind && other.text === text) === at);
}
