/*
 * Leads the user from the form through the running review to the report, and owns the state of all
 * three. An uploaded file is first sent to have its parties identified; the user then corrects
 * them, picks a side and starts the stream, whose events changeBy turns into changes of the review
 * state. Which view is shown is derived from the stream and the result, not stored.
 */
import { useState } from 'react';
import type { ContractParty, ContractReviewStreamEvent, LegalAttachment } from '../../../../common/api/legal';
import { enterpriseApi, streamContractReview } from '../../api';
import { Button, useChanges, useStream, useUnsavedEdits } from '../../kit';
import { ContractReviewIntake } from './ContractReviewIntake';
import { ContractReviewProgress, ContractReviewReport, ReviewedFile } from './ContractReviewResult';
import { atLeastTwo, instructionOf, partyRoleOf, wholeReview } from './contractReview';
import { LegalPage } from './LegalPage';
import { useLegalUpload } from './useLegalUpload';

/** The user's choices before a review. */
export interface ReviewChoices {
  file?: LegalAttachment;
  /**
   * The order matters, because our side is stored as an index into this list.
   */
  parties: ContractParty[];
  /** Which of the parties we are. */
  ours?: number;
  focuses: string[];
  requirements: string;
}
const noChoices: ReviewChoices = { parties: atLeastTwo([]), focuses: [wholeReview], requirements: '' };
/**
 * The empty review, and also the shape that changeBy may change. Starting a review spreads it
 * first, so an earlier error or reasoning does not show up in the new run.
 */
const noReview = { result: '', reasoning: '', stage: '', error: '' };

/** Reviews one contract for one of its parties: first the form, then the progress, then the report. */
export function ContractReviewPage() {
  const [choices, setChoices] = useState(noChoices);
  const [review, setReview] = useState(noReview);
  const [identifying, setIdentifying] = useState(false);
  const [reasoningShown, showReasoning] = useState(true);
  // Merges into the latest state, not the one of the render it was made in. The upload callback
  // calls it again after waiting for the server, and focuses chosen or requirements typed in
  // between must survive that.
  const choose = (change: Partial<ReviewChoices>) => setChoices(now => ({ ...now, ...change }));
  // A review costs credits, so it stays while the user looks something up in a ledger.
  useUnsavedEdits(useChanges(choices).changed, { staysOpen: true });
  const setError = (error: string) => setReview(now => ({ ...now, error }));

  // Runs once the file is stored. When the identification fails, the user gets empty parties and a
  // message, so the review can still go on by hand. The busy mark is taken away on both paths.
  const upload = useLegalUpload('legal-contract-reviews', '上传合同失败', async file => {
    choose({ file });
    setIdentifying(true);
    try {
      const { parties } = await enterpriseApi.identifyLegalContractParties({ fileUrl: file.url, fileName: file.name });
      choose({ parties: atLeastTwo(parties) });
    } catch {
      choose({ parties: atLeastTwo([]) });
      setError('未能自动识别合同双方，请在下方手动填写后继续');
    }
    setIdentifying(false);
  });

  // Reads the reasoning from the latest state, so that pieces arriving between two renders are all
  // appended.
  const stream = useStream(streamContractReview, event => setReview(now => ({ ...now, ...changeBy(event, now.reasoning) })), 'AI 审核失败');

  const partyRole = partyRoleOf(choices.parties, choices.ours);
  const instruction = instructionOf(choices.focuses, choices.requirements);

  // Checks in the order in which the messages should appear and stops at the first problem. The
  // old upload error goes first, since it would hide the message set here. Names are required for
  // the first two parties, and spaces do not count.
  async function start() {
    const { file, parties, ours } = choices;
    upload.setError(undefined);
    if (parties.slice(0, 2).some(party => !party.name.trim())) return setError('请确认并补全合同双方名称');
    if (ours === undefined) return setError('请选择其中一方作为我方');
    if (!file) return setError('请先上传 DOCX 或 PDF 合同文件');
    setReview({ ...noReview, stage: '正在准备合同审查' });
    const outcome = await stream.run({ fileUrl: file.url, fileName: file.name, partyRole, instruction, messages: [] });
    if (!outcome.ok && outcome.error) setError(outcome.error);
  }

  // Clearing the state alone would not be enough: while the stream runs, the view stays on the
  // progress and further events would fill the new review.
  function startAnew() {
    stream.stop();
    setChoices(noChoices);
    setReview(noReview);
    showReasoning(true);
  }

  // A run that ends without a result leads back to the form, with the choices kept and the error
  // shown, so the user can start again.
  const view = stream.running ? 'progress' : review.result ? 'report' : 'intake';
  return (
    <LegalPage
      title="AI 审合同"
      subtitle="上传合同并确认我方身份，AI 将输出可复制的结构化审查结果"
      actions={
        view !== 'intake' && (
          <Button variant="outlined" onClick={startAnew}>
            审查新合同
          </Button>
        )
      }
    >
      {view === 'intake' ? (
        <ContractReviewIntake
          choices={choices}
          onChange={choose}
          uploading={upload.uploading}
          identifying={identifying}
          error={upload.error ?? review.error}
          onErrorClear={() => {
            upload.setError(undefined);
            setError('');
          }}
          onFile={file => {
            // The dot and the end anchor make the extension count as a whole: 合同.DOCX passes,
            // 合同.doc does not.
            if (!/\.(docx|pdf)$/i.test(file.name)) return upload.setError('AI 审合同仅支持 DOCX 或 PDF 文件，请重新选择');
            setError('');
            // The parties are about to be identified anew, so an index picked for the previous
            // contract could point to the wrong side.
            choose({ ours: undefined });
            void upload.add([file]);
          }}
          onStart={start}
        />
      ) : (
        <ReviewedFile file={choices.file} note={`${partyRole} · ${instruction}`} />
      )}
      {view === 'progress' && <ContractReviewProgress {...review} reasoningShown={reasoningShown} onReasoningToggle={showReasoning} />}
      {view === 'report' && <ContractReviewReport result={review.result} error={review.error} onErrorClear={() => setError('')} />}
    </LegalPage>
  );
}

/**
 * Returns just the fields an event changes; the caller spreads them over the review. Reasoning
 * comes in pieces and is appended, 'ab' and then 'c' giving 'abc', while the text of 'done' is
 * taken as the whole result. An event of another type changes nothing.
 */
function changeBy(event: ContractReviewStreamEvent, reasoning: string): Partial<typeof noReview> {
  switch (event.type) {
    case 'stage':
    case 'thinking':
      return { stage: event.message || 'AI 正在思考' };
    case 'reasoning':
      return { reasoning: reasoning + (event.text ?? '') };
    case 'error':
      return { error: event.message || 'AI 审核失败' };
    case 'done':
      return { result: event.text ?? '', stage: '审核完成' };
    default:
      return {};
  }
}
