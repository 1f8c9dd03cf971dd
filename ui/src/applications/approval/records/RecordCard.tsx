/*
 * Draws one request as a card with its template name, a status chip, three facts and its command
 * buttons.
 */
import type { ReactNode } from 'react';
import type { ApprovalException, ApprovalInstance } from '../../../../../common/api/approval';
import { Box, type Command, CommandButton, formatBeijingMinute } from '../../../kit';
import { outlined, spreadRow } from '../look';
import { Caption, Named } from '../texts';

/** Replaces a request's table row in narrow windows. */
export function RecordCard(props: {
  record: ApprovalInstance | ApprovalException;
  caption: string;
  chip: ReactNode;
  /**
   * Shown when the department name is empty or absent; the caller chooses the wording.
   */
  noDepartment: string;
  /**
   * The label serves as the React key, so labels must differ within one card.
   */
  commands: Command[];
}) {
  const { templateName, initiatorName, initiatorDepartmentName, submittedAt } = props.record;
  // The keys are the visible labels and their order is the display order. The submission time must
  // stay last, because the grid stretches its last child over both columns.
  const facts = {
    申请人: initiatorName,
    申请部门: initiatorDepartmentName || props.noDepartment,
    提交时间: formatBeijingMinute(submittedAt),
  };
  return (
    <Box sx={{ ...outlined, p: 1.5 }}>
      <Box sx={spreadRow}>
        <Named name={templateName} caption={props.caption} />
        {props.chip}
      </Box>
      <Box sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 1, my: 1, '& > :last-child': { gridColumn: '1 / -1' } }}>
        {Object.entries(facts).map(([label, value]) => (
          <div key={label}>
            <Caption>{label}</Caption>
            {value}
          </div>
        ))}
      </Box>
      {props.commands.map(command => (
        <CommandButton key={command.label} command={command} />
      ))}
    </Box>
  );
}
