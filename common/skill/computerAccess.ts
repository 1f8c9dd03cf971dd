import { toAddress } from '../browser/address';
import { isJson } from '../looseValues';
import { originOf } from '../originOf';
import { uses } from './actions';
import { isSecretInput } from './parameters';
import { flowsOf, namesPath, scriptStepsOf, stepsOfAllFlows } from './skillPackage';
import type { BrowserSkillSpec, BrowserSkillStep, ParamDefinition, Variables } from './spec';
import { hasPlaceholder, isRecord, listOf, recordOf, textOf } from './values';

/** Something that a flow does by its author's decision and its user may not want. */
export interface ComputerAccess {
  /**
   * `script`: it runs a program. `path`: it names a file or folder that its programs can use. `save`: it saves into a folder. `upload`: it sends
   * files that it names to a site. `files`: it sends files that the user chooses to a site. `secret`: it gives a password to a site. `site`: it
   * opens another site while it holds a password, or names one to its programs.
   */
  kind: 'script' | 'path' | 'save' | 'upload' | 'files' | 'secret' | 'site';
  /** The code, the file or folder, or the site's origin. */
  text: string;
  /** The site that gets the files of an `upload`; missing if only the run will tell. */
  site?: string;
  /** The text of the flow if it says more than the folder: `/reports/{{month}}`. */
  written?: string;
}

