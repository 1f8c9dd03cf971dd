/*
 * Draws a static picture of each control for the phone preview; nothing in it accepts input.
 * Business controls become a box with several labelled rows, and the other types go on to a
 * preview chosen by type. Select controls branch off once more to list their options. The style
 * fragments at the top are combined by spreading, so their order decides which value wins.
 */
import type { ApprovalTemplateField } from '../../../../../common/api/approval';
import { approvalControlOf, isSelectControl, optionsOf, timeSettingsOf } from '../../../../../common/approval';
import { AddIcon, Box, brandColor, CheckboxIcon, ChevronRightIcon, fontSizes, RadioIcon, UploadIcon, uiColors } from '../../../kit';
import { line, outlined, row, spreadRow } from '../look';
import { Caption } from '../texts';

/** The rows of each business control; the last one is its duration. */
const compositeRows: Record<string, string[]> = {
  business_leave: ['假期类型', '开始时间', '结束时间', '请假时长'],
  business_overtime: ['开始时间', '结束时间', '加班时长'],
  business_trip: ['开始时间', '结束时间', '出差时长'],
  business_outing: ['开始时间', '结束时间', '外出时长'],
};

const small = { fontSize: fontSizes.caption, color: uiColors.subtle, '& svg': { fontSize: 16 } };
const padded = { ...spreadRow, minHeight: 34, px: 1.25, py: 0.75, overflowWrap: 'anywhere' };
const input = { ...outlined, ...small, ...padded };
/**
 * Has to be spread after `small` and `padded`, because it replaces the subtle colour of the one
 * and the row alignment of the other.
 */
const action = { ...row, justifyContent: 'center', gap: 0.5, color: brandColor.main };

export function ApprovalCompositePreview({ field }: { field: ApprovalTemplateField }) {
  const rows = compositeRows[field.type];
  if (!rows) return <ApprovalFieldPreview field={field} />;
  // Every unit other than `hour` reads as days. For `business_leave`, with four rows, the row at
  // index 3 shows this text and the three above it ask for a choice, so the duration has to stay
  // last in `compositeRows`.
  const duration = `0 ${timeSettingsOf(field).unit === 'hour' ? '小时' : '天'}`;
  return (
    <Box sx={{ ...outlined, ...small }}>
      {rows.map((label, index) => (
        <Box key={label} sx={{ ...padded, borderTop: index > 0 ? line : 0 }}>
          <Box sx={{ fontWeight: 600, color: uiColors.text }}>{label}</Box>
          {index === rows.length - 1 ? duration : '请选择'}
        </Box>
      ))}
    </Box>
  );
}

function ApprovalFieldPreview({ field }: { field: ApprovalTemplateField }) {
  const control = approvalControlOf(field.type);
  // An empty placeholder counts as missing, so the control's own text is used next and the general
  // prompt last. The `?.` covers types without a control definition.
  const hint = field.placeholder || control?.placeholder || '请填写';
  if (isSelectControl(field.type)) return <OptionsPreview field={field} />;
  switch (field.type) {
    // The hint is the content itself here, so line breaks typed into it are kept.
    case 'description':
      return <Box sx={{ ...small, whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>{hint}</Box>;
    case 'textarea':
      return <Box sx={{ ...input, minHeight: 76, alignItems: 'flex-start' }}>{hint}</Box>;
    case 'formula':
    case 'duration':
      return (
        <Box sx={{ ...input, backgroundColor: uiColors.canvas }}>
          {hint}
          <span>{field.type === 'formula' ? '—' : '0 小时'}</span>
        </Box>
      );
    case 'attachment':
      return (
        <Box sx={{ ...input, ...action, border: `1px dashed ${brandColor.main}` }}>
          <UploadIcon />
          上传附件
        </Box>
      );
    case 'detail':
      return (
        <Box sx={{ ...outlined, ...small }}>
          <Box sx={padded}>
            <b>明细 1</b>
            请填写明细内容
          </Box>
          <Box sx={{ ...padded, ...action, borderTop: line }}>
            <AddIcon />
            添加明细
          </Box>
        </Box>
      );
    // Covers the types not named above; those marked `isChoice` get an arrow to show that they
    // open a choice.
    default:
      return (
        <Box sx={input}>
          {hint}
          {control?.isChoice && <ChevronRightIcon />}
        </Box>
      );
  }
}

function OptionsPreview({ field }: { field: ApprovalTemplateField }) {
  // Shows at most three options: five give three rows and a note that 2 remain, while exactly
  // three give no note. Without options, two sample labels appear. Rows are keyed by index, so two
  // options with the same text don't clash.
  const options = optionsOf(field);
  const Mark = field.type === 'single_select' ? RadioIcon : CheckboxIcon;
  return (
    <Box sx={{ ...small, display: 'grid', gap: 0.5 }}>
      {(options.length > 0 ? options.slice(0, 3) : ['选项一', '选项二']).map((option, index) => (
        <Box key={index} sx={row}>
          <Mark />
          {option}
        </Box>
      ))}
      {options.length > 3 && <Caption>还有 {options.length - 3} 项</Caption>}
    </Box>
  );
}
