/*
 * Declares the requests with which a page reads and changes the skills and MCP servers in a
 * library. Each entry ties a channel to an argument and an answer type, from which
 * `createBridgeApi` and `BridgeApi` make a promise-returning function. Arguments travel unchanged
 * as one value, and the answer types exist only at compile time.
 */
import { invoke, pass } from './contract';

export type CodeMode = 'disabled' | 'standard' | 'full';
export type Assistant = 'desktop' | 'code';
export interface SkillLibraryItem {
  kind: 'skill' | 'mcp';
  name: string;
  description: string;
  source: 'platform' | 'user';
  /** Skills only. */
  format?: 'md' | 'zip';
  version?: string;
  assistants: Assistant[];
  enabled: boolean;
  /**
   * Code that sorts or formats this must handle both forms.
   */
  updatedAt?: number | string;
}
/**
 * Skills and MCP servers share the channels that take this, so a request gives the kind along with
 * the name.
 */
type Entry = Pick<SkillLibraryItem, 'kind' | 'name'>;

/** The skill library of this computer. */
export const skillsBridge = {
  setCodeMode: invoke('skills:set-code-mode', pass<string>()).returns<{ codeMode: CodeMode }>(),
  list: invoke('skills:list').returns<{ skills: SkillLibraryItem[]; mcpServers: SkillLibraryItem[] }>(),
  platformCatalog: invoke('skills:platform-catalog').returns<{
    /**
     * Catalogue entries have no `enabled` or `assistants`; installing one answers with a full
     * item.
     */
    skills: Pick<SkillLibraryItem, 'name' | 'description'>[];
    mcpServers: Pick<SkillLibraryItem, 'name' | 'description'>[];
  }>(),
  installPlatform: invoke('skills:install-platform', pass<Entry & { assistants?: Assistant[] }>()).returns<SkillLibraryItem>(),
  pickZip: invoke('skills:pick-zip').returns<string>(),
  upload: invoke(
    'skills:upload',
    pass<{ name: string; description?: string; assistants?: Assistant[]; content?: string; zipPath?: string }>(),
  ).returns<SkillLibraryItem>(),
  upsertMcp: invoke(
    'skills:upsert-mcp',
    pass<{ name: string; description?: string; config: string; assistants?: Assistant[] }>(),
  ).returns<SkillLibraryItem>(),
  setScope: invoke('skills:set-scope', pass<Entry & { assistants: Assistant[] }>()).returns<SkillLibraryItem>(),
  setEnabled: invoke('skills:set-enabled', pass<Entry & { enabled: boolean }>()).returns<SkillLibraryItem>(),
  remove: invoke('skills:remove', pass<Entry>()).returns<{ removed: boolean }>(),
  readFile: invoke('skills:read-file', pass<string>()).returns<unknown>(),
};
