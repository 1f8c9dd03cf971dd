/*
 * Declares the request that uploads a browser recording, as a `Recording` or as text. The reply
 * pairs the key of the recording with a `BrowserSkill`, so the caller gets the skill without a
 * second request.
 */
import type { Recording } from '../recording';
import { operation } from './contract';

/** A browser skill, as the server keeps it. */
export interface BrowserSkill {
  id: string;
  name: string;
  description: string;
  triggers: string;
  notes: string;
  siteOrigin: string;
  /** The steps, as JSON text. */
  spec: string;
  isEnabled: boolean;
  isCreator: boolean;
  canManage: boolean;
  scope: string;
  source: string;
  category: string;
  memberId: string;
  memberName: string;
  updatedAt: string;
  runCount: number;
  sharedMemberCount: number;
  sharedDepartmentCount: number;
}

export const browserAgentTable = {
  saveBrowserRecording: operation('POST /api/browser-agent/recordings')
    .takes<{ content: Recording | string }>()
    .returns<{ recordingKey: string; skill: BrowserSkill }>(),
};
