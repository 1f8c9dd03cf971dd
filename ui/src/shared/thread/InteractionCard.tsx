/*
 * Shows a request of the assistant, either a plan or a series of questions, and sends the user's
 * decision to the host. Both cards share `useSubmission` for the pending and error states, and
 * `CardFrame` for the layout. Drafts are kept under the request id, apart from the submission
 * state, which belongs to the mounted card. Questions are shown one at a time, and their answers
 * leave together after the last one.
 */
import { type ReactNode, useState } from 'react';
import type { AssistantInteraction, InteractionAnswer, InteractionQuestion, QuestionAnswer } from '../../../../common/api/chat';
import {
  Box,
  Button,
  Checkbox,
  cleanTokens,
  fontSizes,
  Radio,
  semanticTones,
  sentenceOf,
  TextField,
  uiColors,
  useKeptState,
} from '../../kit';
import { MarkdownMessage } from './markdown/MarkdownMessage';

interface InteractionCardProps {
  interaction: AssistantInteraction;
  /** A rejection is shown in the card, which can then be used again. */
  onSubmit(answer: InteractionAnswer): Promise<unknown>;
}

/** A plan to approve or questions to answer. Another request starts afresh. */
export function InteractionCard(props: InteractionCardProps) {
  // Every kind other than `plan` gets the questions card. With the request id as key, React mounts
  // a new card for the next request; otherwise the `submitting` of an answered one would keep the
  // new buttons disabled.
  const Card = props.interaction.kind === 'plan' ? PlanCard : QuestionsCard;
  return <Card key={props.interaction.requestId} {...props} />;
}

/** After a success the card stays disabled until its host removes it. */
function useSubmission(onSubmit: InteractionCardProps['onSubmit']) {
  const [submitting, setSubmitting] = useState(false);
  const [error, setError] = useState('');
  async function submit(answer: InteractionAnswer) {
    if (submitting) return;
    setSubmitting(true);
    setError('');
    try {
      await onSubmit(answer);
    } catch (failure) {
      // Only a failure enables the card again. The rejection ends here, so callers needn't handle
      // the promise of `submit`.
      setError(sentenceOf(failure, '提交失败，请重试'));
      setSubmitting(false);
    }
  }
  return { submitting, error, submit };
}

function PlanCard({ interaction, onSubmit }: InteractionCardProps) {
  const { submitting, error, submit } = useSubmission(onSubmit);
  // The request id in the key keeps the comment of one plan from showing up in another.
  const [comment, setComment] = useKeptState(`plan comment ${interaction.requestId}`, '');
  const actions = (
    <>
      <TextField
        placeholder="可选：写下调整意见"
        value={comment}
        disabled={submitting}
        onChange={event => setComment(event.target.value)}
        slotProps={{ htmlInput: { 'aria-label': '调整意见', sx: { py: '6px' } } }}
        sx={{ flex: '1 1 200px' }}
      />
      <Button disabled={submitting || !comment.trim()} onClick={() => submit({ decision: 'comment', comment: comment.trim() })}>
        评论调整
      </Button>
      <Button
        variant="outlined"
        disabled={submitting}
        onClick={() => submit({ decision: 'delegate', reason: 'user', instruction: '请根据当前上下文自行判断并继续执行。' })}
      >
        AI 来判断
      </Button>
      <Button variant="contained" disabled={submitting} onClick={() => submit({ decision: 'approve' })}>
        {submitting ? '提交中…' : '批准计划'}
      </Button>
    </>
  );
  return (
    <CardFrame marker="data-code-plan" title={interaction.title || '实施计划'} actions={actions} error={error}>
      <Box data-code-plan-body="" sx={{ maxHeight: 260, overflowY: 'auto' }}>
        <MarkdownMessage content={interaction.content ?? ''} />
      </Box>
    </CardFrame>
  );
}

interface Choice {
  /**
   * The labels of the chosen options, which double as their identity; a single-choice question has
   * at most one.
   */
  selected: string[];
  custom: string;
  /**
   * True when the question is left to the AI; `toAnswer` then ignores the other two fields.
   */
  delegated: boolean;
}
/**
 * Shared by all untouched questions, so it must not be changed in place; updates copy it by
 * spreading.
 */
