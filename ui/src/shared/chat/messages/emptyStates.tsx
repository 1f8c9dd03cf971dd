/*
 * Greets the user where there are no messages and offers prompts to start from. A click hands the
 * whole prompt to onPrompt, and the receiver tells by its action whether to send the message or to
 * fill in the template. withTemplate serves the second case by working out the new composer text.
 */
import { Box, Button, uiColors } from '../../../kit';
import { AssistantPicture } from './AuthoredRow';

/** Sent at once, or placed in the composer with its part in 【】 selected. */
export type StarterPrompt = { label: string } & ({ action: 'send'; message: string } | { action?: undefined; template: string });

/**
 * The label is also the React key of the button, so labels must differ. withTemplate compares
 * against these exact template texts.
 */
const starterPrompts: StarterPrompt[] = [
  { label: '梧宝能做什么', action: 'send', message: '梧宝，你可以帮我做什么？' },
  { label: '制定工作计划', template: '帮我为【要完成的事】制定一个计划' },
  { label: '在电脑上写文件', template: '在电脑上写一个文件 notes.txt，内容是“【要记下的内容】”' },
  { label: '生成图片', template: '生成一张图片：【画面描述】' },
  { label: '写一段文案', template: '为【产品或活动】写一段宣传文案' },
];

/** A text with a template at its end in place of the one that was tried before. What the user has written stays. */
export function withTemplate(text: string, template: string): string {
  // Prompts that are sent at once have no template; the empty array makes flatMap skip them.
  const templates = starterPrompts.flatMap(prompt => (prompt.action === 'send' ? [] : prompt.template));
  // Matches only an untouched template at the very end. Once the user has edited it, nothing
  // matches and it counts as written text.
  const tried = templates.find(one => text.endsWith(one)) ?? '';
  // With "你好", a line break and an untouched template, "你好" remains and the new template goes on
  // the next line. If only the old template was there, nothing remains and the new one stands
  // alone.
  const written = text.slice(0, text.length - tried.length).trimEnd();
  return written ? `${written}\n${template}` : template;
}

interface PromptsProps {
  compact?: boolean;
  onPrompt(prompt: StarterPrompt): void;
}

function AssistantStarterPrompts({ compact, onPrompt }: PromptsProps) {
  const layout = compact
    ? { flexDirection: 'column' as const, width: '100%', maxWidth: 320 }
    : { flexWrap: 'wrap' as const, justifyContent: 'center', maxWidth: 760 };
  return (
    <Box data-assistant-starter-prompts="" sx={{ display: 'flex', gap: 1, mt: 2, ...layout }}>
      {starterPrompts.map(prompt => (
        <Button key={prompt.label} variant="outlined" color="inherit" onClick={() => onPrompt(prompt)} sx={{ fontWeight: 400 }}>
          {prompt.label}
        </Button>
      ))}
    </Box>
  );
}

const greetings = {
  session: ['今天，需要我帮你做什么？', '直接描述你的目标，或者从一个常见任务开始'],
  compact: ['你好，我是梧宝', '想让我帮你完成什么网页操作？'],
  firstUse: ['我是梧宝，很高兴见到你！', '问我任何问题，我会帮你分析数据、生成内容、协作办公'],
};

/** Greets the user in a conversation without messages; with `firstUse`, somebody who has no session at all. */
export function AssistantEmptyState({
  assistantAvatarUrl,
  compact,
  firstUse,
  onPrompt,
}: PromptsProps & { assistantAvatarUrl?: string; firstUse?: boolean }) {
  // compact wins over firstUse in the choice of the greeting.
  const [headline, line] = greetings[compact ? 'compact' : firstUse ? 'firstUse' : 'session'];
  return (
    <Box data-assistant-empty-state="" sx={{ ...emptyLook, flex: firstUse ? 'none' : 1 }}>
      <AssistantPicture url={assistantAvatarUrl} alt="梧宝" size={compact ? 52 : 80} />
      <Box component="h2" sx={{ m: 0, mt: 1, fontSize: compact ? 16 : 22, fontWeight: 600, color: uiColors.textStrong }}>
        {headline}
      </Box>
      <Box sx={{ color: uiColors.subtle }}>{line}</Box>
      {!compact && <AssistantStarterPrompts onPrompt={onPrompt} />}
    </Box>
  );
}

/**
 * With "safe", content taller than the box is aligned to the start, so its top can still be
 * reached by scrolling.
 */
const emptyLook = {
  display: 'flex',
  flexDirection: 'column',
  alignItems: 'center',
  justifyContent: 'safe center',
  gap: 1,
  minHeight: 0,
  overflowY: 'auto',
  p: 3,
  textAlign: 'center',
} as const;
