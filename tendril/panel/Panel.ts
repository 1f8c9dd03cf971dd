/*
 * Builds the panel in a shadow root, follows the agent through its events, and turns clicks and
 * typed text into calls on the agent. One input field serves two purposes: `#submit` treats the
 * text as an answer while `#isAwaitingAnswer` is set, and as a new task otherwise. Activity texts
 * do not reach the screen directly: `#announce` leaves the latest in `#pendingStatus`, and a
 * repeating timer fades it in. The history list is rebuilt from the agent's data on every history
 * change, so the panel keeps no copy of it.
 */
import { repeat, startTimer, stopRepeating } from '../clean';
import { createOwnElement, element, keepInPage } from '../ownElement';
import type { TendrilCore } from '../TendrilCore';
import type { AgentActivity, AgentStatus } from '../types';
import { type Card, cardsOf, createCard, describeTool, toText } from './cards';
import { I18n } from './I18n';
import { panelStyle } from './panelStyle';

type Look = 'thinking' | 'executing' | 'retrying' | 'completed' | 'error' | 'plain';

/**
 * 'plain' has no indicator rule of its own in the stylesheet, so idle and stopped show the grey
 * base colour without animation.
 */
const looks: Record<AgentStatus, Look> = {
  idle: 'plain',
  running: 'thinking',
  completed: 'completed',
  error: 'error',
  stopped: 'plain',
};

/** The agent's own window in the page: what it is doing, what it has done, a way to stop it and to ask for more. */
export class Panel {
  readonly #agent: TendrilCore;
  readonly #i18n: I18n;
  readonly #promptForNextTask: boolean;
  readonly #wrapper: HTMLElement;
  readonly #indicator = element('span', 'indicator thinking');
  readonly #statusText = element('span', 'text');
  readonly #list = element('div', 'list');
  readonly #expandButton = element('button', 'expand', '▼');
  readonly #stopButton = element('button', 'stop', 'X');
  readonly #inputSection = element('div', 'prompt');
  readonly #field = element('input', 'field');
  /**
   * Kept as pairs because `removeEventListener` needs the same function objects that were added.
   */
  readonly #subscriptions: [type: string, listener: (event: Event) => void][];
  #isExpanded = false;
  #isAwaitingAnswer = false;
  #answer?: (text: string) => void;
  #pendingStatus?: string;
  #isAnimating = false;
  #statusTimer?: number;

