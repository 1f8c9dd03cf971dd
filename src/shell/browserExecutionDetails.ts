import { opensFirstPage } from '../../common/skill/run';

/** What the window of a browser task shows and where it starts. */
export interface ExecutionWindowOptions {
  taskId: string;
  skillName: string;
  initialUrl: string;
  /** Number of steps, where it is known. */
  total?: number;
  /** The task gets its page from the built-in browser, which must therefore route it to this window. */
  actsThroughBrowser?: boolean;
  skillId?: string;
  canManageSkill?: boolean;
  sourceKind?: string;
  sourceLabel?: string;
  privacyMode?: string;
  recordedViewportWidth?: number;
  recordedZoomFactor?: number;
  returnFocusToConversation?: boolean;
}

/** The source of a browser task that was started by a platform application. */
interface BrowserExecution {
  sourceKind?: string;
  sourceLabel?: string;
  privacyMode?: string;
}

type Details = Omit<ExecutionWindowOptions, 'taskId' | 'returnFocusToConversation'>;

/** The window's options for a task; `activeTabUrl` is that of the built-in browser. */
export function browserExecutionDetails(
  task: unknown,
  channel: string,
  activeTabUrl: string,
  { sourceKind, sourceLabel, privacyMode }: BrowserExecution = {},
): Details {
  if (sourceKind === 'application')
    return {
      skillName: '应用浏览器操作',
      sourceKind,
      sourceLabel: String(sourceLabel || '企业应用').slice(0, 120),
      privacyMode: privacyMode === 'status-only' ? privacyMode : '',
      initialUrl: '',
    };
  if (channel !== 'browser-skill') return { skillName: '浏览器操作', initialUrl: activeTabUrl };
  try {
    const { meta = {}, steps = [] } = JSON.parse(String(task));
    const start = steps.find((step: { action?: unknown; url?: unknown }) => step.action === 'navigate' && typeof step.url === 'string');
    return {
      skillName: meta.name || '浏览器技能',
      skillId: meta.skillId || '',
      canManageSkill: meta.canManageSkill === true,
      initialUrl: opensFirstPage({ steps }) ? '' : start?.url || activeTabUrl,
      recordedViewportWidth: Number(meta.recordedViewportWidth) || 0,
      recordedZoomFactor: Number(meta.recordedZoomFactor) || 0,
    };
  } catch {
    return { skillName: '浏览器技能', initialUrl: activeTabUrl }; // the run itself reports the invalid task
  }
}
