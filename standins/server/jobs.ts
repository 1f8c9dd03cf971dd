/*
 * Simulates background work whose progress is computed from the time since its start. An area
 * registers a kind and then starts jobs of it; a shared timer advances them and reports changes
 * through the kind's `onChange`. Timer, operator and cancellation all finish a job through `end`,
 * which lets only the first final state count. The job list is changed in place and saved at
 * starts and endings.
 */
import { randomUUID } from 'node:crypto';
import { html, Refusal, type ServerKit } from './kit';
import { perServer } from './perServer';

export interface Job {
  id: string;
  kind: string;
  title: string;
  status: 'running' | 'succeeded' | 'failed' | 'cancelled';
  startedAt: number;
  /**
   * Copied from the kind at the start, so a running job keeps its own duration.
   */
  seconds: number;
  /** 0 to 100. */
  progress: number;
  error?: string;
}

interface JobKind {
  title: string;
  /** How long a job takes. */
  seconds: number;
  failure: string;
  /** Called on every progress change and with the final state. It receives the job, since the server may have restarted meanwhile. */
  onChange(job: Job): void;
}

const keptJobs = 200;

/** Background jobs. They advance with the clock, even across a restart, and the operator can make them fail. */
export const jobs = perServer(createJobDesk);

function createJobDesk({ records, operator, onClose }: ServerKit) {
  const all = records.list<Job>('jobs');
  const kinds = new Map<string, JobKind>();
  let failNext = false;

  function end(job: Job, status: Exclude<Job['status'], 'running'>, error?: string) {
    // A late failure timer or a cancellation after the end therefore changes nothing and triggers
    // no second `onChange`.
    if (job.status !== 'running') return;
    Object.assign(job, { status, error, progress: status === 'succeeded' ? 100 : job.progress });
    records.save();
    kinds.get(job.kind)?.onChange(job);
  }

  function advance() {
    for (const job of all) {
      // A stored job whose kind hasn't been registered stays running and untouched until it is.
      if (job.status !== 'running' || !kinds.has(job.kind)) continue;
      // A 20-second job started 5 seconds ago gives 5000 / 20 / 1000 * 100 = 25.
      const progress = Math.min(100, Math.floor(((Date.now() - job.startedAt) / job.seconds / 1000) * 100));
      if (progress >= 100) end(job, 'succeeded');
      else if (progress !== job.progress) {
        // Not saved, since the next tick can work it out again from `startedAt`.
        job.progress = progress;
        kinds.get(job.kind)?.onChange(job);
      }
    }
  }
  const clock = setInterval(advance, 200);
  onClose(() => clearInterval(clock));

  const find = (id: string) => {
    const job = all.find(entry => entry.id === id);
    if (!job) throw new Refusal(404, '任务不存在', 'NOT_FOUND');
    return job;
  };
  const running = () => all.filter(job => job.status === 'running');

  operator.section('后台任务', drawJobs, { live: true });
  operator.action('jobs/fail-next', () => {
    failNext = !failNext;
    return failNext ? '下一个后台任务会失败' : '后台任务照常进行';
  });
  operator.action('jobs/end', ({ id, how }) => {
    const job = find(id);
    end(job, how === 'fail' ? 'failed' : 'succeeded', how === 'fail' ? kinds.get(job.kind)?.failure : undefined);
    return undefined;
  });

  function drawJobs() {
    // Running jobs come first, then the five most recently started of the ended ones, as the list
    // is in starting order.
    const rows = [...running(), ...all.filter(job => job.status !== 'running').slice(-5)].map(
      job =>
        html`<tr><td>${job.title}</td><td>${states[job.status]} ${job.status === 'running' && `${job.progress}%`}</td><td>${job.error}</td><td>${
          job.status === 'running' &&
          html`<form method="post" action="/operator/jobs/end"><input type="hidden" name="id" value="${job.id}"><button name="how" value="finish">立即完成</button><button class="quiet" name="how" value="fail">让它失败</button></form>`
        }</td></tr>`,
    );
    return html`<form method="post" action="/operator/jobs/fail-next"><button class="quiet">${failNext ? '取消：下一个任务会失败' : '让下一个任务失败'}</button></form>
${rows.length > 0 ? html`<table><tr><th>任务</th><th>状态</th><th>原因</th><th></th></tr>${rows}</table>` : html`<p class="soft">还没有后台任务。</p>`}`;
  }

  return {
    find,

    /** Call once per kind, when the area registers. */
    kind: (name: string, kind: JobKind) => void kinds.set(name, kind),

    start(kind: string, id: string = randomUUID()): Job {
      // The kind must be registered already; an unknown one throws here.
      const { title, seconds, failure } = kinds.get(kind)!;
      const job: Job = { id, kind, title, status: 'running', startedAt: Date.now(), seconds, progress: 0 };
      all.push(job);
      // Trimming stops at the first running job, so the list can exceed the limit while an old job
      // is still going.
      while (all.length > keptJobs && all[0].status !== 'running') all.shift();
      records.save();
      if (failNext) {
        // Cleared at once, so that only this job fails.
        failNext = false;
        setTimeout(() => end(job, 'failed', failure), 800);
      }
      return job;
    },

    cancel: (id: string) => end(find(id), 'cancelled'),
  };
}

const states: Record<Job['status'], string> = { running: '进行中', succeeded: '已完成', failed: '已失败', cancelled: '已取消' };
