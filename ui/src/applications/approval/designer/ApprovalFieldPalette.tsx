/*
 * Offers the controls that can be added to a template's form, split into basic controls and
 * business controls. A click only reports the control's type through `onAdd`; the caller changes
 * the form and passes the new `fields` back, from which the buttons and the 已添加 chip are worked
 * out again. The palette therefore keeps no state of its own.
 */
import type { ApprovalTemplateField } from '../../../../../common/api/approval';
import {
  type ApprovalControlType,
  approvalControls,
  canAddApprovalField,
  isBusinessControl,
  oneBusinessControlOnly,
} from '../../../../../common/approval';
import {
  Box,
  ButtonBase,
  brandColor,
  CalendarIcon,
  CheckboxCheckedIcon,
  cleanTokens,
  DepartmentIcon,
  fontSizes,
  InfoIcon,
  MemberIcon,
  RadioCheckedIcon,
  TableIcon,
  ToneChip,
  Tooltip,
} from '../../../kit';
import {
  AttachmentIcon,
  DateRangeIcon,
  FormulaIcon,
  LeaveIcon,
  NumberIcon,
  OutingIcon,
  OvertimeIcon,
  ParagraphIcon,
  PaymentsIcon,
  PlaceIcon,
  TextIcon,
  TimerIcon,
  TripIcon,
} from '../icons';
import { column, outlined, row } from '../look';
import { Caption, PaneHeading } from '../texts';

/**
 * The Record type requires an icon for each control type, so a type added to the shared
 * definitions fails to compile until it has one here.
 */
const icons: Record<ApprovalControlType, typeof TextIcon> = {
  text: TextIcon,
  textarea: ParagraphIcon,
  number: NumberIcon,
  amount: PaymentsIcon,
  single_select: RadioCheckedIcon,
  multi_select: CheckboxCheckedIcon,
  date: CalendarIcon,
  date_range: DateRangeIcon,
  member: MemberIcon,
  department: DepartmentIcon,
  location: PlaceIcon,
  attachment: AttachmentIcon,
  detail: TableIcon,
  formula: FormulaIcon,
  duration: TimerIcon,
  description: InfoIcon,
  business_leave: LeaveIcon,
  business_overtime: OvertimeIcon,
  business_trip: TripIcon,
  business_outing: OutingIcon,
};
/**
 * The order of the keys in `approvalControls` is the order of the buttons. The cast is needed
 * because Object.keys returns plain strings.
 */
const types = Object.keys(approvalControls) as ApprovalControlType[];

interface PaletteProps {
  fields: ApprovalTemplateField[];
  onAdd(type: ApprovalControlType): void;
}

export function ApprovalFieldPalette(props: PaletteProps) {
  return (
    <Box component="section" sx={{ ...column, gap: 1.5 }}>
      <PaneHeading title="控件库">点击控件添加到表单</PaneHeading>
      <ApprovalPaletteGroup {...props} title="基础控件" items={types.filter(type => !isBusinessControl(type))} />
      <Box sx={{ ...row, mb: -1, fontSize: fontSizes.caption, fontWeight: 600 }}>
        假勤组件
        {props.fields.some(field => isBusinessControl(field.type)) && <ToneChip label="已添加 1 个" tone="attention" />}
      </Box>
      <ApprovalPaletteGroup {...props} title="每个模板限选一种" items={types.filter(isBusinessControl)} />
    </Box>
  );
}

const itemLook = {
  ...outlined,
  width: '100%',
  minHeight: 64,
  flexDirection: 'column',
  gap: 0.5,
  fontFamily: 'inherit',
  fontSize: fontSizes.caption,
  '&:hover, &:focus-visible': { color: brandColor.main, borderColor: brandColor.main, backgroundColor: cleanTokens.color.brandSoft },
  '&:disabled': { opacity: 0.45 },
};

/**
 * A button that may not be used stays visible but disabled, with the reason in its tooltip. The
 * span around it carries the tooltip, since a disabled button receives no pointer events; an
 * allowed control has an empty title and shows none.
 */
function ApprovalPaletteGroup({ title, items, fields, onAdd }: PaletteProps & { title: string; items: ApprovalControlType[] }) {
  return (
    <div>
      <Caption>{title}</Caption>
      <Box sx={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 1, mt: 0.75 }}>
        {items.map(type => {
          // Depends on the fields already in the form: in a template that has the overtime
          // control, for example, the leave control is disabled.
          const [{ label }, Icon, allowed] = [approvalControls[type], icons[type], canAddApprovalField(fields, type)];
          return (
            <Tooltip key={type} describeChild title={allowed ? '' : oneBusinessControlOnly}>
              <span>
                <ButtonBase aria-label={`添加${label}控件`} disabled={!allowed} onClick={() => onAdd(type)} sx={itemLook}>
                  <Icon fontSize="small" />
                  {label}
                </ButtonBase>
              </span>
            </Tooltip>
          );
        })}
      </Box>
    </div>
  );
}
