import type { LoadingBaseline, UiSnapshot } from '../locator';
import type { ListSelector, ReadingRules, StepLocator } from './pageOperations';

export type StepAction =
  | 'click'
  | 'input'
  | 'select'
  | 'navigate'
  | 'check'
  | 'hover'
  | 'scroll'
  | 'key'
  | 'tab'
  | 'browser'
  | 'upload'
  | 'download'
  | 'drag'
  | 'visualClick'
  | 'verify'
  | 'wait'
  | 'waitFor'
  | 'break'
  | 'continue'
  | 'assign'
  | 'script'
  | 'extract'
  | 'extractRecord'
  | 'forEach'
  | 'if'
  | 'while'
  | 'subflow';

export type FailurePolicy = 'stop' | 'continue' | 'ai';

/** One step of a skill. Fields that only some actions read are typed in those actions' modules. */
export interface BrowserSkillStep extends ReadingRules {
  id: string;
  action: StepAction;
  intent?: string;
  enabled?: boolean;
  failurePolicy?: string;
  retryCount?: number;
  retryDelayMs?: number;
  optional?: boolean;
  optionalReason?: string;
  locator?: StepLocator;
  loadingBaseline?: LoadingBaseline;
  ui?: UiSnapshot;
  value?: unknown;
  optionText?: string;
  waitForMs?: number;
  waitForDialog?: boolean;
  waitForNavigation?: boolean;
  navigationTimeoutMs?: number;
  navigationEffect?: boolean;
  timeoutMs?: number;
  into?: string;
  url?: string;
  key?: string;
  /** The ids of the steps inside a container. */
  body?: string[];
  elseBody?: string[];
  over?: ListSelector;
  // biome-ignore lint/suspicious/noExplicitAny: the other fields are specific to each action
  [field: string]: any;
}

/** How a taught choice is repeated with another value: by an entry's text, by a state, or by typing a date. */
export type ChoiceKind = 'option' | 'switch' | 'date';

export interface ParamDefinition {
  type?: string;
  required?: boolean;
  secret?: boolean;
  label?: string;
  /** The value's label in the run dialog. */
  description?: string;
  multiple?: boolean;
  multiline?: boolean;
  /** `recorded-input` for what was typed during a demonstration, `recorded-choice` for what was chosen, in the step `stepId`. */
  source?: string;
  stepId?: string;
  choice?: ChoiceKind;
  levels?: number;
}

export interface BrowserSkillSpec {
  meta?: {
    schemaVersion?: string | number;
    name?: string;
    recordingCompiled?: boolean;
    recordedViewportWidth?: number;
    recordedZoomFactor?: number;
    paramDefinitions?: Record<string, ParamDefinition>;
    [field: string]: unknown;
  };
  params?: Record<string, unknown>;
  steps: BrowserSkillStep[];
  notes?: unknown;
  [field: string]: unknown;
}

export type Variables = Record<string, unknown>;
