interface StoryboardSection {
  kind: 'plain' | 'overview' | 'shot';
  title?: string;
  content: string;
  /** Whether the heading 视频分镜 precedes it. */
  showStoryboardTitle?: boolean;
}

const blanks = String.raw`[^\S\n]*`;
const time = String.raw`(\d+(?:\.\d+)?)`;
/** A line that holds these pieces and nothing else, with blanks allowed between them. */
const headingLine = (pieces: string[], flags = 'm') => new RegExp(['^', '#{0,6}', ...pieces, '$'].join(blanks), flags);

const overviewHeading = headingLine(['视频概述', '[：:,，、]?']);
const storyboardHeading = headingLine(['(?:视频分镜|连续画面)', '[：:,，、]?']);
// The number is read whole, so that its last digit cannot become the start of a time range.
const shotHeading = headingLine(['镜头', String.raw`(\d+)(?!\d)`, '[·•:：]?', `(?:${[time, '[-–—~至]', time, '秒'].join(blanks)})?`], 'gm');

const endOf = (heading: RegExpExecArray) => heading.index + heading[0].length;

/** Cuts a script into its overview and shots; one that lacks those headings stays whole. */
export function parseVideoStoryboard(script: string): StoryboardSection[] {
  const text = script.trim();
  const overview = overviewHeading.exec(text);
  const storyboard = storyboardHeading.exec(text);
  if (!overview || !storyboard || storyboard.index < overview.index) return [{ kind: 'plain', content: text }];
  return [
    { kind: 'overview', title: '视频概述', content: text.slice(endOf(overview), storyboard.index).trim() },
    ...shotsOf(text.slice(endOf(storyboard)).trim()),
  ];
}

function shotsOf(body: string): StoryboardSection[] {
  const headings = [...body.matchAll(shotHeading)];
  if (headings.length === 0) return [{ kind: 'shot', title: '视频分镜', content: body, showStoryboardTitle: true }];
  return headings.map((heading, index) => {
    const [, number, from, to] = heading;
    return {
      kind: 'shot',
      title: `镜头 ${number}${from ? ` · ${from}–${to} 秒` : ''}`,
      content: body.slice(endOf(heading), headings[index + 1]?.index).trim(),
      showStoryboardTitle: index === 0,
    };
  });
}

/** One line of plain text for lists and notices: of a script its overview. */
export function promptSummary(prompt = '', longest = Number.POSITIVE_INFINITY): string {
  const [{ content }] = parseVideoStoryboard(prompt);
  const letters = [
    ...(content || prompt)
      .replace(/^[^\S\n]*#{1,6}[^\S\n]+/gm, '')
      .trim()
      .replace(/\s+/g, ' '),
  ];
  return letters.length > longest ? `${letters.slice(0, longest - 1).join('')}…` : letters.join('');
}
