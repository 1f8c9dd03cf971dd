/** How long the runner waits, and how often it looks, in milliseconds. Limits that a step sets itself take their defaults from here. */
export const waitMs = {
  /** One call into a page. A page that shows a dialog of its own doesn't answer. */
  operation: 15_000,
  /** A short question that explains something, but that nothing depends on. */
  question: 2_000,
  /** A step's target, list, dialog or next page. */
  target: 15_000,
  /** The document that a step has opened; slow sites take this long. */
  document: 30_000,
  dialog: 5_000,
  /** A folder or file that the user has chosen; it may be on a network drive. */
  files: 15_000,
  /** The outcome that a verification expects. */
  outcome: 10_000,
  /** A download that a click should start. */
  downloadStart: 15_000,
  /** A whole file, in either direction. */
  transfer: 120_000,
  /** After the run's last click, until the page reports what it has started. */
  clickEffect: 500,

  /** From the answer to a page's request until the page shows it. */
  afterAnswer: 50,
  /** From the last that came of an answer until it counts as complete, although its end wasn't reported. */
  unreadAnswer: 3_000,
  /** Pages may send only after a while, against double clicks. */
  lateSending: 2_000,
  /** From a site's answer until its page has done all that follows from it. */
  effects: 2_500,
  /** At most as much longer if it took longer in the demonstration: some pages show a message first, and leave after it. */
  lateEffects: 10_000,

  /** Between two looks at a target, list or field, at a dialog, at a loading page, and at a page that is about to arrive. */
  look: 250,
  lookAtDialog: 200,
  lookAtLoading: 100,
  lookForDocument: 30,
  /** From a site's answer to the new document, at most. */
  afterResponse: 3_000,
  /** How long what is waited for must stay the same. */
  stableTarget: 500,
  stableDialog: 400,
  /** A dialog that shows something else after it was submitted may be about to close. */
  answeredDialog: 2_000,
  stableDocument: 300,
  /** A list may be redrawn after every item, so a missing item isn't gone at once. */
  stableList: 1_000,
  /** A field that shows nothing for this time is empty. */
  emptyField: 1_000,
  /** An empty field counts only once its page has been quiet for this time: some pages, and slow computers, request data a while after loading. */
  lateData: 3_000,
  /** A field that the page has removed after typing doesn't come back after this time. */
  closingField: 2_000,

  /** Before an action whose target was missing or not unique is tried once more. */
  beforeRetry: 600,
  afterScrolling: 80,
  /** Lists that load or draw more when they are scrolled do so within this time. */
  afterListScrolling: 1_500,
  /** How long new items must stay the same. */
  stableDrawing: 200,
  /** On a page that stands still, the other forms of a locator count after this time. They may also fit the page that is being left. */
  beforeOtherForms: 2_000,
  /** An item of a list that lacks a step's target for this time, on a page that stands still, is passed over. */
  missingInItem: 1_500,
  /** A target that is hidden for longer is in a menu that opens under the pointer. */
  beforeOpeningMenu: 1_000,
  /** One that is missing for longer may have to be scrolled to. */
  beforeScrolling: 2_000,
  afterHover: 500,
  afterToggle: 400,
  afterMouseMove: 32,
  afterDismissing: 500,
  afterFilter: 1_200,
  beforeRecount: 1_200,
  /** Pages search for what was typed, filter their lists or show suggestions shortly after typing stops. */
  suggestions: 800,
  /** A page that overwrites a field does it within this time after typing. */
  overwriting: 300,
};