const noChoice: Choice = { selected: [], custom: '', delegated: false };
/**
 * Blanks alone don't count as an answer.
 */
const isAnswered = ({ selected, custom }: Choice) => selected.length > 0 || custom.trim() !== '';

/**
 * Delegation comes first, then skipping, then the answer itself. Only an explicit `required:
 * false` makes a question optional; a missing flag means required. For example, the selection
 * ['A'] with the custom text ' B ' gives `selected: ['A']` and `custom: 'B'`, while a blank custom
 * text is left out.
 */
function toAnswer({ id: questionId, required }: InteractionQuestion, choice = noChoice): QuestionAnswer {
  if (choice.delegated) return { questionId, decision: 'delegate', instruction: '请根据当前上下文自行决定该问题。' };
  if (required === false && !isAnswered(choice)) return { questionId, skipped: true };
  const custom = choice.custom.trim();
  return { questionId, selected: choice.selected, ...(custom && { custom }) };
}

function QuestionsCard({ interaction: { requestId, questions = [] }, onSubmit }: InteractionCardProps) {
  const { submitting, error, submit } = useSubmission(onSubmit);
  // The user may look at another conversation before answering.
  const [{ index, choices }, keep] = useKeptState(`answers ${requestId}`, { index: 0, choices: {} as Record<number, Choice> });
  const question = questions[index];
  // An empty list of questions draws nothing. This return has to stay below the hooks, which React
  // needs in the same order on every render.
  if (!question) return null;

  const choice = choices[index] ?? noChoice;
  const isLast = index === questions.length - 1;
  // Takes the choices as an argument because `keep` doesn't change the `choices` of the current
  // render: submitting those would lose a delegation just made on the last question. With three
  // questions the index goes 0, 1, 2, then stays at 2 while all three answers are sent, so a
  // failed submission leaves the user on the last question with everything filled in.
  function goOn(all: Record<number, Choice>) {
    keep({ index: isLast ? index : index + 1, choices: all });
    if (isLast) void submit({ answers: questions.map((each, place) => toAnswer(each, all[place])) });
  }
  // An optional question may be passed empty; a required one needs an option, some text or
  // delegation.
  const mayPass = question.required === false || choice.delegated || isAnswered(choice);
  // Going back keeps the choices. Delegating starts from `noChoice`, so it discards what was
  // selected or written for this question.
  const actions = (
    <>
      {index > 0 && (
        <Button disabled={submitting} onClick={() => keep({ index: index - 1, choices })}>
          上一个
        </Button>
      )}
      <Button variant="outlined" disabled={submitting} onClick={() => goOn({ ...choices, [index]: { ...noChoice, delegated: true } })}>
        AI 来判断
      </Button>
      <Button variant="contained" disabled={submitting || !mayPass} onClick={() => goOn(choices)}>
        {!isLast ? '下一个' : submitting ? '提交中…' : '提交回答'}
      </Button>
    </>
  );
  // Any edit in the body clears `delegated`, so the user's own answer counts again. The index as
  // key gives each question a body of its own, which keeps the scroll position from carrying over.
  return (
    <CardFrame
      marker="data-code-questions"
      title="AI 需要你的回答"
      counter={`问题 ${index + 1} / ${questions.length}`}
      actions={actions}
      error={error}
    >
      <QuestionBody
        key={index}
        question={question}
        choice={choice}
        disabled={submitting}
        onChange={change => keep({ index, choices: { ...choices, [index]: { ...choice, ...change, delegated: false } } })}
      />
    </CardFrame>
  );
}

interface QuestionBodyProps {
  question: InteractionQuestion;
  choice: Choice;
  disabled: boolean;
  /**
   * Receives only the changed fields; the parent merges them into the current choice.
   */
  onChange(change: Partial<Choice>): void;
}

