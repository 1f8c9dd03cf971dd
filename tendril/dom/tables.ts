/**
 * Builds the word lists against which elements are matched by tag, role, cursor and attribute.
 * Words must be separated by exactly one space: a double space would add the empty string to a
 * set, and since callers look up a missing role as an empty string, every element without a role
 * would then match.
 */
const words = (text: string): ReadonlySet<string> => new Set(text.split(' '));

export const rejectedTags = words('svg script style link meta noscript template');
export const attributeCandidateTags = words('a button input select textarea details summary label');
export const ariaStates = words(
  'aria-expanded aria-checked aria-selected aria-pressed aria-haspopup aria-controls aria-owns aria-activedescendant aria-valuenow aria-valuetext aria-valuemax aria-valuemin aria-autocomplete',
);
/**
 * Ordinary cursors such as `auto` and `default` are left out, so that they decide nothing and the
 * other tests go on.
 */
export const interactiveCursors = words(
  'pointer move text grab grabbing cell copy alias all-scroll col-resize context-menu crosshair e-resize ew-resize help n-resize ne-resize nesw-resize ns-resize nw-resize nwse-resize row-resize s-resize se-resize sw-resize vertical-text w-resize zoom-in zoom-out',
);
export const inactiveCursors = words('not-allowed no-drop wait progress initial inherit');
export const interactiveTags = words('a button input select textarea details summary label option optgroup fieldset legend');
export const interactiveRoles = words(
  'button menu menubar menuitem menuitemradio menuitemcheckbox radio checkbox tab switch slider spinbutton combobox searchbox textbox listbox option scrollbar',
);
/**
 * Unlike `interactiveTags`, this has `li` but not `optgroup`, `fieldset` or `legend`: inside an
 * indexed element, those need another sign to count separately.
 */
export const distinctTags = words('a button input select textarea summary details label option li');
export const distinctRoles = words(
  'button link menuitem menuitemradio menuitemcheckbox radio checkbox tab switch slider spinbutton combobox searchbox textbox listbox listitem treeitem row option scrollbar',
);
export const listedAttributes = [
  ...words(
    'title type checked name role value placeholder data-date-format alt aria-label aria-expanded data-state aria-checked id for target aria-haspopup aria-controls aria-owns contenteditable',
  ),
];
export const SEMANTIC_TAGS = words('nav menu header footer aside dialog');
