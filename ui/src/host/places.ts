import type { SeparateRunAiEdit, ServerPrompt } from '../../../common/bridge/browser';

type Nothing = Record<never, never>;

/** What each section can be asked to show. For a new kind of link, add a field here and handle it in the section with `usePlaceRequest`. */
interface Places {
  wubao: { sessionId?: string };
  /** `marketplaceReview` asks the assistant to prepare the project's listing. */
  code: { projectId?: string; createProject?: boolean; marketplaceReview?: { projectName: string } };
  /** `skillId` offers a run of that skill; `prompt` is a request from the server, `aiEdit` one from a run's own window. */
  browser: { skillId?: string; skillName?: string; prompt?: ServerPrompt; aiEdit?: SeparateRunAiEdit };
  automation: { skillId?: string };
  /** Without `appKey`: the list of all applications. */
  apps: { appKey?: string; taskId?: string; applicationUrl?: string };
  tasks: Nothing;
  library: { itemId?: string };
  members: Nothing;
  /** On the page `about`, `checkUpdate` also looks for a new version, and `feedback` is the id of the user's feedback to show. */
  settings: { page?: string; checkUpdate?: boolean; feedback?: string };
  developer: Nothing;
  ambassador: Nothing;
  wallet: Nothing;
}

export type SectionId = keyof Places;

/** A link into a section: what `open` takes. */
export type Place<Id extends SectionId = SectionId> = { [Each in Id]: { section: Each } & Places[Each] }[Id];

/** A link that was opened. Opening the same place again gives a higher `version`. */
export type PlaceRequest<Id extends SectionId> = Place<Id> & { version: number };

/** The latest request of each section. */
export type PlaceRequests = { [Id in SectionId]?: PlaceRequest<Id> };