function QuestionBody({ question, choice: { selected, custom, delegated }, disabled, onChange }: QuestionBodyProps) {
  // A given `type` decides alone, and `multiSelect` is looked at only without one.
  const multiple = question.type ? question.type === 'multiple' : question.multiSelect === true;
  const Control = multiple ? Checkbox : Radio;
  // With ['A'] selected, clicking B gives ['A', 'B'] for multiple choice and ['B'] otherwise;
  // clicking A again gives [] in both cases. Labels must be unique within a question, since they
  // are compared here and used as keys.
  const toggle = (label: string) =>
    onChange({ selected: selected.includes(label) ? selected.filter(other => other !== label) : [...(multiple ? selected : []), label] });
  return (
    <Box
      data-code-question-body=""
      role="group"
      aria-label={question.question}
      sx={{ display: 'grid', gap: 0.5, maxHeight: '45vh', overflowY: 'auto' }}
    >
      <Box sx={{ fontWeight: 500, overflowWrap: 'anywhere' }}>{question.question}</Box>
      {question.options?.map(({ label, description }) => (
        <Box key={label} component="label" data-code-question-option="" sx={optionLook}>
          {/* A chosen radio button reports no change, but a click clears it. */}
          <Control size="small" checked={selected.includes(label)} disabled={disabled} onClick={() => toggle(label)} sx={{ p: '2px' }} />
          <div>
            {label}
            {description && <Box sx={captionLook}>{description}</Box>}
          </div>
        </Box>
      ))}
      <TextField
        multiline
        minRows={1}
        maxRows={4}
        placeholder="自定义回答（可选）"
        value={custom}
        disabled={disabled}
        onChange={event => onChange({ custom: event.target.value })}
        slotProps={{ htmlInput: { 'aria-label': `自定义回答：${question.question}` } }}
      />
      {delegated && <Box sx={captionLook}>这一题将由 AI 根据上下文决定</Box>}
    </Box>
  );
}

interface CardFrameProps {
  /**
   * The name of a data attribute, set on the frame with an empty value.
   */
  marker: string;
  title: string;
  counter?: string;
  actions: ReactNode;
  error: string;
  children: ReactNode;
}

/**
 * The live region is present even without a counter, so that screen readers notice when its text
 * changes. The error is added only when there is one, and its alert role has it announced.
 */
function CardFrame({ marker, title, counter, actions, error, children }: CardFrameProps) {
  return (
    <Box {...{ [marker]: '' }} sx={cardLook}>
      <Box data-code-interaction-header="" sx={{ display: 'flex', justifyContent: 'space-between', gap: 1 }}>
        <div>
          <Box sx={{ fontWeight: 600 }}>{title}</Box>
          <Box sx={captionLook}>10 分钟未操作，将由 AI 自行判断并继续</Box>
        </div>
        <Box aria-live="polite" sx={{ ...captionLook, flexShrink: 0 }}>
          {counter}
        </Box>
      </Box>
      {children}
      <Box
        data-code-interaction-actions=""
        sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', justifyContent: 'flex-end', gap: 1 }}
      >
        {actions}
      </Box>
      {error && (
        <Box role="alert" sx={{ ...captionLook, color: semanticTones.error.main }}>
          {error}
        </Box>
      )}
    </Box>
  );
}

const captionLook = { fontSize: fontSizes.caption, color: uiColors.subtle } as const;
/**
 * The zero minimum lets the column shrink below its content's width, so a wide plan doesn't
 * stretch the card.
 */
const cardLook = {
  display: 'grid',
  gridTemplateColumns: 'minmax(0, 1fr)',
  gap: 1.25,
  p: 1.5,
  fontSize: fontSizes.body,
  border: `1px solid ${cleanTokens.color.borderStrong}`,
  borderRadius: '12px',
  backgroundColor: uiColors.surface,
} as const;
const optionLook = {
  display: 'flex',
  alignItems: 'flex-start',
  gap: 0.75,
  p: 0.5,
  borderRadius: '6px',
  cursor: 'pointer',
  '&:hover': { backgroundColor: uiColors.canvas },
} as const;
