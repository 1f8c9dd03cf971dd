import type { GenerationTaskStatus } from '../../../../common/api/creation';
import type { Caller } from '../../company';
import { credits } from '../../credits';
import { jobs } from '../../jobs';
import { Refusal, type ServerKit } from '../../kit';
import type { TeamRecords } from '../../teamRecords';

interface Owned {
  id: string;
  userId: string;
}

interface PaidTask extends Owned {
  status: GenerationTaskStatus;
  progress?: number;
  errorMessage?: string;
}

interface PaidJobKind<Task> {
  name: string;
  applicationName: string;
  seconds: number;
  failure: string;
  /** Produces the result fields of a successful task. */
  results(task: Task): Partial<Task>;
}

/** Runs tasks as jobs that are charged when they start and refunded when they fail. */
export function paidJobs<Task extends PaidTask>(kit: ServerKit, tasks: TeamRecords<Task>, kind: PaidJobKind<Task>) {
  const { name, applicationName, seconds, failure } = kind;
  const account = credits(kit);

  jobs(kit).kind(name, {
    title: applicationName,
    seconds,
    failure,
    onChange({ id, status, progress, error }) {
      const [teamId, taskId, chargeId] = id.split(':');
      const team = { id: teamId };
      const change = (fields: Partial<PaidTask>) => tasks.change(team, taskId, fields as Partial<Task>);
      if (status === 'running') change({ status: 'running', progress });
      else if (status === 'succeeded') change({ ...kind.results(tasks.find(team, taskId)), status: 'completed', progress });
      else {
        change({ status: 'failed', errorMessage: error ?? failure });
        account.refund(team, chargeId);
      }
    },
  });

  /** `store` is called only after the credits are charged, so a refused charge creates no task. */
  return (caller: Caller, price: number, usageItem: string, store: () => Task): Task => {
    const chargeId = account.charge(caller, price, { applicationName, usageItem });
    const task = store();
    jobs(kit).start(name, [caller.team.id, task.id, chargeId].join(':'));
    return task;
  };
}

/** Managers see the whole team's tasks unless they ask for their own; members see only their own. */
export function visibleTo<Task extends Owned>({ isManager, user }: Caller, tasks: Task[], scope = 'enterprise'): Task[] {
  return isManager && scope === 'enterprise' ? tasks : tasks.filter(task => task.userId === user.id);
}

export function findVisible<Task extends Owned>(caller: Caller, tasks: TeamRecords<Task>, id: string): Task {
  const [task] = visibleTo(caller, [tasks.find(caller.team, id)]);
  if (!task) throw new Refusal(403, '无权查看这个任务', 'FORBIDDEN');
  return task;
}

export const invalid = (sentence: string) => new Refusal(400, sentence, 'INVALID_REQUEST');