  constructor(agent: TendrilCore, { language, promptForNextTask = true }: { language?: string; promptForNextTask?: boolean } = {}) {
    this.#agent = agent;
    this.#i18n = new I18n(language);
    this.#promptForNextTask = promptForNextTask;
    agent.onAskUser = (question, { signal }) => this.#askUser(question, signal);
    // Has to follow the assignment of `#i18n`, which `#build` reads for its texts. The element
    // fields already exist here, since field initializers run before the constructor body.
    this.#wrapper = this.#build();
    document.body.appendChild(this.#wrapper);
    this.#subscriptions = [
      ['statuschange', () => this.#onStatus()],
      ['historychange', () => this.#renderHistory()],
      ['activity', event => this.#onActivity((event as CustomEvent<AgentActivity>).detail)],
      ['dispose', () => this.dispose()],
    ];
    for (const [type, listener] of this.#subscriptions) agent.addEventListener(type, listener);
    this.#bindControls();
    this.#statusTimer = repeat(() => this.#updateStatusText(), 450);
    this.#showInput();
    // The panel stays out of sight until a task runs; `#onStatus` then shows it.
    this.hide();
  }

  get wrapper() {
    return this.#wrapper;
  }

  show() {
    keepInPage(this.#wrapper);
    this.#wrapper.classList.add('displayed');
    void this.#wrapper.offsetHeight; // forces a reflow, so that the change below is animated
    this.#wrapper.classList.add('open');
  }

  hide() {
    // Taking both classes away at once sets `display: none` immediately, so closing is not
    // animated.
    this.#wrapper.classList.remove('open', 'displayed');
  }

  reset() {
    this.#statusText.textContent = this.#i18n.t('ui.panel.ready');
    this.#setLook('thinking');
    this.#renderHistory();
    this.collapse();
    this.#isAwaitingAnswer = false;
    this.#answer = undefined;
    this.#showInput();
  }

  expand() {
    this.#setExpanded(true);
  }

  collapse() {
    this.#setExpanded(false);
  }

  dispose() {
    for (const [type, listener] of this.#subscriptions) this.#agent.removeEventListener(type, listener);
    this.#isAwaitingAnswer = false;
    stopRepeating(this.#statusTimer);
    this.#wrapper.parentNode?.removeChild(this.#wrapper);
  }

  #build(): HTMLElement {
    const i18n = this.#i18n;
    const { host, root } = createOwnElement('tendril-runtime_agent-panel', panelStyle);
    this.#statusText.textContent = i18n.t('ui.panel.ready');
    this.#expandButton.title = i18n.t('ui.panel.expand');
    this.#stopButton.title = i18n.t('ui.panel.close');
    this.#field.type = 'text';
    this.#field.maxLength = 1000;
    this.#inputSection.hidden = true;
    this.#inputSection.appendChild(this.#field);
    this.#list.appendChild(createCard({ icon: '🧠', content: i18n.t('ui.panel.waitingPlaceholder') }));
    const header = element(
      'div',
      'header',
      element('div', 'status', this.#indicator, this.#statusText),
      this.#expandButton,
      this.#stopButton,
    );
    header.addEventListener('click', () => this.#setExpanded(!this.#isExpanded));
    root.appendChild(element('div', 'background'));
    root.appendChild(element('div', 'body', element('div', 'history', this.#list), header, this.#inputSection));
    return host;
  }

  #bindControls() {
    this.#expandButton.addEventListener('click', event => {
      // The button lies inside the header, whose click listener toggles as well. If the event went
      // on, the second toggle would undo the first.
      event.stopPropagation();
      this.#setExpanded(!this.#isExpanded);
    });
    this.#stopButton.addEventListener('click', event => {
      event.stopPropagation();
      // One button with two jobs: it stops a running task, and otherwise disposes of the agent,
      // whose `dispose` event the panel listens for to remove itself.
      if (this.#agent.status === 'running') void this.#agent.stop();
      else this.#agent.dispose();
    });
    this.#field.addEventListener('keydown', event => {
      // During composition, Enter confirms a candidate of the input method, for example when
      // typing Chinese, and must not submit the half-finished text.
      if (event.key !== 'Enter' || event.isComposing) return;
      event.preventDefault();
      this.#submit();
    });
    // The page sees these events as coming from a plain element: it would treat typed letters as its shortcuts, and its dialogs would take
    // the focus back.
    for (const type of ['click', 'keydown', 'keypress', 'keyup', 'focusin'])
      this.#inputSection.addEventListener(type, event => event.stopPropagation());
  }

  #submit() {
    const text = this.#field.value.trim();
    if (!text) return;
    this.#inputSection.hidden = true;
    if (this.#isAwaitingAnswer) {
      // Read before `#endQuestion`, which clears the field.
      const answer = this.#answer;
      this.#endQuestion();
      answer?.(text);
    } else this.#agent.execute(text).catch(error => console.warn('[Tendril] The task was not started:', error));
  }

  #onStatus() {
    const { status, lastResult } = this.#agent;
    const isRunning = status === 'running';
    // A run can complete and still report `success: false`; it then gets the error look.
    this.#setLook(status === 'completed' && lastResult?.success === false ? 'error' : looks[status]);
    this.#stopButton.textContent = isRunning ? '■' : 'X';
    this.#stopButton.title = this.#i18n.t(isRunning ? 'ui.panel.stop' : 'ui.panel.close');
    this.#stopButton.classList.toggle('running', isRunning);
    if (isRunning) {
      this.show();
      this.#inputSection.hidden = true;
    } else if (status !== 'idle') {
      this.expand();
      // With `promptForNextTask` off, the field comes back only for an open question or when the
      // history is empty.
      if (this.#isAwaitingAnswer || !this.#agent.history.length || this.#promptForNextTask) this.#showInput();
    }
  }

  #onActivity(activity: AgentActivity) {
    // Some pages remove foreign elements.
    keepInPage(this.#wrapper);
    switch (activity.type) {
      case 'thinking':
        return this.#announce(this.#i18n.t('ui.panel.thinking'), 'thinking');
      case 'executing':
        return this.#announce(describeTool(this.#i18n, activity.tool, activity.input), 'executing');
      case 'executed':
        // No look is given, so the indicator keeps the one set by the preceding activity.
        return this.#announce(truncate(toText(activity.output), 50));
      case 'retrying':
        return this.#announce(`Retrying (${activity.attempt}/${activity.maxAttempts})`, 'retrying');
      case 'error':
        return this.#announce(truncate(activity.message, 50), 'error');
    }
  }

  #announce(text: string, look?: Look) {
    // Replaces a text that has not been shown yet: of several activities between two ticks of the
    // timer, only the last one appears. The look, by contrast, changes at once.
    this.#pendingStatus = text;
    if (look) this.#setLook(look);
  }

  #setLook(look: Look) {
    this.#indicator.className = `indicator ${look}`;
  }

  #updateStatusText() {
    const text = this.#pendingStatus;
    // While a fade is running the text stays pending, and a later tick picks it up.
    if (text === undefined || this.#isAnimating) return;
    this.#pendingStatus = undefined;
    if (this.#statusText.textContent === text) return;
    this.#isAnimating = true;
    this.#statusText.className = 'text fade-out';
    // The two delays match the stylesheet: 150 ms for the `fade-out` transition, then 300 ms for
    // the `arrive` animation. Change them together.
    startTimer(() => {
      this.#statusText.textContent = text;
      this.#statusText.className = 'text fade-in';
      startTimer(() => {
        this.#statusText.className = 'text';
        this.#isAnimating = false;
      }, 300);
    }, 150);
  }

  #setExpanded(isExpanded: boolean) {
    this.#isExpanded = isExpanded;
    this.#wrapper.classList.toggle('expanded', isExpanded);
    this.#expandButton.textContent = isExpanded ? '▲' : '▼';
  }

  #renderHistory() {
    const { task, history } = this.#agent;
    const cards: Card[] = task ? [{ icon: '🎯', content: task, type: 'input' }] : [];
    for (const entry of history) cards.push(...cardsOf(entry, this.#i18n));
    this.#list.replaceChildren(...cards.map(createCard));
    startTimer(() => this.#scrollToEnd(), 0);
  }

  #scrollToEnd() {
    this.#list.scrollTop = this.#list.scrollHeight;
  }

  #askUser(question: string, signal: AbortSignal): Promise<string> {
    return new Promise((resolve, reject) => {
      this.#isAwaitingAnswer = true;
      this.#answer = resolve;
      this.expand();
      const card = createCard({ icon: '❓', content: `Question: ${question}`, type: 'question' });
      // Marks a card that has no history entry behind it, so that `#endQuestion` can find and
      // remove it.
      card.setAttribute('data-temp-card', 'true');
      this.#list.appendChild(card);
      this.#scrollToEnd();
      this.#showInput(this.#i18n.t('ui.panel.userAnswerPrompt'));
      const abort = () => {
        // Only the question that is still open may be ended here. An abort that arrives after the
        // answer must not clear a later question, and its `reject` has no effect on a settled
        // promise.
        if (this.#answer === resolve) this.#endQuestion();
        reject(signal.reason);
      };
      // A signal that is already aborted fires no further event, so this case is handled directly.
      if (signal.aborted) abort();
      else signal.addEventListener('abort', abort, { once: true });
    });
  }

  #endQuestion() {
    for (const card of this.#list.querySelectorAll('[data-temp-card="true"]')) card.parentNode?.removeChild(card);
    this.#isAwaitingAnswer = false;
    this.#answer = undefined;
  }

  #showInput(placeholder = this.#i18n.t('ui.panel.taskInput')) {
    this.#field.value = '';
    this.#field.placeholder = placeholder;
    this.#inputSection.hidden = false;
    startTimer(() => this.#field.focus(), 100);
  }
}

/**
 * The dots come on top of the limit: a text of 60 characters cut at 50 ends up 53 long.
 */
const truncate = (text: string, length: number) => (text.length > length ? `${text.slice(0, length)}...` : text);
