/** What pages show of this computer's binding and connection. */
export interface DeviceStatus {
  bound: boolean;
  online: boolean;
  deviceId?: string;
  deviceName?: string;
  userDisplayName: string;
  userAvatarUrl: string;
  enterpriseName: string;
  taskRunning: boolean;
  capabilities: { screenshot: boolean; input: boolean };
}

export interface SyncAuthResult {
  ok: boolean;
  bound?: boolean;
  deviceId?: string;
  /** HTTP status of a refused request. */
  status?: number;
  /** A newer sign-in, sign-out or unbinding overtook this one. */
  superseded?: boolean;
  error?: string;
}

/** A binding code as the server gives it; the last three fields come with its confirmation. */
export interface BindingRecord {
  id?: string;
  expiresAt?: string;
  status?: string;
  deviceToken?: string;
  deviceId?: string;
  deviceName?: string;
}

/** The assistant asks the user to teach it a web task, or to try a skill. */
export type ServerPrompt = { kind: 'teach'; reason: string; intentHint: string } | { kind: 'dryRun'; name: string };

export type CodeProjectEvent = { type: 'sync_required' } | { type: 'deleted'; projectId: string; projectName: string; deletedAt: number };

/** A file that the AI downloaded during a task, as it goes out with the task's result. */
export interface DownloadAttachment {
  type: 'file';
  name: string;
  fileName: string;
  url: string;
  fileUrl: string;
  mimeType: string;
  source: 'public_url' | 'uploaded';
}
