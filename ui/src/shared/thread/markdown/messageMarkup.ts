// Model output can carry the markup of tool calls and of thinking; the reader sees neither.

export const vendorMarker = '｜｜DSML｜｜';
const toolTags = [
  'previous_tool_calls',
  'tool_history',
  'function_calls',
  'function_results',
  'tool_calls',
  'tool_call',
  'invoke',
  'parameter',
  'search_quality_reflection',
  'search_quality_score',
  'result_ref',
  'read_hint',
];
const thinkingTags = 'think|thinking';

const tagName = (names: string) => `(?:[a-z][\\w-]*:)?(?:${names})`;
const blockOf = (names: string) => new RegExp(`<${tagName(names)}(?:\\s[^>]*)?>[\\s\\S]*?</${tagName(names)}\\s*>`, 'gi');
const singleTagOf = (names: string) => new RegExp(`</?${tagName(names)}(?:\\s[^>]*)?/?>`, 'gi');

const markedTagStart = new RegExp(`<(/?)\\s*${vendorMarker}\\s*(?=[a-z])`, 'gi');
const markedTag = new RegExp(`</?\\s*${vendorMarker}[^>]*>`, 'g');
const toolBlocks = toolTags.map(blockOf);
const thinkingBlock = blockOf(thinkingTags);
const singleTags = [singleTagOf(toolTags.join('|')), singleTagOf(thinkingTags), markedTag];

/** Removes the markup from a text that holds no code. A text that is nothing but thinking keeps that thinking. */
function stripToolMarkup(text: string): string {
  const withoutTools = toolBlocks.reduce((rest, block) => rest.replace(block, ''), text.replace(markedTagStart, '<$1'));
  const withoutThinking = withoutTools.replace(thinkingBlock, '');
  const kept = withoutThinking.trim() ? withoutThinking : withoutTools;
  return singleTags.reduce((rest, tag) => rest.replace(tag, ''), kept).replace(/\n{3,}/g, '\n\n');
}

/** Removes the markup outside fenced blocks and code spans. */
export function cleanMessageMarkup(text: string | undefined): string {
  const outside = (pieces: string[], change: (piece: string) => string) =>
    pieces.map((piece, index) => (index % 2 ? piece : change(piece)));
  const cleanProse = (prose: string) => outside(prose.split(/(`[^`\n]*`)/), stripToolMarkup).join('');
  return outside((text ?? '').split('```'), cleanProse)
    .join('```')
    .trim();
}
