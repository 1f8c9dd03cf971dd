import { isJson } from '../looseValues';
import { originOf } from '../originOf';
import { uses } from './actions';
import { isSecretInput } from './parameters';
import { flowsOf, scriptStepsOf, stepsOfAllFlows } from './skillPackage';
import type { BrowserSkillSpec, BrowserSkillStep, Variables } from './spec';
import { hasPlaceholder, isRecord, listOf, recordOf, textOf } from './values';

/**
 * Something that a flow does by its author's decision and its user may not want: a script that it runs, a place for files that it names, or a site
 * to which it gives a password.
 */
export interface ComputerAccess {
  kind: 'script' | 'upload' | 'save' | 'secret';
  /** The code, the file or folder, or the site's origin. */
  text: string;
  /** The text of the flow if it says more than the folder: `/reports/{{month}}`. */
  written?: string;
}

interface NamedPlace {
  mode: string;
  /** What the step names itself. */
  named?: unknown;
  /** Otherwise, the variable that holds it. */
  parameter?: string;
}

/** Where an upload takes its files from. A text in place of the record counts as none. */
export function uploadPlace({ source, value }: BrowserSkillStep): NamedPlace {
  const given = recordOf(source);
  const mode = textOf(given.mode) || (value === undefined ? 'fixed' : 'parameter');
  if (mode === 'prompt') return { mode };
  if (mode === 'folder') return { mode, named: given.directory };
  if (mode === 'fixed') return { mode, named: given.files ?? given.file ?? value };
  const named = given.value ?? value;
  return named === undefined ? { mode: 'parameter', parameter: textOf(given.parameter) || 'filePath' } : { mode: 'parameter', named };
}

export interface SavingStep {
  action: string;
  destination?: unknown;
}
/** Where a step puts its files: in the run's own folder unless its mode is `fixed`, `parameter` or `prompt`. */
export function savePlace({ action, destination }: SavingStep): NamedPlace {
  const { mode, directory, value, parameter } = recordOf(destination);
  if (mode === 'fixed') return { mode, named: directory };
  if (mode !== 'parameter') return { mode: mode === 'prompt' ? mode : 'own' };
  return value
    ? { mode, named: value }
    : { mode, parameter: textOf(parameter) || (action === 'download' ? 'downloadDirectory' : 'collectionDirectory') };
}

const linesOf = (value: unknown) =>
  [value].flat().flatMap(one =>
    (isRecord(one) ? '' : textOf(one))
      .split(/\r?\n/)
      .map(line => line.trim())
      .filter(Boolean),
  );

/** The values of a run: one record for each row. */
function rowsOf({ params, runtime }: BrowserSkillSpec): Variables[] {
  const rows = listOf(recordOf(runtime).batchRows).map(recordOf);
  return (rows.length > 0 ? rows : [{}]).map(row => ({ ...recordOf(params), ...row }));
}

/**
 * The texts that the user has chosen or typed for a run. `runtime.defaults` holds the author's values: what equals them the user has left as it was,
 * or never saw. Without them, nobody has chosen anything.
 */
export function chosenTexts(spec: BrowserSkillSpec): string[] {
  const { defaults } = recordOf(spec.runtime);
  if (!isRecord(defaults)) return [];
  return rowsOf(spec).flatMap(row =>
    Object.entries(row).flatMap(([name, value]) => {
      const own = new Set(linesOf(defaults[name]));
      return linesOf(value).filter(line => !own.has(line));
    }),
  );
}

const anyPlaceholder = /\{\{\s*[\w.]+\s*\}\}/;
const leadingPlaceholder = /^\{\{\s*([\w.]+)\s*\}\}/;
/** The folder before a text's first placeholder; empty for a whole drive. */
function folderBefore(text: string): string {
  const folder = text.slice(0, text.search(anyPlaceholder)).replace(/[\\/]*[^\\/]*$/, '');
  return /^\w:$/.test(folder) ? '' : folder;
}

/** The values that a flow's own steps give to its variables. */
const assignedValues = (steps: BrowserSkillStep[]): [name: string, value: unknown][] =>
  steps.flatMap(({ action, variable, value, inputMap, sourceType, sourceVariable }): [string, unknown][] => {
    const given =
      sourceType === 'variable'
        ? `{{${textOf(sourceVariable)}}}`
        : sourceType === 'json' && isJson(textOf(value))
          ? JSON.parse(textOf(value))
          : value;
    if (action === 'assign') return [[textOf(variable).trim(), given]];
    return action === 'subflow' ? Object.entries(recordOf(inputMap)) : [];
  });

