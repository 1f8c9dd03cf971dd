/*
 * Sums up the page as plain data: address, title, up to five notices, the body text and up to
 * eight phrases with a count found in it.
 */
import type { RecordingOutcome } from '../../common/recording';
import { compactText, renderedTextOf, shownNotices } from '../locator';

/**
 * Finds phrases such as "已导出 12 条": up to six Chinese characters, a number and a counting word.
 */
const countPhrase = /[\u4e00-\u9fa5]{0,6}\s*\d{1,6}\s*[条个位项人次份]/g;

/** What the page shows at the end of a demonstration. */
export default function recordingOutcome(): RecordingOutcome {
  const bodyText = document.body ? compactText(renderedTextOf(document.body), 1200) : '';
  return {
    url: location.href,
    title: compactText(document.title, 80),
    notices: shownNotices(document)
      .map(element => compactText(renderedTextOf(element), 60))
      .filter(Boolean)
      .slice(0, 5),
    counts: (bodyText.match(countPhrase) ?? []).slice(0, 8),
    bodyText,
  };
}
