/*
 * Maps each generation status to its label and tone, and draws the chip for a status code from
 * that same table.
 */
import { codeTable, ToneChip } from '../../../kit';
import { generationStatusLabels as labels } from '../generationRecords';

export const generationStatuses = codeTable({
  pending: [labels.pending, 'warning'],
  running: [labels.running, 'warning'],
  completed: [labels.completed, 'success'],
  failed: [labels.failed, 'danger'],
});

export function GenerationStatusChip({ status }: { status: string }) {
  return <ToneChip table={generationStatuses} code={status} sx={{ flexShrink: 0 }} />;
}