/** The places for files that can be known before a run: of one that holds what only the run will tell, the folder. */
function placesOf(spec: BrowserSkillSpec, steps: BrowserSkillStep[]): ComputerAccess[] {
  const assigned = assignedValues(steps);
  const chosen = new Set(chosenTexts(spec));
  const rows = rowsOf(spec);

  function known(text: string, depth = 0): string[] {
    const [leading, name] = leadingPlaceholder.exec(text) ?? [];
    if (!leading) return [hasPlaceholder(text) ? folderBefore(text) : text];
    if (depth > 3) return [];
    const rest = text.slice(leading.length);
    const given = rows.flatMap(row => linesOf(row[name])).filter(value => rest || !chosen.has(value));
    const values = [...given, ...assigned.flatMap(([variable, value]) => (variable === name ? linesOf(value) : []))];
    return [...new Set(values)].flatMap(value => known(value + rest, depth + 1));
  }
  const writtenIn = ({ named, parameter }: NamedPlace) => (parameter ? [`{{${parameter}}}`] : linesOf(named));
  return steps.flatMap(step => {
    const isUpload = uses(step.action, 'takes files');
    if (!isUpload && !uses(step.action, 'saves files')) return [];
    const kind = isUpload ? 'upload' : 'save';
    return writtenIn(isUpload ? uploadPlace(step) : savePlace(step)).flatMap(written => {
      const hasOwnFolder = hasPlaceholder(written) && !leadingPlaceholder.test(written);
      return known(written).map((text): ComputerAccess => ({ kind, text, ...(hasOwnFolder && { written }) }));
    });
  });
}

/** The sites to which a flow will give passwords, as far as it tells. */
function secretSitesOf(spec: BrowserSkillSpec, steps: BrowserSkillStep[]): ComputerAccess[] {
  const flows = flowsOf(spec);
  const definitions = flows.flatMap(({ meta }) => Object.entries(recordOf(meta?.paramDefinitions)));
  const secrets = new Set(definitions.flatMap(([name, definition]) => (recordOf(definition).secret === true ? [name] : [])));
  const holdsSecret = (value: unknown) =>
    [...(JSON.stringify(value) ?? '').matchAll(/\{\{\s*(\w+)[\w.]*\s*\}\}/g)].some(([, name]) => secrets.has(name));
  const assigned = assignedValues(steps);
  for (const _round of assigned) for (const [name, value] of assigned) if (holdsSecret(value)) secrets.add(name);

  const params = recordOf(spec.params);
  const siteOf = (address: unknown) => {
    const origin = originOf(textOf(address).replace(/\{\{\s*(\w+)\s*\}\}/g, (_, name) => textOf(params[name])));
    return origin?.startsWith('http') ? [origin] : [];
  };
  const opened = [...flows.flatMap(({ meta }) => [meta?.siteOrigin, meta?.startUrl]), ...steps.map(({ url }) => url)].flatMap(siteOf);
  return steps
    .filter(step => isSecretInput(step) || (step.action !== 'assign' && step.action !== 'subflow' && holdsSecret(step)))
    .flatMap(({ url, ui, locator }) => {
      if (holdsSecret(url)) return siteOf(url);
      const [recorded] = [locator?.inFrame && locator.frameUrl, ui?.url].flatMap(siteOf);
      return recorded ? [recorded] : opened;
    })
    .map(text => ({ kind: 'secret', text }));
}

/**
 * What a flow, with those embedded in it, will do by its author's decision, as far as it can be known before a run: the user is asked about it
 * then. What is really done is checked where it is done.
 */
export function computerAccessOf(spec: BrowserSkillSpec): ComputerAccess[] {
  const steps = stepsOfAllFlows(spec);
  const scripts = scriptStepsOf(spec).map(
    ({ script, code }): ComputerAccess => ({ kind: 'script', text: textOf(recordOf(script).code || code) }),
  );
  const all = [...scripts, ...placesOf(spec, steps), ...secretSitesOf(spec, steps)].filter(({ text }) => text.trim());
  return all.filter(({ kind, text }, at) => all.findIndex(other => other.kind === kind && other.text === text) === at);
}
