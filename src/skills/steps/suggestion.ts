import type { WebContents } from 'electron';
import type { BrowserSkillStep } from '../../../common/skill/spec';
import { settle } from '../settle';
import type { SkillRun } from '../skillRun';
import { awaitTypedSearch } from '../typedFields';
import { waitMs } from '../waitTimes';

/** Entries that say that nothing was found, or that something is still being searched, or that offer to create it. */
const noSuggestion =
  /^(暂无|没有|无|未找到|找不到|查无).{0,8}$|无(匹配)?(数据|结果|选项|内容)|加载中|搜索中|^\+|新增|新建|创建|添加|no (data|match|result|option)|not found|loading|searching|^(create|add)\b/i;
const maxNamed = 5;

/**
 * Where the taught suggestion was found by a code or by pinyin, its text fits only the taught value. For another value, takes the only suggestion
 * that is shown. Returns the step with this target, or an error message.
 */
export async function followSuggestion(step: BrowserSkillStep, run: SkillRun, page: WebContents): Promise<BrowserSkillStep | string> {
  const { locator } = step;
  const { foundBy, inFrame, frameUrl, domText, text } = locator ?? {};
  const typed = String(foundBy?.typed ?? '').trim();
  if (!foundBy || typed === foundBy.taught) return step;
  /** The entry repeats what was typed: another one may do so in the same way. */
  const isRepeated = String(domText || text).includes(typed);
  await awaitTypedSearch(run, page);
  const found = await settle(run, {
    limitMs: waitMs.dialog,
    everyMs: waitMs.look,
    async look() {
      if (run.requests.isPending(page)) return undefined;
      const answer = await run.operate(page, { kind: 'suggestions', locator: { inFrame, frameUrl } });
      const entries = answer.status === 'ok' ? answer.entries.filter(({ text }) => !noSuggestion.test(text)) : [];
      const sign = entries.map(({ text }) => text).join('|');
      if (entries.length > 0) return { found: entries, stableMs: waitMs.stableTarget, sign };
      const own = isRepeated ? await run.operate(page, { kind: 'targetState', locator, anyForm: true }) : undefined;
      return own?.status === 'ok' && own.count > 0 ? { found: [], stableMs: waitMs.stableTarget } : undefined;
    },
  });
  if (isRepeated && !found?.length) return step;
  if (!found) return `没有找到“${typed}”的候选项`;
  const exact = found.filter(({ text: entry }) => entry === typed || (isRepeated && entry === (domText || text)));
  const [entry, ...others] = exact.length === 1 ? exact : found;
  if (others.length === 0)
    return { ...step, intent: `选择「${entry.text}」`, locator: { css: entry.css, domText: entry.text, inFrame, frameUrl } };
  const named = found.slice(0, maxNamed).map(({ text }) => `“${text}”`);
  return `“${typed}”有 ${found.length} 个候选项：${named.join('、')}${found.length > maxNamed ? '等' : ''}，请填写更完整的内容`;
}
