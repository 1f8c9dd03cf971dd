import type { Area } from '../../../kit';
import { serveCandidates } from './candidates';
import { offerMailDelivery, serveEmailResumes } from './emailResumes';
import { serveJobs } from './jobs';
import { serveProgress } from './progress';
import { serveSettings } from './settings';
import { recruitmentStore } from './store';

/** From a job and the résumés that arrive for it to the offer mail. */
export const hrRecruitment: Area = kit => {
  const store = recruitmentStore(kit);
  serveJobs(kit, store);
  serveCandidates(kit, store);
  serveEmailResumes(kit, store);
  offerMailDelivery(kit, store);
  serveProgress(kit, store);
  serveSettings(kit, store);
};
