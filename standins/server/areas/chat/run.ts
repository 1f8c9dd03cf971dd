import { randomUUID } from 'node:crypto';
import { EventEmitter, once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';
import type { AssistantInteraction, AssistantStreamEvent, AssistantStreamSnapshot, InteractionAnswer } from '../../../../common/api/chat';
import { applyAssistantStreamEvent, freshReply, isTerminalEvent } from '../../../../common/assistantReply';

const answerWaitMs = 10 * 60_000;
const piecePauseMs = 25;
const pieceLength = 8;
const decidedAlone: InteractionAnswer = { decision: 'delegate', reason: 'timeout', instruction: '请根据当前上下文自行判断并继续执行。' };

/** A running reply: its numbered events, which any number of clients can follow, and the methods that emit them. */
export class Run {
  readonly events: AssistantStreamEvent[] = [];
  state = freshReply();
  interaction?: AssistantInteraction;
  private readonly ending = new AbortController();
  private readonly news = new EventEmitter().setMaxListeners(0);

  constructor(readonly traceId: string) {}

  /** Aborted once the reply has ended, also by a stop. */
  get signal(): AbortSignal {
    return this.ending.signal;
  }

  emit(event: AssistantStreamEvent): void {
    if (this.signal.aborted) return;
    this.events.push({ ...event, seq: this.events.length + 1 });
    this.state = applyAssistantStreamEvent(this.state, event);
    if (isTerminalEvent(event)) this.ending.abort();
    this.news.emit('event');
  }

  /** All events so far except the terminal one, which a follower must receive separately. */
  snapshot(): AssistantStreamSnapshot {
    const events = this.events.filter(event => !isTerminalEvent(event));
    return { version: 1, lastEventSeq: events.length, events };
  }

  async *follow(afterSeq: number, signal: AbortSignal): AsyncGenerator<AssistantStreamEvent> {
    for (let next = afterSeq; next < this.events.length || !this.signal.aborted; next++) {
      if (next >= this.events.length) await once(this.news, 'event', { signal });
      yield this.events[next];
    }
  }

  pause(ms: number): Promise<void> {
    return sleep(ms, undefined, { signal: this.signal });
  }

  /** Writes a text in small pieces, as a model does. */
  async say(text: string, type: 'delta' | 'reasoning' = 'delta'): Promise<void> {
    const letters = [...text];
    for (let start = 0; start < letters.length; start += pieceLength) {
      this.emit({ type, text: letters.slice(start, start + pieceLength).join('') });
      await this.pause(piecePauseMs);
    }
  }

  async callTool<Result>(name: string, label: string, work: () => Result | Promise<Result>): Promise<Result> {
    const tool = { id: randomUUID(), name, label };
    this.emit({ type: 'tool_start', ...tool });
    const result = await work();
    this.emit({ type: 'tool_done', ...tool });
    return result;
  }

  /** Waits for the user's answer; after ten minutes the assistant decides alone. */
  async ask(request: Omit<AssistantInteraction, 'requestId'>): Promise<InteractionAnswer> {
    this.interaction = { ...request, requestId: randomUUID() };
    this.emit({ type: 'interaction_required', interaction: this.interaction });
    const timer = setTimeout(() => this.resolve(decidedAlone), answerWaitMs);
    try {
      const [answer] = await once(this.news, 'answer', { signal: this.signal });
      return answer;
    } finally {
      clearTimeout(timer);
      this.interaction = undefined;
    }
  }

  resolve(answer: InteractionAnswer): void {
    this.interaction = undefined;
    this.emit({ type: 'interaction_resolved' });
    this.news.emit('answer', answer);
  }
}
