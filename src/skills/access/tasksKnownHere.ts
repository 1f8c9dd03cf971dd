import { existsSync, readFileSync } from 'node:fs';
import type { LocalRunRecord } from '../../../common/skill/run';
import { listOf, recordOf } from '../../../common/skill/values';
import { openStateFile } from '../../stateFile';
import { readJsonLines, runHistoryFile } from '../records/runHistory';
import { type Schedule, scheduleFile } from '../schedules/browserSkillScheduler';
import { skillsWithSecrets } from './planSecrets';

/** The tasks that have run on this computer, have a schedule or a saved password there. Very old runs have no user; they belong to `owner`. */
export function tasksKnownHere(userDataDir: string, owner = ''): [userId: string, skillId: string][] {
  const history = runHistoryFile(userDataDir);
  const runs = existsSync(history) ? readJsonLines(readFileSync(history, 'utf8')).values : [];
  const { schedules } = recordOf(openStateFile({ path: scheduleFile(userDataDir), content: '', onFailure() {} }).read());
  const known = [...runs, ...listOf(schedules)].map(task => recordOf<LocalRunRecord | Schedule>(task));
  return [
    ...known.map(({ userId = owner, skillId = '' }): [string, string] => [userId, skillId]),
    ...skillsWithSecrets(userDataDir).map(([, userId, skillId]): [string, string] => [userId, skillId]),
  ].filter(([userId, skillId]) => userId && skillId);
}
