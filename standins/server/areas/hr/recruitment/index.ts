/*
 * Builds one recruitment store from the kit and hands that same store to each group of routes, so
 * jobs, candidates, fetched mails, interviews and settings all work on the same records.
 */
import type { Area } from '../../../kit';
import { serveCandidates } from './candidates';
import { offerMailDelivery, serveEmailResumes } from './emailResumes';
import { serveJobs } from './jobs';
import { serveProgress } from './progress';
import { serveSettings } from './settings';
import { recruitmentStore } from './store';

/** Recruitment: jobs, résumés, interviews and offer mails. */
export const hrRecruitment: Area = kit => {
  const store = recruitmentStore(kit);
  serveJobs(kit, store);
  serveCandidates(kit, store);
  serveEmailResumes(kit, store);
  offerMailDelivery(kit, store);
  serveProgress(kit, store);
  serveSettings(kit, store);
};