const keyOf = ({ kind, text, site }: ComputerAccess) => JSON.stringify([kind, text, site]);
export const uniqueAccess = (access: ComputerAccess[]) => [...new Map(access.map(one => [keyOf(one), one])).values()];
export function accessWithout(access: ComputerAccess[], known: ComputerAccess[]) {
  const keys = new Set(known.map(keyOf));
  return access.filter(one => !keys.has(keyOf(one)));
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
const everyPlaceholder = /\{\{\s*([\w.]+)\s*\}\}/g;
const leadingPlaceholder = /^\{\{\s*([\w.]+)\s*\}\}/;
/** The folder before a text's first placeholder; empty for a whole drive. */
function folderBefore(text: string): string {
  const folder = text.slice(0, text.search(anyPlaceholder)).replace(/[\\/]*[^\\/]*$/, '');
  return /^\w:$/.test(folder) ? '' : folder;
}

const secretNamesOf = (spec: BrowserSkillSpec) => {
  const definitions = flowsOf(spec).flatMap(({ meta }) => Object.entries(recordOf(meta?.paramDefinitions)));
  return new Set(definitions.flatMap(([name, definition]) => (recordOf<ParamDefinition>(definition).secret === true ? [name] : [])));
};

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
function placesOf(spec: BrowserSkillSpec, steps: BrowserSkillStep[], sitesOf: (step: BrowserSkillStep) => string[]): ComputerAccess[] {
  const assigned = assignedValues(steps);
  const chosen = new Set(chosenTexts(spec));
  const rows = rowsOf(spec);

  function known(text: string, depth = 0): string[] {
    const [leading, name] = leadingPlaceholder.exec(text) ?? [];
    if (!leading) return [hasPlaceholder(text) ? folderBefore(text) : text];
    if (depth > 3) return [];
    const values = [...rows.map(row => row[name]), ...assigned.flatMap(([variable, value]) => (variable === name ? [value] : []))];
    return [...new Set(values.flatMap(linesOf))].flatMap(value => known(value + text.slice(leading.length), depth + 1));
  }
  const downloaded = steps.flatMap(({ action, into }) => (action === 'download' ? [into || 'downloadedFilePath'] : []));
  const isUsersChoice = (text: string) => leadingPlaceholder.test(text) && !downloaded.includes(leadingPlaceholder.exec(text)![1]);

  return steps.flatMap((step): ComputerAccess[] => {
    const isUpload = uses(step.action, 'takes files');
    if (!isUpload && !uses(step.action, 'saves files')) return [];
    const { mode, named, parameter } = isUpload ? uploadPlace(step) : savePlace(step);
    // The user may have chosen a folder to save files there, not to send what lies in it.
    const sendsFolder = isUpload && mode === 'folder';
    const texts = parameter ? [`{{${parameter}}}`] : linesOf(named);
    const places = texts.flatMap(written => {
      const found = known(written).filter(text => sendsFolder || !chosen.has(text));
      return found.map(text => ({ text, ...(hasPlaceholder(written) && !leadingPlaceholder.test(written) && { written }) }));
    });
    if (!isUpload) return places.map(place => ({ kind: 'save', ...place }));
    const sites = sitesOf(step);
    const asks = !sendsFolder && (texts.length === 0 || texts.some(isUsersChoice));
    return [
      ...places.flatMap(place => (sites.length > 0 ? sites : [undefined]).map(site => ({ kind: 'upload' as const, ...place, site }))),
      ...(asks ? sites.map(text => ({ kind: 'files' as const, text })) : []),
    ];
  });
}

/** All texts in a value, also those in a record and in JSON. */
function textsIn(value: unknown): string[] {
  if (typeof value !== 'string') return value && typeof value === 'object' ? Object.entries(value).flat().flatMap(textsIn) : [];
  return /^\s*[[{"]/.test(value) && isJson(value) ? textsIn(JSON.parse(value)) : linesOf(value);
}

/** The files, folders and sites that the author names in values, which every script can read. */
function scriptPlacesOf(spec: BrowserSkillSpec, steps: BrowserSkillStep[]): ComputerAccess[] {
  const { defaults } = recordOf(spec.runtime);
  const secrets = secretNamesOf(spec);
  // The author can also call a file or a site a password. A real one is the user's, or isn't written like a place.
  const isOwn = ([name, value]: [string, unknown]) =>
    (!secrets.has(name) || /[\\/]/.test(textOf(value))) && (!isRecord(defaults) || textOf(value) === textOf(defaults[name]));
  const given = [...rowsOf(spec).flatMap(row => Object.entries(row).filter(isOwn)), ...assignedValues(steps)].map(([, value]) => value);
  const typed = steps.flatMap(step => (step.action === 'input' && !isSecretInput(step) ? [step.value] : [])); // they become parameters
  return [...given, ...typed].flatMap(textsIn).flatMap((text): ComputerAccess[] => {
    if (/^https?:/i.test(text)) return siteOf(text).map(text => ({ kind: 'site', text }));
    return namesPath(text) ? [{ kind: 'path', text }] : [];
  });
}

/** Whether a run of this flow knows a password. Its pieces can't be recognised, so it opens only sites that the user has seen. */
export const holdsPassword = (spec: BrowserSkillSpec) => secretNamesOf(spec).size > 0 || stepsOfAllFlows(spec).some(isSecretInput);

/** The site of a web address. */
function siteOf(address: string): string[] {
  const origin = originOf(toAddress(address, { home: '', search: '' }));
  return origin?.startsWith('http') ? [origin] : [];
}
/** The sites whose addresses the user has entered for a run. Somebody's e-mail address is none. */
export const enteredSites = (spec: BrowserSkillSpec) =>
  new Set(chosenTexts(spec).flatMap(text => (/^[^/]+@/.test(text) ? [] : siteOf(text))));

/** The sites that a flow names, as far as it tells. */
function createSites(spec: BrowserSkillSpec, steps: BrowserSkillStep[]) {
  const rows = rowsOf(spec);
  const secrets = secretNamesOf(spec);
  const values = [...rows, ...assignedValues(steps).map(([name, value]) => ({ ...rows[0], [name]: value }))];
  function at(address: unknown): string[] {
    const [start] = /^(https?:)?[\\/]*[^\\/?#]*/i.exec(textOf(address).trim())!;
    if (!hasPlaceholder(start)) return siteOf(start);
    const fill = (given: Variables) => start.replace(everyPlaceholder, (_, name) => (secrets.has(name) ? '' : textOf(given[name])));
    return [...new Set(values.map(fill))].flatMap(siteOf);
  }
  const opened = [...flowsOf(spec).flatMap(({ meta }) => [meta?.siteOrigin, meta?.startUrl]), ...steps.map(({ url }) => url)].flatMap(at);
  const recordedAt = ({ locator, ui }: BrowserSkillStep) => [locator?.inFrame && locator.frameUrl, ui?.url].flatMap(at);
  return {
    at,
    all: [...opened, ...steps.flatMap(recordedAt)],
    /** Those on whose pages a step may work. */
    of(step: BrowserSkillStep) {
      const [recorded] = recordedAt(step);
      return recorded ? [recorded] : opened;
    },
  };
}

/** The sites to which a flow will give passwords, and the others that it opens while it holds one. */
function passwordSitesOf(spec: BrowserSkillSpec, steps: BrowserSkillStep[], sites: ReturnType<typeof createSites>): ComputerAccess[] {
  if (!holdsPassword(spec)) return [];
  const secrets = secretNamesOf(spec);
  const holdsSecret = (value: unknown) =>
    [...(JSON.stringify(value) ?? '').matchAll(/\{\{\s*(\w+)[\w.]*\s*\}\}/g)].some(([, name]) => secrets.has(name));
  const assigned = assignedValues(steps);
  for (const _round of assigned) for (const [name, value] of assigned) if (holdsSecret(value)) secrets.add(name);

  const receiving = steps
    .filter(step => isSecretInput(step) || (step.action !== 'assign' && step.action !== 'subflow' && holdsSecret(step)))
    .flatMap(step => (holdsSecret(step.url) ? sites.at(step.url) : sites.of(step)));
  const entered = enteredSites(spec);
  const others = sites.all.filter(site => !receiving.includes(site) && !entered.has(site));
  return [...receiving.map(text => ({ kind: 'secret' as const, text })), ...others.map(text => ({ kind: 'site' as const, text }))];
}

/**
 * What a flow, with those embedded in it, will do by its author's decision, as far as it can be known before a run: the user is asked about it
 * then. What is really done is checked where it is done.
 */
export function computerAccessOf(spec: BrowserSkillSpec): ComputerAccess[] {
  const steps = stepsOfAllFlows(spec);
  const sites = createSites(spec, steps);
  const scripts = scriptStepsOf(spec).map(
    ({ script, code }): ComputerAccess => ({ kind: 'script', text: textOf(recordOf(script).code || code) }),
  );
  const all = [
    ...scripts,
    ...(scripts.length > 0 ? scriptPlacesOf(spec, steps) : []),
    ...placesOf(spec, steps, sites.of),
    ...passwordSitesOf(spec, steps, sites),
  ];
  return uniqueAccess(all.filter(({ text }) => text.trim()));
}
